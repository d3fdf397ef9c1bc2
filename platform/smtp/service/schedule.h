// When each piece of work is done that clients have caused. What is due waits for its turn (turns.h). Only so much is
// at work at a time, each piece on a thread. One that waits for another machine or the disk
// (platform/system/long_wait.h) doesn't count: another begins beside it.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>

#include "platform/smtp/service/counts.h"
#include "platform/smtp/service/paces.h"
#include "platform/smtp/service/turns.h"
#include "platform/system/work_group.h"

namespace smtp {

class Schedule {
 public:
  // To one other server at a time, with mail or with questions: many take no more from one machine.
  static constexpr DWORD kMostConnections = 20;
  static constexpr ULONGLONG kFilesOfMail = 16;  // open at a time, and sockets, with a share of all else

  // Must not throw; false when nobody has wanted it any more. Where the paces don't let it begin, it hears so each
  // hour.
  using Work = std::function<bool(bool may_begin)>;

  Schedule() = default;
  ~Schedule() { Stop(); }

  // How many may wait for other machines or the disk. Each takes a thread, some files and sockets.
  static DWORD MostWaiting();
  // Of those that wait, more than `most_waiting` count as being at work. Where the places are connections to another
  // server, whoever has kept one for `long_work` at once has fewer of them for some minutes, and the `paces` decide,
  // too.
  void Start(DWORD most_at_work, DWORD most_waiting, std::optional<std::chrono::milliseconds> long_work = {},
             Paces* paces = nullptr);
  void Limit(DWORD most_at_work);  // from now on; what has begun goes on
  void Close();                    // no more work begins
  void Stop();                     // as Close, and returns when the work that runs has ended

  void Add(const Claim& claim, Work work, DWORD seconds = 0);

  void TryEarlier(size_t most);  // so many pieces that wait for a later moment are due now

  size_t waiting();
  size_t put_off();  // of these: until a later moment

 private:
  struct Job {
    Claim claim;
    Work work;
    ULONGLONG due = 0;  // the uptime
    bool may_begin = true;
    bool is_newcomers = false;  // as it began
  };

  // Under the lock.
  bool IsPausing();
  bool HasPlaceFor(const Job& job);
  void LineUpNext();
  std::optional<Job> TakeNext();
  void BeginDue();

  void Run(Job job);
  using Waits = std::multiset<ULONGLONG>;  // by the uptime at which they began
  void NoteWait(bool waits, std::optional<Waits::iterator>* own);

  std::mutex lock_;                      // guards all below
  std::multimap<ULONGLONG, Job> later_;  // by the uptime at which it is due, whatever the clock says
  Turns<Job> due_;
  std::optional<Job> next_;                 // has its place, and waits for a thread
  Counts long_work_{10 * 60 * 1000};        // that each party has had lately, with all that is at work now
  Counts short_work_{24 * 60 * 60 * 1000};  // so regular senders have places of their own
  bool is_stopping_ = false;
  DWORD most_at_work_ = 0;
  DWORD most_waiting_ = 0;
  std::optional<std::chrono::milliseconds> long_work_time_;
  Paces* paces_ = nullptr;
  DWORD at_work_ = 0;    // more than the most when some have waited and go on
  DWORD guests_ = 0;     // that have begun, for others than own users
  DWORD newcomers_ = 0;  // of these
  Waits waits_;
  bool is_pausing_ = false;  // for less than a tick
  std::optional<sys::TimerQueue> timers_;
  sys::WorkGroup threads_;
};

}  // namespace smtp
