// Addresses that somebody has stored in another form than text::Address gives them: no look-up for that form finds
// them. The condition only tells which rows to read; text::Address then says what they mean. It has to match whatever
// that type rewrites, but for capitals, and platform/testing/address_spellings.h has an example of each.
#pragma once

#include <string>
#include <string_view>

namespace ado {

// The condition of a statement that finds them in the column.
inline std::u16string IsWrittenOddly(std::u16string_view column) {
  const std::u16string is_like = std::u16string(column) + u" LIKE ";
  return u"(" + is_like + u"'%[!!-~]%' OR " + is_like + u"'%[\"(<]%' OR " + is_like + u"'%.')";
}

}  // namespace ado
