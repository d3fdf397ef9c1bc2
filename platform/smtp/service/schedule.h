// When each mail of the queue is worked on. Those that are due take turns (turns.h). Only so many are at work at a
// time, each on a thread. One that waits for another machine (platform/system/long_wait.h) doesn't count: another
// begins beside it.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "platform/smtp/service/turns.h"
#include "platform/system/uptime.h"
#include "platform/system/work_group.h"

namespace smtp {

class Schedule {
 public:
  // Gets a mail that is due, which the schedule then forgets. It must not throw.
  using Work = std::function<void(const QueuedMail& mail)>;

  explicit Schedule(Work work);
  ~Schedule();  // as Stop

  // Of those that wait, more than `most_waiting` count as being at work.
  void Start(DWORD most_at_work, DWORD most_waiting);
  void Close();  // no more work begins: the other mails wait for the next start
  void Stop();   // as Close, and returns when the work that runs has ended
  void Add(QueuedMail mail, DWORD seconds = 0);
  // Of those that wait for a later moment: the next one is due now; or all are, unless that was so a moment ago.
  void TryNext();
  void TryAll();

 private:
  // Under the lock.
  bool HasPlace();
  void LineUpNext();
  std::optional<QueuedMail> TakeNext();
  void BeginDue();

  void Run(QueuedMail mail);
  using Waits = std::multiset<ULONGLONG>;  // by the uptime at which they began
  void NoteWait(bool waits, std::optional<Waits::iterator>* own);

  const Work work_;
  std::mutex lock_;                             // guards all below
  std::multimap<ULONGLONG, QueuedMail> later_;  // by the uptime at which they are due, whatever the clock says
  Turns due_;
  ULONGLONG next_try_of_all_ = 0;  // the uptime before which there is none
  bool is_stopping_ = false;
  DWORD most_at_work_ = 0;
  DWORD most_waiting_ = 0;
  DWORD at_work_ = 0;  // mails; more than the most when some have waited and go on
  Waits waits_;
  bool is_pausing_ = false;  // until the latest waits turn out to be long
  std::optional<sys::TimerQueue> timers_;
  sys::WorkGroup threads_;
};

}  // namespace smtp
