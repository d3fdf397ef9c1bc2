// The one thread on which windows live: what other threads hand to it, its timers, and waits that keep it going.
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

  // For a host that runs loops of its own: it calls Dispatch when the descriptor is readable, and after the
  // milliseconds that the last call returned.
  static int descriptor();
  static DWORD Dispatch();
};

class PLATFORM_API Timer {
 public:
  Timer() = default;
  ~Timer() { Stop(); }
  Timer(const Timer&) = delete;
  Timer& operator=(const Timer&) = delete;

  void Start(DWORD milliseconds, std::function<void()> work);  // once; the work may start it again
  void Stop();

 private:
  friend class Loop;
  ULONGLONG due_ = 0;
  std::function<void()> work_;
};

}  // namespace ui
