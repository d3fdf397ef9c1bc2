// Writing a changed message back into the stream that it came from.
#pragma once

#include "mime/mimeobj/mimeobj.h"

// The stream's content becomes the message. Whatever fails leaves the stream as it was: the mail in it may be the only
// copy.
HRESULT SaveMessage(IMimeMessage* message, IStream* stream);
