// Brings a file's log back into the file, on a thread of its own, so that no session waits for the disk.
#pragma once

#include <atomic>

#include "platform/system/threads.h"
#include "platform/system/wait.h"

namespace ese {

class DatabaseFile;

class Checkpointer {
 public:
  explicit Checkpointer(DatabaseFile& file);
  ~Checkpointer();

  void LogHasGrown(int pages);  // after each commit

 private:
  void Checkpoint();

  DatabaseFile& file_;
  std::atomic<int> log_pages_ = 0;
  sys::Event log_is_long_{false};
  sys::Event stop_{true};
  sys::Thread thread_;
};

}  // namespace ese
