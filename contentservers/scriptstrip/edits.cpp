/*
 * Orders the changes to a document and writes them out in a single pass. ApplyEdits copies the
 * text between neighbouring edits, so it needs them sorted by place.
 */
#include "contentservers/scriptstrip/edits.h"

#include <algorithm>

namespace scriptstrip {

void MergeEdits(Edits* edits, size_t first, size_t later) {
  // Both runs must be sorted already. Equal edits then stand side by side, where unique can drop
  // them.
  std::inplace_merge(edits->begin() + first, edits->begin() + later, edits->end());
  edits->erase(std::unique(edits->begin() + first, edits->end()), edits->end());
}

std::string ApplyEdits(std::string start, std::string_view document, const Edits& edits) {
  static constexpr std::string_view kTexts[] = {"<!--", "-->", "X", "X"};
  std::string result = std::move(start);
  // Four is the length of the longest inserted text, "<!--".
  result.reserve(result.size() + document.size() + 4 * edits.size());
  size_t done = 0;
  for (const Edit& edit : edits) {
    result.append(document, done, edit.at - done).append(kTexts[edit.kind]);
    // Only a replacement skips a character: at place 1 of "abc" it gives "aXc", while kPutX gives
    // "aXbc".
    done = edit.at + (edit.kind == Edit::kReplaceByX);
  }
  return result.append(document, done);
}

}  // namespace scriptstrip
