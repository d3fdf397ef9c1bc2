// Tells when config.mdb stays locked, by a transaction that somebody has left open: mail then passes without whitelist
// and blacklist, and the filters' own logs say so only in debug mode.
#pragma once

#include "platform/smtp/events.h"
#include "platform/system/threads.h"

class LockNotice {
 public:
  explicit LockNotice(smtp::Journal journal);

 private:
  void Look();

  const smtp::Journal journal_;
  int times_locked_ = 0;  // one after the other
  sys::TimerQueue timers_;
};
