/*
 * Turns UTF-16 into the symbols by which words and texts are compared: the folded unit shifted
 * left by one, with the lowest bit set where a unit continues a word. A table with an entry for
 * each of the 65536 units settles ordinary ones in one lookup, while surrogates, hidden characters
 * and accents take a slower path. A reader gets the blocks of one text in their order. Between
 * calls it keeps the units that still wait and the kind of the last unit, and the call with
 * is_last lets nothing wait any longer.
 */
#include "outside/lexmatch/symbols.h"

#include <unicode/uchar.h>
#include <unicode/unorm2.h>
#include <unicode/uscript.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <vector>

#include "platform/text/compare.h"
#include "platform/text/plain_letters.h"

namespace lexmatch {
namespace {

// Single bits, so that the AND of two neighbours' kinds is non-zero just when both are of a word
// or both are white space.
enum Kind : unsigned char { kOther = 0, kOfWord = 1, kSpace = 2 };

constexpr size_t kMostWaiting = 64;

bool IsWrittenWithoutBlanks(UChar32 code) {
  // The second property is that of Thai and its neighbours.
  return uscript_hasScript(code, USCRIPT_HAN) ||
         u_getIntPropertyValue(code, UCHAR_LINE_BREAK) == U_LB_COMPLEX_CONTEXT ||
         uscript_hasScript(code, USCRIPT_HIRAGANA) || uscript_hasScript(code, USCRIPT_KATAKANA);
}

// Letters of scripts without blanks between words become kOther, so a whole word may begin in the
// middle of a run of them.
Kind KindOf(UChar32 code) {
  if (u_isUWhiteSpace(code)) return kSpace;
  // Accents and vowel signs are parts of their letters.
  const bool is_of_word = (U_GET_GC_MASK(code) & (U_GC_L_MASK | U_GC_ND_MASK | U_GC_MN_MASK | U_GC_MC_MASK)) &&
                          !IsWrittenWithoutBlanks(code);
  return is_of_word ? kOfWord : kOther;
}

struct Unit {
  char16_t folded;
  Kind kind;
  bool is_special;  // see SymbolReader::Read
};

bool IsHidden(UChar32 code) {
  return code == 0 || u_hasBinaryProperty(code, UCHAR_DEFAULT_IGNORABLE_CODE_POINT);
}

// Whether it may become one character with the one before.
bool IsAccent(UChar32 code) {
  return u_getIntPropertyValue(code, UCHAR_NFC_QUICK_CHECK) == UNORM_MAYBE;
}

// The two as one character, or 0.
char16_t Composed(char16_t letter, char16_t accent) {
  static const UNormalizer2* const normalizer = [] {
    UErrorCode status = U_ZERO_ERROR;
    return unorm2_getNFCInstance(&status);
  }();
  const UChar32 both = normalizer ? unorm2_composePair(normalizer, letter, accent) : -1;
  return both > 0 && both <= 0xFFFF ? char16_t(both) : u'\0';
}

// The Turkish "i" without a dot has the capital "I", and people read "casıno" as they do "casino".
char16_t Folded(char16_t unit) {
  const char16_t folded = text::FoldCase({&unit, 1})[0];
  return folded == u'ı' ? u'i' : folded;
}

// Built by the first call, for which other threads wait; afterwards it is only read.
const std::vector<Unit>& AllUnits() {
  static const std::vector<Unit> units = [] {
    std::vector<Unit> table(0x10000);
    for (size_t code = 0; code < table.size(); ++code) {
      const char16_t unit = char16_t(code);
      const Kind kind = KindOf(unit);
      table[code] = {kind == kSpace ? u' ' : Folded(unit), kind,
                     U16_IS_SURROGATE(unit) || IsHidden(unit) || IsAccent(unit)};
    }
    return table;
  }();
  return units;
}

}  // namespace

SymbolsView SymbolReader::Read(std::u16string_view block, bool is_last) {
  std::u16string joined = std::exchange(waiting_, {});
  if (!joined.empty()) block = joined.append(block);
  if (!is_last && !block.empty()) {
    // "hello wor" is cut at its blank: "hello" is read now and " wor" waits. Without white space
    // 64 units wait at most, or 65 where the cut would split a surrogate pair.
    size_t last = block.size() - 1;
    while (last > 0 && last + kMostWaiting > block.size() && AllUnits()[block[last]].kind != kSpace) --last;
    if (last > 0 && U16_IS_TRAIL(block[last]) && U16_IS_LEAD(block[last - 1])) --last;
    waiting_ = block.substr(last);
    block.remove_suffix(waiting_.size());
  }
  std::u16string plain;
  block = text::InPlainLetters(block, &plain);
  if (symbols_.size() < block.size()) symbols_.resize(block.size());

  const Unit* const units = AllUnits().data();
  const unsigned continuing = whole_words_ ? kOfWord : kOther;
  unsigned previous = previous_kind_;
  Symbol* out = symbols_.data();
  // Without a branch, for words and blanks alternate in no order that could be foreseen.
  const auto put = [&](Unit unit) {
    // With whole words "Ab  c" gives 0xC2, 0xC5, 0x40 and 0xC6. The second blank is written too,
    // but `out` stays, so the next symbol replaces it.
    const unsigned both = unit.kind & previous;
    *out = Symbol(unit.folded) << 1 | (both & continuing);
    out += both != kSpace;
    previous = unit.kind;
  };
  for (size_t i = 0; i < block.size(); ++i) {
    const Unit& unit = units[block[i]];
    if (!unit.is_special) [[likely]] {
      put(unit);
    } else if (U16_IS_LEAD(block[i]) && i + 1 < block.size() && U16_IS_TRAIL(block[i + 1])) {
      const UChar32 code = U16_GET_SUPPLEMENTARY(block[i], block[i + 1]);
      const Kind kind = KindOf(code);
      for (const char16_t half : text::FoldCase(block.substr(i++, 2))) {
        if (!IsHidden(code)) put({half, kind, false});
      }
    } else if (!IsHidden(block[i])) {
      // The accent changes the symbol already written and keeps its lowest bit: "e" and U+0301
      // become 0xE9 << 1. With no symbol before it in this call, it is put by itself.
      const char16_t both = out > symbols_.data() ? Composed(char16_t(out[-1] >> 1), unit.folded) : u'\0';
      both ? void(out[-1] = Symbol(both) << 1 | (out[-1] & 1)) : put(unit);
    }
  }
  // Lets a run of white space or a word go on across the border of two blocks.
  previous_kind_ = previous;
  return {symbols_.data(), out};
}

// Also true for an empty word and for one of hidden characters only, as neither gives a symbol.
bool IsBlank(std::u16string_view word) {
  return std::ranges::all_of(SymbolReader(false).Read(word, true),
                             [](Symbol symbol) { return symbol == Symbol(u' ') << 1; });
}

}  // namespace lexmatch
