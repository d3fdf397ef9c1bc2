// The one thread on which windows live: what other threads hand to it, and waits that keep it going.
// Time is that of sys::Clock.
#pragma once

#include <functional>

#include "platform/system/wait.h"

namespace ui {

class PLATFORM_API Loop {
 public:
  // From any thread. Send returns when the work is done, and throws what it has thrown; it is for other threads only.
  static void Post(std::function<void()> work);
  static void Send(std::function<void()> work);

  // The rest is for the loop's own thread.
  static void Pump();  // what is due, and the windows' events
  static void RunUntil(const std::function<bool()>& over);

  // These keep the windows drawn, and the person out of them.
  static bool Wait(sys::Waitable& object, DWORD milliseconds = sys::kInfinite);  // false when the time is up
  static void Await(std::function<void()> work);  // runs it on a thread, and throws what it has thrown
};

}  // namespace ui
