// A number for a text, by which modules order their tables of addresses, domains and words.
#pragma once

#include <string_view>

#include "platform/text/types.h"

constexpr DWORD HashWString(std::u16string_view text) {
  if (text.empty()) return 0;
  DWORD hash = 1315423911;
  for (const char16_t unit : text) hash ^= (hash << 5) + unit + (hash >> 2);
  return hash;
}

// For ordered containers: by the number, and texts that share one by themselves.
struct LessByHash {
  using is_transparent = void;
  constexpr bool operator()(std::u16string_view a, std::u16string_view b) const {
    const DWORD of_a = HashWString(a), of_b = HashWString(b);
    return of_a != of_b ? of_a < of_b : a < b;
  }
};
