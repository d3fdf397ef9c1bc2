#include "platform/smtp/service/schedule.h"

#include "platform/system/long_wait.h"

namespace smtp {
namespace {

constexpr DWORD kTick = 1000;  // milliseconds between two looks at the clock

}  // namespace

Schedule::Schedule(Work work) : work_(std::move(work)) {}

Schedule::~Schedule() {
  Stop();
}

void Schedule::Start(DWORD most_at_work, DWORD most_waiting) {
  const auto begin = [this] {
    const std::lock_guard hold(lock_);
    BeginDue();
  };
  {
    const std::lock_guard hold(lock_);
    most_at_work_ = most_at_work;
    most_waiting_ = most_waiting;
  }
  begin();
  timers_.emplace().Add(begin, kTick, kTick);
}

void Schedule::Close() {
  const std::lock_guard hold(lock_);
  is_stopping_ = true;
}

void Schedule::Stop() {
  Close();
  threads_.Wait();
  timers_.reset();
}

void Schedule::Add(const std::string& id, DWORD seconds) {
  const std::lock_guard hold(lock_);
  mails_.emplace(sys::Uptime() + seconds * 1000ull, id);
  if (seconds == 0) BeginDue();
}

std::optional<std::string> Schedule::TakeDue() {
  if (is_stopping_ || at_work_ >= most_at_work_ || mails_.empty() || mails_.begin()->first > sys::Uptime()) return {};
  ++at_work_;
  return std::move(mails_.extract(mails_.begin()).mapped());
}

// When the system gives no more threads, a mail is tried again at the next look at the clock.
void Schedule::BeginDue() {
  while (std::optional<std::string> id = TakeDue()) {
    if (threads_.Queue([this, id = *id] { Run(id); })) continue;
    --at_work_;
    mails_.emplace(0, std::move(*id));
    return;
  }
}

void Schedule::Run(std::string id) {
  for (std::optional<std::string> next = std::move(id); next;) {
    bool is_waiting = false;
    {
      const sys::LongWaitListener listener([&](bool waits) { NoteWait(waits, &is_waiting); });
      work_(*next);
    }
    const std::lock_guard hold(lock_);
    --at_work_;
    next = TakeDue();
  }
}

void Schedule::NoteWait(bool waits, bool* is_waiting) {
  const std::lock_guard hold(lock_);
  if (waits && waiting_ < most_waiting_) {
    *is_waiting = true;
    ++waiting_;
    --at_work_;
    BeginDue();
  } else if (!waits && std::exchange(*is_waiting, false)) {
    --waiting_;
    ++at_work_;
  }
}

}  // namespace smtp
