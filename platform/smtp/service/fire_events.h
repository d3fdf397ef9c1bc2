// Sending a mail through the event handlers. A handler that fails changes nothing but what it committed.
#pragma once

#include "platform/smtp/events.h"
#include "platform/smtp/service/mail.h"

namespace smtp {

SmtpDataAnswer FireDataEvent(const EventHandlers& handlers, Mail* mail, const Journal& journal);
// False when the handler cannot judge the mail now.
bool FireSubmissionEvent(const EventHandlers& handlers, Mail* mail, const Journal& journal);
bool FireOutboundEvent(const EventHandlers& handlers, Mail* mail, const Journal& journal);

}  // namespace smtp
