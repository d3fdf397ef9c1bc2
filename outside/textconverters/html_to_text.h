// The plain text of an HTML document.
#pragma once

#include "platform/com/interfaces.h"

namespace textconverters {

constexpr DWORD kAnsi = 0;  // for the installation's ANSI text

// In the same code page. Failures are raised as _com_error.
void HtmlToText(IStream* html, IStream* text, DWORD code_page);

}  // namespace textconverters
