// How another process, such as the console, asks the task that fetches scoring rules for an update. It needs no
// library.
#pragma once

#include "platform/system/named_event.h"

namespace engineupdate {

// The task holds both while it runs. The first resets by itself; the second is set for the length of an update.
constexpr char16_t kTriggerEvent[] = u"Global\\TriggerUpdate";
constexpr char16_t kRunningEvent[] = u"Global\\Orvel_ScorvaneUpdateRunning";

inline bool IsUpdateInProgress() {
  const auto running = sys::NamedEvent::Open(kRunningEvent);
  return running && running->IsSet();
}

// Starts an update, also when updates are switched off, and does not wait for it. False when the task does not run.
inline bool TriggerUpdate() {
  const auto trigger = sys::NamedEvent::Open(kTriggerEvent);
  if (trigger) trigger->Set();
  return trigger != nullptr;
}

}  // namespace engineupdate
