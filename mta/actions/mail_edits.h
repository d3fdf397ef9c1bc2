// What the action handler changes in a mail: its MIME object in the action bag, unless told otherwise.
#pragma once

#include "mta/actions/action_config.h"
#include "platform/com/interfaces.h"

namespace ACTIONSLIB {

// Marks the mail for its readers: a tag and the module's reason, in the subject or in header fields. The mail that a
// delivery report encloses is marked too. Nobody gets a receipt for a marked mail.
HRESULT Act_TagSubject(IPropertyBag* bag, const VARIANT* channels, DWORD actions);

// The same tag for a mail that no parser takes. Of its header only the subjects are read.
HRESULT TagUnreadable(IStream* mail, DWORD mime_context, const ActionConfig& config);

// The subject under which the mail is forwarded, for the module's or the global forward.
HRESULT Act_FrwdToEmail(IPropertyBag* bag, bool is_global);

// A header field by which archives know spam.
bool add_lb_x_header(IPropertyBag* bag);

// After a failure the stream is as it was.
HRESULT SaveIMessageToStream(IPropertyBag* bag);

}  // namespace ACTIONSLIB
