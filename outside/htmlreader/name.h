// The name of an element or attribute as one number, without regard to case. All names that mean something to the
// reader have at most ten letters and digits; the others are all alike.
#pragma once

#include <cstdint>
#include <string_view>

#include "platform/text/compare.h"

namespace html {

class Name {
 public:
  constexpr Name() = default;
  constexpr Name(const char* name) {
    while (*name) Append(char16_t(*name++));
  }

  constexpr void Append(char16_t c) {
    constexpr std::uint64_t kFull = std::uint64_t{1} << 54;  // reached with the tenth character
    if (code_ >= kFull || !(text::IsLetter(c) || text::IsDigit(c)))
      code_ = UINT64_MAX;
    else
      code_ = code_ << 6 | (text::IsDigit(c) ? c : c & 0x1F);
  }

  constexpr auto operator<=>(const Name&) const = default;

 private:
  std::uint64_t code_ = 0;
};

}  // namespace html
