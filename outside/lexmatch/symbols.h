// Words and texts as they are compared: one symbol for each unit, with case folded and each run of white space one
// blank. Characters that nobody sees, such as a soft hyphen, give none; a letter and its accent give that of both, and
// one that poses as another letter gives that one's.
//
// Where whole words count, a letter or digit that follows another one is a symbol of its own. A word's first symbol
// then equals none within a word of the text, and only the word's end is left to be looked at.
#pragma once

#include <string>
#include <string_view>

namespace lexmatch {

using Symbol = char32_t;
using Symbols = std::u32string;
using SymbolsView = std::u32string_view;

constexpr bool ContinuesWord(Symbol symbol) {
  return symbol & 1;
}

// For one text, which may come in blocks.
class SymbolReader {
 public:
  explicit SymbolReader(bool whole_words) : whole_words_(whole_words) {}

  // The result holds until the next call. The last word of a block waits for the next block, which may begin with its
  // other half.
  SymbolsView Read(std::u16string_view block, bool is_last);

 private:
  const bool whole_words_;
  std::u16string waiting_;
  unsigned previous_kind_ = 0;
  Symbols symbols_;
};

// Whether there is nothing to see.
bool IsBlank(std::u16string_view word);

}  // namespace lexmatch
