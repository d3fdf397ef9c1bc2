// Who waits for something that only one can use at a time. Those of a lower rank come first, and else whoever was
// first.
#pragma once

#include <condition_variable>
#include <mutex>
#include <set>

#include "platform/text/types.h"

namespace sinks {

class WaitingLine {
 public:
  // Somebody who will use it, maybe several times.
  class Guest {
   public:
    explicit Guest(WaitingLine* line) : line_(*line) {
      const std::lock_guard hold(line_.lock_);
      place_ = ++line_.guests_;
    }
    ~Guest() {
      const std::lock_guard hold(line_.lock_);
      --line_.guests_;
    }
    Guest(const Guest&) = delete;
    Guest& operator=(const Guest&) = delete;

    size_t place() const { return place_; }  // when he came; the first is 1
    bool is_last() const {
      const std::lock_guard hold(line_.lock_);
      return line_.guests_ == 1;
    }

   private:
    WaitingLine& line_;
    size_t place_;
  };

  // It is his from its making, which waits, to its end.
  class Turn {
   public:
    Turn(WaitingLine* line, DWORD rank) : line_(*line) {
      std::unique_lock hold(line_.lock_);
      const auto entry = line_.waiting_.insert({rank, ++line_.last_}).first;
      line_.changed_.wait(hold, [&] { return !line_.is_used_ && entry == line_.waiting_.begin(); });
      line_.waiting_.erase(entry);
      line_.is_used_ = true;
    }
    ~Turn() {
      const std::lock_guard hold(line_.lock_);
      line_.is_used_ = false;
      line_.changed_.notify_all();
    }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

   private:
    WaitingLine& line_;
  };

 private:
  std::mutex lock_;  // guards what follows
  std::condition_variable changed_;
  std::set<std::pair<DWORD, ULONGLONG>> waiting_;  // by rank and number
  ULONGLONG last_ = 0;
  size_t guests_ = 0;
  bool is_used_ = false;
};

}  // namespace sinks
