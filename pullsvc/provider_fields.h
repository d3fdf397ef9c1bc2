// For whom a provider says that he has stored a copy of a mail. Some write the recipient above it, and others the name
// of the mailbox that all mail goes to: often in one and the same field.
#pragma once

#include <string>
#include <vector>

#include "platform/text/address.h"
#include "pullsvc/message_header.h"
#include "pullsvc/virtual_smtp.h"

namespace pullsvc {

struct NamedByProvider {
  std::vector<text::Address> addresses;  // local ones
  bool are_recipients = false;           // and no mailbox, unless IsNameOfMailbox
};
NamedByProvider FindNamedByProvider(const COrvelMsgHeader& header, const LocalDomains& domains);

// Whether the address is just another name for the mailbox with that login, as office@firm.example for web12_office.
bool IsNameOfMailbox(const text::Address& address, std::string login);

}  // namespace pullsvc
