// A round: every mailbox is visited once, each on a thread of its own, and only so many at a time.
#pragma once

#include <optional>
#include <vector>

#include "pullsvc/connection.h"
#include "pullsvc/mail_connection.h"

namespace pullsvc {

class CDownloadManager {
 public:
  explicit CDownloadManager(ServiceContext& service);

  // Returns when all its threads have ended.
  void Run();
  // From any thread. It cuts the round short, and no later one visits anything.
  void Stop();
  // A round without mailboxes leaves its line up.
  void HangUp() { connection_.Close(); }

 private:
  bool RefreshLocalAddresses();
  void VisitMailboxes(const LocalAddresses& local);
  void ConnectionThread(size_t index, const LocalAddresses& local);

  ServiceContext& service_;
  CConnection connection_;
  const DWORD m_dSimDownloads;
  std::optional<LocalDomains> domains_;  // of the last good read, like the administrator
  std::string administrator_;
  std::vector<VisitMemory> memories_;  // for each mailbox; only its thread touches it
};

}  // namespace pullsvc
