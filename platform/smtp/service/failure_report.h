// The mail that tells a sender who did not get a mail.
#pragma once

#include <string>
#include <vector>

#include "platform/smtp/service/mail.h"

namespace smtp {

// A new mail of the queue in the standard form, which is not saved yet. Each of the recipients has its `failure`. An
// own user gets the whole mail back. Others may never have sent it, and get its header only; so does who has written to
// a handler, for that may hold secrets.
com::Ptr<Mail> MakeFailureReport(const std::string& folder, Mail& mail, const std::vector<Recipient*>& recipients,
                                 bool is_for_own_user);

std::string HeaderOf(Mail& mail);  // its fields, each with its line's end

}  // namespace smtp
