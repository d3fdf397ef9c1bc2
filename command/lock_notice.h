// Tells when config.mdb stays locked, by a transaction that somebody has left open: mail then passes without whitelist
// and blacklist, and the filters' own logs say so only in debug mode. Tells as well when the registry can't be read:
// the suite goes on with the settings that it knows, but the next start would fail.
#pragma once

#include "platform/smtp/events.h"
#include "platform/system/threads.h"

class LockNotice {
 public:
  explicit LockNotice(smtp::Journal journal);

 private:
  void LookAtDatabase();
  void LookAtRegistry();

  const smtp::Journal journal_;
  int times_locked_ = 0;  // one after the other
  int times_unusable_ = 0;
  sys::TimerQueue timers_;
};
