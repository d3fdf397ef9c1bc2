// Unicode's simple case folding of whole texts.
#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include "platform/text/compare.h"

namespace text {

std::u16string FoldCase(std::u16string_view text) {
  std::u16string folded;
  folded.reserve(text.size());
  for (size_t i = 0; i < text.size();) {
    UChar32 c;
    // Moves i past one or two units. A surrogate without a partner comes out as its own value and
    // is kept.
    U16_NEXT(text.data(), i, text.size(), c);
    c = c < 0x80 ? ToLowerAscii(c) : u_foldCase(c, U_FOLD_CASE_DEFAULT);
    // Above U+FFFF the character is written back as two units, the lead here and the trail below.
    if (c > 0xFFFF) folded += U16_LEAD(c);
    folded += char16_t(c > 0xFFFF ? U16_TRAIL(c) : c);
  }
  return folded;
}

}  // namespace text
