// How much mail another server bears, learnt from what it says: so many mails at a time, and so long a pause between
// the beginnings of two. What it has against a single mail doesn't count. When it says that it has enough, or puts off
// several in a row, it gets no more at a time than those that it still has. With none left it is closed: then it gets a
// single one now and then, until it takes one.
#pragma once

#include <optional>

#include "platform/text/types.h"

namespace smtp {

// All moments are uptimes, and all times milliseconds.
class Appetite {
 public:
  explicit Appetite(DWORD most_places) : most_places_(most_places) {}

  // It has taken a mail, or refused it for good. If it was closed, did it say that this is because of a limit?
  void NoteDecision(ULONGLONG now, bool has_named_limit);
  // It has put one off while it had so many others. Whether that is because it has enough, as far as anybody knows.
  bool NotePutOff(ULONGLONG now, bool has_enough, DWORD others);
  void Close(ULONGLONG now);  // nobody gets in
  void Look(ULONGLONG now);   // once a second: it may bear more by now

  bool is_closed() const { return closed_since_.has_value(); }
  ULONGLONG TimeClosed(ULONGLONG now) const { return closed_since_ ? now - *closed_since_ : 0; }
  // Whether it may be closed because it has had enough. Else it may want to see each mail once, and take it later.
  bool MayBeFull(ULONGLONG now) const { return now < full_until_; }
  DWORD most_places() const { return most_places_; }
  DWORD places() const { return places_; }
  // Where so many wait. Those that it is likely to take at once need none.
  ULONGLONG PauseFor(size_t mails) const { return mails > batch_ ? pause_ : 0; }

 private:
  DWORD most_places_;
  DWORD places_ = most_places_;
  ULONGLONG pause_ = 0;
  std::optional<ULONGLONG> closed_since_;
  ULONGLONG full_until_ = 0;
  ULONGLONG wary_until_ = 0;
  ULONGLONG next_place_ = 0;
  ULONGLONG next_cut_ = 0;  // of the pause
  DWORD decisions_ = 0;     // since it was closed last
  DWORD batch_ = 0;         // as many as there were between two such times
  DWORD put_off_ = 0;       // since the last decision
};

}  // namespace smtp
