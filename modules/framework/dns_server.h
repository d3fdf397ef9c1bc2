// The name server that modules ask, as the administrator has chosen it.
#pragma once

#include <optional>
#include <string>

#include "platform/ado/ado.h"

namespace framework {

class CModuleContext;

constexpr char16_t kDnsServerQuery[] = u"SELECT * FROM dns_server";  // for logs

struct DnsServerSetting {
  bool use_default = true;
  std::string name = {};  // it stays stored while the system's servers are used

  std::string server() const { return use_default ? std::string() : name; }  // as net::DnsOptions takes it
};

// Nothing when the table has no row. A failure is a _com_error.
std::optional<DnsServerSetting> ReadDnsServer(const com::Ptr<_Connection>& database);

// The same for a module that tells its log which server it is, and takes an empty table for a failure.
std::string LoadDnsServer(CModuleContext& context);

}  // namespace framework
