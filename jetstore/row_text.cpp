/*
 * Cuts row text into names and values in one pass over its two-character windows. A mark's last
 * character cannot begin another mark, so marks do not overlap.
 */
#include "jetstore/row_text.h"

namespace jetstore {

RowText ParseRowText(std::string_view text) {
  RowText row;
  size_t start = 0;
  for (size_t end = 2; end <= text.size(); ++end) {
    const std::string_view mark = text.substr(end - 2, 2);
    if (mark != "=[" && mark != "] ") continue;
    (mark == "=[" ? row.names : row.values).emplace_back(text.substr(start, end - 2 - start));
    start = end;
  }
  return row;
}

}  // namespace jetstore
