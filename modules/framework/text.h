// Small helps with text that content modules share.
#pragma once

#include <string>
#include <string_view>

#include "platform/system/trace.h"
#include "platform/text/format.h"

namespace framework {

// Without the character at both ends.
inline std::u16string_view TrimCopy(std::u16string_view text, char16_t character) {
  const size_t begin = std::min(text.find_first_not_of(character), text.size());
  return text.substr(begin, text.find_last_not_of(character) + 1 - begin);
}

// With a carriage return before each line feed that has none.
inline std::u16string WithCrLf(std::u16string_view text) {
  std::u16string lines;
  for (const char16_t c : text) {
    if (c == u'\n' && !lines.ends_with(u'\r')) lines += u'\r';
    lines += c;
  }
  return lines;
}

// A switch, as the logs have it.
constexpr const char16_t* Enabled(bool is_on) {
  return is_on ? u"Enabled" : u"Disabled";
}

// To the debugger output, cut to a line of 2,047 characters.
template <class... T>
void DebugPrint(std::u16string_view format, const T&... values) {
  if (!sys::IsTracing()) return;
  char16_t line[2048];
  const size_t size = text::FormatTo(line, std::size(line), format, values...);
  sys::Trace(std::u16string_view(line, size));
}

}  // namespace framework
