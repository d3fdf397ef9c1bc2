// The plain text of an HTML document.
#pragma once

#include "platform/com/interfaces.h"

namespace textconverters {

// In the same code page, which may be text::kAnsiText. Failures are raised as _com_error.
void HtmlToText(IStream* html, IStream* text, DWORD code_page);

}  // namespace textconverters
