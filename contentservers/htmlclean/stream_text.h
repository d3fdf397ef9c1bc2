// HTML in a stream: either UTF-16, or 8-bit text of some code, whose bytes become characters one by one.
#pragma once

#include <string>
#include <string_view>

namespace htmlclean {

// As the first bytes tell.
bool IsUnicode(std::string_view content);

// An odd last byte of UTF-16 is left out.
std::u16string DecodeContent(std::string_view content, bool is_unicode);
// A character that no byte stands for, brought by the configuration, is written in the ANSI code page.
std::string EncodeContent(std::u16string_view text, bool is_unicode);

}  // namespace htmlclean
