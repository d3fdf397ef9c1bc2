// The actions chosen for one filter. Its action pages each show some of them, and all work on this one mask, which
// keeps the bits that no page shows.
#pragma once

#include "outside/scanfw/actions.h"

namespace console {

class ActionFlags {
 public:
  void Reset() { *this = {}; }
  // Only the first call counts: a page that is shown later sees what the others have changed.
  void Load(DWORD stored) {
    if (!std::exchange(loaded_, true)) mask_ = stored;
  }
  bool IsLoaded() const { return loaded_; }
  DWORD Value() const { return mask_; }

  bool Has(QLS_ACTION action) const { return mask_ & action; }
  void Set(QLS_ACTION action, bool chosen) { mask_ = chosen ? mask_ | action : mask_ & ~DWORD(action); }
  bool HasAnyOf() const { return mask_ & kAwayFromInbox; }

 private:
  static constexpr DWORD kAwayFromInbox = QLS_ACTION_DELETE | QLS_ACTION_SAVE_TO_FOLDER |
                                          QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER | QLS_ACTION_FORWARD_EMAIL |
                                          QLS_ACTION_MOVE_TO_JUNK;

  DWORD mask_ = 0;
  bool loaded_ = false;
};

}  // namespace console
