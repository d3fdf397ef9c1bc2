// Work that may wait for a server while the person goes on. Whoever needs its result asks for it now and then.
#pragma once

#include <functional>
#include <future>
#include <memory>
#include <optional>

#include "platform/system/threads.h"

namespace console {

template <class Result>
class Errand {
 public:
  // On another thread. What was under way before counts no more.
  void Start(std::function<Result()> work) {
    const auto task = std::make_shared<std::packaged_task<Result()>>(std::move(work));
    result_ = task->get_future();
    if (!sys::QueueWork([task] { (*task)(); })) (*task)();
  }
  void Forget() { result_ = {}; }

  bool is_out() const { return result_.valid(); }  // its result has not been taken yet
  // Once; throws what the work has thrown.
  std::optional<Result> Take() {
    if (!is_out() || result_.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return std::nullopt;
    return std::exchange(result_, {}).get();
  }

 private:
  std::future<Result> result_;
};

}  // namespace console
