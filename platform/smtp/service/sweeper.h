// Whoever is killed while he writes a mail leaves a hidden file. The sweeper removes those that are older than a day,
// from the pickup folder, the folder for bad mail and the mailboxes, and what somebody else left as long ago in the
// folder for temporary files: at the start, and then every few hours. Nor does bad mail stay for ever.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/system/threads.h"

namespace smtp {

class Sweeper {
 public:
  explicit Sweeper(std::vector<std::string> other_folders);
  ~Sweeper();

 private:
  void Sweep() const;
  void SweepMailboxes(const std::string& folder) const;

  std::vector<std::string> folders_;
  std::atomic<bool> is_stopping_ = false;
  std::optional<sys::TimerQueue> timers_;
};

}  // namespace smtp
