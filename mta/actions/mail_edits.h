// What the action handler changes in a mail. All of it works on the MIME object in the action bag; only the last
// function touches the mail's stream.
#pragma once

#include "platform/com/interfaces.h"

namespace ACTIONSLIB {

// Marks the mail for its readers: a tag and the module's reason, in the subject or in header fields. The mail that a
// delivery report encloses is marked too. Nobody gets a receipt for a marked mail.
HRESULT Act_TagSubject(IPropertyBag* bag, const VARIANT* channels, DWORD actions);

// The subject under which the mail is forwarded, for the module's or the global forward.
HRESULT Act_FrwdToEmail(IPropertyBag* bag, bool is_global);

// A header field by which archives know spam.
bool add_lb_x_header(IPropertyBag* bag);

// After a failure the stream is as it was.
HRESULT SaveIMessageToStream(IPropertyBag* bag);

}  // namespace ACTIONSLIB
