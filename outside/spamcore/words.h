// What the filter sees of a text. Files hold the hashes that are made here: a change of any of them makes installations
// forget what they have learnt.
#pragma once

#include <string_view>
#include <vector>

#include "outside/spamcore/shares.h"

namespace Spamcore {

// What a token is to the verdict.
enum class TokenKind : std::uint8_t {
  kWord,
  kPhrase,  // pairs of words, and words as they are written
  kLink,
  kForm,      // the rest, which says the same in any language
  kLanguage,  // none, or one that all texts have whose language is known; then one in front of the words of each
              // language
};

// Each token once, in the order of the text, and what is known of each.
struct Tokens {
  std::vector<Token> all;
  std::vector<TokenKind> kinds;
  std::vector<std::uint32_t> sites;  // a number for the host of the link that it was first found in
  size_t seen = 0;  // So many are of what people see. The others are of what a page hides in most mail programs.
};

// There are tokens for
// - what the token generator says of the mail's shape;
// - words of two letters or more without their case, pairs of neighbouring words, and words with capitals as they
//   stand. Where a script has no blanks between its words, each character is a word;
// - runs of a sign, such as "!!!", and the forms of numbers, such as "$999";
// - the hosts of links, their domains, and the words in their paths;
// - the language, if the text tells it.
// None for a text without a letter or a digit.
Tokens TokensOf(std::string_view text);

}  // namespace Spamcore
