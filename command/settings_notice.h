// Tells when the suite loses hold of its settings while it runs:
// - config.mdb stays locked, by a transaction that somebody has left open. Mail then passes without whitelist and
//   blacklist, and the filters' own logs say so only in debug mode.
// - A part of config.mdb is damaged. The next scan host, or the next change of a setting, switches off the filter that
//   the part belongs to.
// - The registry can't be read. The suite goes on with the settings that it knows, but the next start would fail.
#pragma once

#include "platform/smtp/events.h"
#include "platform/system/threads.h"

class SettingsNotice {
 public:
  explicit SettingsNotice(smtp::Journal journal);

 private:
  void LookForLock();
  void LookForDamage();
  void LookAtRegistry();

  const smtp::Journal journal_;
  int times_locked_ = 0;  // one after the other
  int times_unusable_ = 0;
  int times_damaged_ = 0;
  sys::TimerQueue timers_;
};
