// A tag's tokens: punctuation characters one by one, words, and the blanks between them. Letters of other scripts
// separate words like blanks do.
#pragma once

#include <array>
#include <string_view>

#include "platform/text/types.h"

namespace scriptstrip {

enum class TokenKind : BYTE { kBlank, kWord, kPunctuation };

constexpr auto kTokenKinds = [] {
  std::array<TokenKind, 256> kinds = {};
  for (int c = 33; c < 127; ++c) kinds[c] = TokenKind::kWord;
  for (const char c : std::string_view("\"#&'()+,/:;=>\\")) kinds[BYTE(c)] = TokenKind::kPunctuation;
  return kinds;
}();

// Of the token that the character is part of.
constexpr TokenKind KindOf(char c) {
  return kTokenKinds[BYTE(c)];
}
constexpr bool IsBlank(char c) {
  return KindOf(c) == TokenKind::kBlank;
}

// A blank that readers pass over inside of words.
constexpr bool IsLineBreak(std::string_view token) {
  return IsBlank(token.front()) && token.find(' ') == token.npos;
}

// Where the token that begins at `begin` ends.
constexpr size_t TokenEnd(std::string_view text, size_t begin) {
  const TokenKind kind = KindOf(text[begin]);
  size_t end = begin + 1;
  if (kind == TokenKind::kPunctuation) return end;
  while (end < text.size() && KindOf(text[end]) == kind) ++end;
  return end;
}

}  // namespace scriptstrip
