// The HTML in an RTF document that Outlook has made from it, as [MS-OXRTFEX] describes.
#pragma once

#include "platform/com/interfaces.h"

namespace textconverters {

// Failures are raised as _com_error: E_FAIL, before anything is written, for RTF that holds no HTML.
void RtfToHtml(IStream* rtf, IStream* html);

}  // namespace textconverters
