// Text between UTF-16, UTF-8 and the installation's ANSI code page. A caller picks the conversion by its name; none of
// them throws, and a null text reads as an empty one.
#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace text {

// Files, databases and the outside world: a lone surrogate or an invalid byte becomes U+FFFD.
PLATFORM_API std::u16string FromUtf8(std::string_view utf8);
PLATFORM_API std::string ToUtf8(std::u16string_view text);

// The ANSI code page of the installation (UTF-8 unless set otherwise). Bytes that are no valid UTF-8 are read as
// windows-1252; what the page cannot hold is written as "?".
PLATFORM_API std::u16string FromAnsi(std::string_view ansi);
PLATFORM_API std::string ToAnsi(std::u16string_view text);
PLATFORM_API DWORD AnsiCodePage();

// One character in the ANSI code page, or nothing when the page cannot hold it.
PLATFORM_API std::optional<std::string> CharToAnsi(char16_t unit);

// Each unit's low byte, and each byte as U+00xx. Not a code page conversion.
PLATFORM_API std::string WideToNarrow(std::u16string_view text);
PLATFORM_API std::u16string NarrowToWide(std::string_view bytes);

inline bool IsAscii(std::string_view text) {
  return std::ranges::all_of(text, [](char c) { return BYTE(c) < 0x80; });
}

// A null pointer as an empty text.
inline std::u16string_view View(const char16_t* text) {
  return text ? std::u16string_view(text) : std::u16string_view();
}
inline std::string_view View(const char* text) {
  return text ? std::string_view(text) : std::string_view();
}

}  // namespace text
