// The outside monitor, which a dashboard reads: a line when a message arrives, a line with its verdict, and how many
// messages this process has seen. Without it the engine runs on.
#pragma once

#include <atomic>
#include <string>

#include "platform/text/types.h"

class Monitor {
 public:
  ~Monitor() { Close(); }

  LONG Open(const std::string& folder);  // 0 for success
  void Close();
  bool is_on() const { return is_on_; }

  void Write(const std::u16string& line);
  void CountMessage();  // also while it is off

 private:
  void SendCount();

  std::atomic<bool> is_on_ = false;
  std::atomic<DWORD> messages_ = 0;
  std::atomic<DWORD> sent_at_ = 0;
};
