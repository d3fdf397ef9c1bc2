// What a byte is to the cleaner. Letters of other scripts separate words like blanks do.
#pragma once

#include <array>
#include <string_view>

#include "platform/text/types.h"

namespace scriptstrip {

enum class CharacterClass : BYTE { kBlank, kWord, kPunctuation };

constexpr auto kCharacterClasses = [] {
  std::array<CharacterClass, 256> classes = {};
  for (int c = 33; c < 127; ++c) classes[c] = CharacterClass::kWord;
  for (const char c : std::string_view("\"#&'()+,/:;=>\\")) classes[BYTE(c)] = CharacterClass::kPunctuation;
  return classes;
}();

constexpr CharacterClass ClassOf(char c) {
  return kCharacterClasses[BYTE(c)];
}
constexpr bool IsGraphic(char c) {
  return ClassOf(c) != CharacterClass::kBlank;
}

}  // namespace scriptstrip
