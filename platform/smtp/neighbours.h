// The machines around the SMTP service, by its settings: for others whom they concern. The key is that of the service,
// below HKEY_LOCAL_MACHINE.
#pragma once

#include <string>
#include <vector>

#include "platform/text/types.h"

namespace smtp {

// The networks whose clients may send mail to anybody, the computers of own users and own servers: 10.0.0.0/8,
// 2001:db8::/32, or a single address. From RelayNetworks, a text with commas; without one, this machine alone.
PLATFORM_API std::vector<std::string> ReadRelayNetworks(const std::u16string& registry_key);

// The server that has the mailboxes, and so says who exists; empty when they are here.
PLATFORM_API std::string ReadMailServer(const std::u16string& registry_key);

// A server as people may see it: without the account and the password that it may hold.
PLATFORM_API std::string WithoutAccount(const std::string& server);

}  // namespace smtp
