// Writing a changed message back into the stream that it came from.
#pragma once

#include "mime/mimeobj/mimeobj.h"

// The stream's content becomes the message; every field and part that nobody changed keeps its bytes and its place.
// Whatever fails leaves the stream as it was: the mail in it may be the only copy.
HRESULT SaveMessage(IMimeMessage* message, IStream* stream);
// Its second half: the stream gets the content of `saved`, which must have some.
HRESULT ReplaceContent(IStream* saved, IStream* stream);
