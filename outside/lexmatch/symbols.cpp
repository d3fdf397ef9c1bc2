#include "outside/lexmatch/symbols.h"

#include <unicode/uchar.h>
#include <unicode/uscript.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <vector>

#include "platform/text/compare.h"

namespace lexmatch {
namespace {

enum Kind : unsigned char { kOther = 0, kOfWord = 1, kSpace = 2 };

bool IsWrittenWithoutBlanks(UChar32 code) {
  // The second property is that of Thai and its neighbours.
  return uscript_hasScript(code, USCRIPT_HAN) ||
         u_getIntPropertyValue(code, UCHAR_LINE_BREAK) == U_LB_COMPLEX_CONTEXT ||
         uscript_hasScript(code, USCRIPT_HIRAGANA) || uscript_hasScript(code, USCRIPT_KATAKANA);
}

Kind KindOf(UChar32 code) {
  if (u_isUWhiteSpace(code)) return kSpace;
  // Accents and vowel signs are parts of their letters; what selects the look of an emoji is none.
  const bool is_of_word = (U_GET_GC_MASK(code) & (U_GC_L_MASK | U_GC_ND_MASK | U_GC_MN_MASK | U_GC_MC_MASK)) &&
                          !IsWrittenWithoutBlanks(code) && !u_hasBinaryProperty(code, UCHAR_VARIATION_SELECTOR);
  return is_of_word ? kOfWord : kOther;
}

struct Unit {
  char16_t folded;
  Kind kind;
};

const std::vector<Unit>& AllUnits() {
  static const std::vector<Unit> units = [] {
    std::vector<Unit> table(0x10000);
    for (size_t code = 0; code < table.size(); ++code) {
      const char16_t unit = char16_t(code);
      const Kind kind = KindOf(unit);
      table[code] = {kind == kSpace ? u' ' : text::FoldCase({&unit, 1})[0], kind};
    }
    return table;
  }();
  return units;
}

}  // namespace

SymbolsView SymbolReader::Read(std::u16string_view block, bool is_last) {
  std::u16string joined;
  if (waiting_) block = joined.append(1, std::exchange(waiting_, 0)).append(block);
  if (!is_last && !block.empty() && U16_IS_LEAD(block.back())) {
    waiting_ = block.back();
    block.remove_suffix(1);
  }
  if (symbols_.size() < block.size()) symbols_.resize(block.size());

  const Unit* const units = AllUnits().data();
  const unsigned continuing = whole_words_ ? kOfWord : kOther;
  unsigned previous = previous_kind_;
  Symbol* out = symbols_.data();
  // Without a branch, for words and blanks alternate in no order that could be foreseen.
  const auto put = [&](Unit unit) {
    const unsigned both = unit.kind & previous;
    *out = Symbol(unit.folded) << 1 | (both & continuing);
    out += both != kSpace;
    previous = unit.kind;
  };
  for (size_t i = 0; i < block.size(); ++i) {
    if (U16_IS_LEAD(block[i]) && i + 1 < block.size() && U16_IS_TRAIL(block[i + 1])) [[unlikely]] {
      const Kind kind = KindOf(U16_GET_SUPPLEMENTARY(block[i], block[i + 1]));
      for (const char16_t half : text::FoldCase(block.substr(i++, 2))) put({half, kind});
    } else {
      put(units[block[i]]);
    }
  }
  previous_kind_ = previous;
  return {symbols_.data(), out};
}

bool IsBlank(std::u16string_view word) {
  return std::ranges::all_of(word, [](char16_t unit) { return AllUnits()[unit].kind == kSpace; });
}

}  // namespace lexmatch
