// Threads that have to wait for the same flush at the same time share it.
#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "platform/text/types.h"

namespace sys {

class SharedFlush {
 public:
  // Calls `flush`, or waits until another caller's has done it, and returns its error code. What was changed before the
  // call is on the disk when that is ERROR_SUCCESS. No two flushes run at the same time.
  DWORD Join(const std::function<DWORD()>& flush) {
    std::unique_lock hold(lock_);
    // One that has begun may have missed the caller's change. The first who finds one does the next, for all who come
    // until that begins.
    const std::shared_ptr<Round> found = latest_;
    const bool leads = !found || found->has_begun;
    const std::shared_ptr<Round> own = leads ? latest_ = std::make_shared<Round>() : found;
    if (!leads) return Wait(*own, &hold);
    if (found) Wait(*found, &hold);
    own->has_begun = true;
    hold.unlock();
    const DWORD error = flush();
    hold.lock();
    own->error = error;
    own->ended.notify_all();
    return error;
  }

 private:
  struct Round {
    bool has_begun = false;
    std::optional<DWORD> error;  // once it has ended
    std::condition_variable ended;
  };

  static DWORD Wait(Round& round, std::unique_lock<std::mutex>* hold) {
    round.ended.wait(*hold, [&] { return round.error.has_value(); });
    return *round.error;
  }

  std::mutex lock_;
  std::shared_ptr<Round> latest_;
};

}  // namespace sys
