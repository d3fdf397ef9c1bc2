// The outside monitor, which a dashboard reads: a line when a message arrives, a line with its verdict, and how many
// messages this process has seen. Without it the engine runs on, and no message waits for its disk.
#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

#include "platform/text/types.h"

class Monitor {
 public:
  ~Monitor() { Close(); }

  LONG Open(const std::string& folder);  // 0 for success
  void Close();                          // when all lines are written
  bool is_on() const { return is_on_; }

  void Write(std::u16string line);
  void CountMessage();  // also while it is off

 private:
  void Announce();
  void WriteNews();

  std::atomic<bool> is_on_ = false;

  std::mutex lines_lock_;
  std::vector<std::u16string> lines_;  // that wait
  DWORD messages_ = 0;
  bool has_news_ = false;  // lines or messages, since they were last written
  bool is_writing_ = false;
  std::condition_variable changed_;  // closed, or everything is written
};
