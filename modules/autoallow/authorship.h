// Who has written a mail that leaves: a person, or a program that a stranger may have set going. Programs confirm
// messages, tell of tickets, answer invitations and unsubscribe, each time to an address that the stranger has chosen.
#pragma once

#include "modules/framework/message_wrapper.h"

namespace autoallow {

// Only what can be told from the mail counts. In doubt it was a program.
bool IsWrittenByPerson(framework::CMessageWrapper& message);

}  // namespace autoallow
