#include "platform/smtp/service/schedule.h"

namespace smtp {
namespace {

constexpr DWORD kTick = 1000;  // milliseconds between two looks at the clock

}  // namespace

Schedule::Schedule(Work work) : work_(std::move(work)) {}

Schedule::~Schedule() {
  Stop();
}

void Schedule::Start(DWORD threads) {
  for (DWORD i = 0; i < threads; ++i) threads_.emplace_back([this] { Run(); });
  const auto wake = [this] {
    const std::lock_guard hold(lock_);
    if (IsDue()) changed_.notify_all();
  };
  timers_.emplace().Add(wake, kTick, kTick);
}

void Schedule::Close() {
  const std::lock_guard hold(lock_);
  is_stopping_ = true;
  changed_.notify_all();
}

void Schedule::Stop() {
  Close();
  threads_.clear();
  timers_.reset();
}

void Schedule::Add(const std::string& id, DWORD seconds) {
  const std::lock_guard hold(lock_);
  mails_.emplace(sys::Uptime() + seconds * 1000ull, id);
  if (seconds == 0) changed_.notify_one();
}

void Schedule::Run() {
  std::unique_lock hold(lock_);
  while (true) {
    changed_.wait(hold, [&] { return is_stopping_ || IsDue(); });
    if (is_stopping_) return;
    const std::string id = std::move(mails_.begin()->second);
    mails_.erase(mails_.begin());
    hold.unlock();
    work_(id);
    hold.lock();
  }
}

}  // namespace smtp
