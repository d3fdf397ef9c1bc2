// The name of an element, attribute or property as one number, without regard to case.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string_view>

#include "platform/text/compare.h"

namespace html {

class Name {
 public:
  constexpr Name() = default;
  consteval Name(const char* name) {
    while (*name) Append(char16_t(*name++));
  }
  constexpr explicit Name(std::u16string_view name) {
    for (const char16_t c : name) Append(c);
  }

  // Up to ten letters and digits stand in the number as they are, six bits each; of other names it is a hash.
  constexpr void Append(char16_t c) {
    constexpr std::uint64_t kFull = std::uint64_t{1} << 54, kHash = std::uint64_t{1} << 63;
    if (code_ < kFull && (text::IsLetter(c) || text::IsDigit(c)))
      code_ = code_ << 6 | (text::IsDigit(c) ? c : c & 0x1F);
    else
      code_ = ((code_ ^ text::ToLowerAscii(c)) * 0x9E3779B97F4A7C15) | kHash;
  }

  constexpr std::uint64_t code() const { return code_; }
  constexpr auto operator<=>(const Name&) const = default;

 private:
  std::uint64_t code_ = 0;
};

template <size_t count>
constexpr bool IsOneOf(Name name, const Name (&names)[count]) {
  return std::ranges::find(names, name) != std::end(names);
}

}  // namespace html
