// A list of single texts, such as words or addresses. Only A to Z count without case, for duplicates and for the order.
// Once it is sorted, new rows go into their place.
#pragma once

#include "platform/ui/list.h"

namespace console {

class SortedStringList final : public ui::List<std::u16string> {
 public:
  enum class Mode { kAscending, kUnsorted };  // until the header is clicked

  SortedStringList(ui::Dialog& dialog, int id, Mode mode);

  // False when any row has this text, even the one that it is to replace.
  bool Replace(size_t position, std::u16string text);
  // For loading and importing. Empty texts and duplicates are left out; returns how many were not.
  size_t Append(std::vector<std::u16string> texts);
};

}  // namespace console
