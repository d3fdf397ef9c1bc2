// One pass that gives a file's free pages back to the file system, in steps so small that nobody waits for them.
#pragma once

#include <atomic>

#include "platform/system/threads.h"
#include "platform/text/types.h"

namespace ese {

class DatabaseFile;

class Defragmentation {
 public:
  // Ends when no free pages are left or the time is over.
  Defragmentation(DatabaseFile& file, DWORD seconds);
  ~Defragmentation();  // stops it and waits for its end

  bool is_running() const { return is_running_ && !stop_; }
  void Stop() { stop_ = true; }  // and does not wait

 private:
  void Run(DWORD seconds);

  DatabaseFile& file_;
  std::atomic<bool> is_running_ = true;
  std::atomic<bool> stop_ = false;
  sys::Thread thread_;
};

}  // namespace ese
