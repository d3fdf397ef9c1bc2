// When each mail of the queue is worked on, and the threads that do it.
#pragma once

#include <condition_variable>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <string>

#include "platform/system/threads.h"
#include "platform/system/uptime.h"

namespace smtp {

class Schedule {
 public:
  // Gets the id of a mail that is due, which the schedule then forgets. It must not throw.
  using Work = std::function<void(const std::string& id)>;

  explicit Schedule(Work work);
  ~Schedule();  // as Stop

  void Start(DWORD threads);
  void Close();  // no more work begins: the other mails wait for the next start
  void Stop();   // as Close, and returns when the work that runs has ended
  void Add(const std::string& id, DWORD seconds = 0);

 private:
  void Run();
  bool IsDue() const { return !mails_.empty() && mails_.begin()->first <= sys::Uptime(); }

  const Work work_;
  std::mutex lock_;  // guards all below
  std::condition_variable changed_;
  std::multimap<ULONGLONG, std::string> mails_;  // by the uptime at which they are due, whatever the clock says
  bool is_stopping_ = false;
  std::list<sys::Thread> threads_;
  std::optional<sys::TimerQueue> timers_;
};

}  // namespace smtp
