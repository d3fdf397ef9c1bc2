// The mail that tells a sender who did not get a mail.
#pragma once

#include <string>
#include <vector>

#include "platform/smtp/service/mail.h"

namespace smtp {

// A new mail of the queue in the standard form, which holds the whole mail it tells of. It is not saved yet. Each of
// the recipients has its `failure`. What was meant for a handler may hold secrets: of that it has the header only.
com::Ptr<Mail> MakeFailureReport(const std::string& folder, Mail& mail, const std::vector<Recipient*>& recipients);

}  // namespace smtp
