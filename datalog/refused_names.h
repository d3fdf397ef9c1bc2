// How many recipients the recipient check has refused by name on each day, before the text of a mail came. They are no
// records, for a stranger can name any number of them: this takes no more room then. The library is refused_names.
#pragma once

#include <map>

#include "platform/text/date.h"

namespace datalog {

constexpr LONG kUnknownRecipient = 70001;  // the reason in that filter's records

void CountRefusedNames(DWORD count);            // today
std::map<text::OleDate, DWORD> RefusedNames();  // by day
void ForgetRefusedNames(text::OleDate before);

}  // namespace datalog
