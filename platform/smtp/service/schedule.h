// When each mail of the queue is worked on, and the threads that do it.
#pragma once

#include <condition_variable>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "platform/system/clock.h"
#include "platform/system/threads.h"

namespace smtp {

class Schedule {
 public:
  // Gets the id of a mail that is due, from one thread at a time for each mail. Seconds until its next turn, or nothing
  // when it has left the queue. It must not throw.
  using Work = std::function<std::optional<DWORD>(const std::string& id)>;

  explicit Schedule(Work work);
  ~Schedule();  // as Stop

  void Start(DWORD threads);
  void Stop();  // returns when the work that runs has ended; the other mails wait for the next start
  void Add(const std::string& id, DWORD seconds = 0);

 private:
  void Run();
  bool IsDue() const { return !mails_.empty() && mails_.begin()->first <= sys::Now(); }

  const Work work_;
  std::mutex lock_;  // guards all below
  std::condition_variable changed_;
  std::multimap<text::FileTime, std::string> mails_;
  bool is_stopping_ = false;
  std::list<sys::Thread> threads_;
  std::optional<sys::TimerQueue> timers_;
};

}  // namespace smtp
