// Work that waits for another machine or the disk, and uses nothing here meanwhile. Whoever has it done can begin other
// work.
//
//   const sys::LongWaitListener listener([&](bool waits) { waits ? BeginNext() : CountAgain(); });
//   Do(work);
//
// and somewhere within, maybe in another process that it calls:
//
//   const sys::LongWait wait;
//   AskNameServer();
#pragma once

#include <functional>

#include "platform/text/types.h"

namespace sys {

class PLATFORM_API LongWait {
 public:
  LongWait();
  ~LongWait();
  LongWait(const LongWait&) = delete;
  LongWait& operator=(const LongWait&) = delete;
};

// Hears of each wait's begin and end on its thread, while it lives. A wait within another is part of that.
class PLATFORM_API LongWaitListener {
 public:
  explicit LongWaitListener(std::function<void(bool waits)> hear);
  ~LongWaitListener();
  LongWaitListener(const LongWaitListener&) = delete;
  LongWaitListener& operator=(const LongWaitListener&) = delete;

 private:
  friend LongWait;
  const std::function<void(bool waits)> hear_;
  LongWaitListener* const outer_;
  int waits_ = 0;
};

}  // namespace sys
