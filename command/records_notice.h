// Tells when the records of verdicts and mail have to wait, for their database's server can't be used or isn't trusted:
// nothing else shows that, for mail goes its way.
#pragma once

#include <atomic>

#include "platform/smtp/events.h"
#include "platform/system/threads.h"

class RecordsNotice {
 public:
  explicit RecordsNotice(smtp::Journal journal);
  ~RecordsNotice() { is_ending_ = true; }

 private:
  void Look();

  const smtp::Journal journal_;
  std::atomic<bool> is_ending_ = false;
  bool has_told_ = false;
  sys::TimerQueue timers_;
};
