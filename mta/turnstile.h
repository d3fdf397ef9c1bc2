// Lets one piece of work through at a time, in the order of arrival, but short work before long. Whoever finds the way
// free does his work himself. What has to wait is done by a thread of the turnstile's own, one piece right after the
// other: behind a plain lock each would begin only when its thread has woken up, on a core that has none of the filters
// in its caches.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

#include "platform/system/effort.h"

class Turnstile {
 public:
  Turnstile() : thread_([this] { ServeWaiting(); }) {}
  ~Turnstile();  // when nobody is passing

  // Returns when the work is done, and throws what that has thrown. Work may pass again from within.
  void Pass(const std::function<void()>& work, bool is_long = false);

 private:
  struct Turn;
  static constexpr int kTurnsForLong = 20;  // of so many one is for long work, however much of the other comes

  void ServeWaiting();
  void Run(Turn* turn, std::unique_lock<std::mutex>* hold);
  bool is_free() const { return passing_ == std::thread::id(); }

  std::mutex lock_;  // guards the next three, and whether a turn is over
  std::thread::id passing_;
  std::multimap<bool, Turn*> waiting_;  // by whether they are long
  bool ends_ = false;
  std::condition_variable changed_;
  std::thread thread_;
};
