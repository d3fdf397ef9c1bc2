// The question before the selected rows of a list are removed. It names how many.
#pragma once

#include "platform/ui/host.h"
#include "platform/ui/list.h"

namespace console {

constexpr int kRemoveOne = 127, kRemoveSeveral = 20508;

inline bool AskToRemove(const ui::ListControl& list) {
  const size_t count = list.selected_count();
  return count == 1 ? ui::Ask(kRemoveOne) : ui::Ask(kRemoveSeveral, DWORD(count));
}

}  // namespace console
