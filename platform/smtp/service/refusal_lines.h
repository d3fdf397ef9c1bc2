// Tells the journal whom the service has turned away. Strangers decide how often that happens, so only the first few of
// each minute get a line, and the others are counted.
#pragma once

#include <string>

#include "platform/smtp/events.h"
#include "platform/system/threads.h"

namespace smtp {

class RefusalLines {
 public:
  static constexpr DWORD kLinesOfMinute = 20;

  // `what` stands in the line with the number: "connections were refused".
  RefusalLines(std::string what, Journal journal);
  ~RefusalLines();

  void Tell(std::string_view line);  // from any thread

 private:
  void EndMinute();

  const std::string what_;
  const Journal journal_;
  std::atomic<DWORD> count_ = 0;  // in this minute
  sys::TimerQueue timers_;
};

}  // namespace smtp
