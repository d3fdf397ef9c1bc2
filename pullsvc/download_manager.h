// The rounds: each visits every mailbox once, on threads of their own, and only so many at a time. A mailbox that is
// still being visited when the next round begins has its turn afterwards, and keeps no other waiting.
#pragma once

#include <deque>
#include <list>
#include <memory>
#include <optional>
#include <vector>

#include "platform/system/threads.h"
#include "pullsvc/connection.h"
#include "pullsvc/mail_connection.h"

namespace pullsvc {

class CDownloadManager {
 public:
  explicit CDownloadManager(ServiceContext& service);

  // A round from its begin until all visits have ended.
  void Run();
  void BeginRound();
  // Starts the visits that wait as others end. Returns after each end and after that time; true when the service has to
  // stop.
  bool AttendVisits(DWORD milliseconds);
  // From any thread. It cuts the visits short, and no later round visits anything.
  void Stop();
  // At the end of the service, also for a line that a round without mailboxes has left up.
  void EndVisits();

 private:
  struct Visit {
    Visit(size_t mailbox, std::function<void()> run) : mailbox(mailbox), thread(std::move(run)) {}

    const size_t mailbox;
    const std::chrono::steady_clock::time_point start = std::chrono::steady_clock::now();
    sys::Thread thread;
  };

  bool RefreshLocalAddresses();
  size_t TakenPlaces() const;
  void StartVisits();
  void StartVisit(size_t mailbox);
  void ConnectionThread(size_t mailbox, const LocalAddresses& local);

  ServiceContext& service_;
  CConnection connection_;
  const DWORD m_dSimDownloads;
  const std::chrono::seconds longest_visit_;
  std::shared_ptr<const LocalAddresses> local_;  // of the last good read
  std::vector<VisitMemory> memories_;            // for each mailbox; only its thread touches it
  std::deque<size_t> waiting_;                   // mailboxes, in their order
  std::list<Visit> visits_;
};

}  // namespace pullsvc
