#include "platform/smtp/service/schedule.h"

#include "platform/system/long_wait.h"

namespace smtp {
namespace {

constexpr DWORD kTick = 1000;  // milliseconds between two looks at the clock

// Most answers come at once. Mail that waits for them would only pile up if more of it were begun than can go on.
constexpr DWORD kShortWait = 100;  // milliseconds
constexpr size_t kMostShortWaits = 32;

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
  timers_.emplace().Add(begin, kTick, kTick);
  begin();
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

bool Schedule::HasPlace() {
  if (is_stopping_ || at_work_ >= most_at_work_) return false;
  if (waits_.size() < kMostShortWaits || *std::prev(waits_.end(), kMostShortWaits) + kShortWait <= sys::Uptime()) {
    return true;
  }
  const auto go_on = [this] {
    const std::lock_guard hold(lock_);
    is_pausing_ = false;
    BeginDue();
  };
  if (!std::exchange(is_pausing_, true)) timers_->Add(go_on, kShortWait / 4, 0);
  return false;
}

std::optional<std::string> Schedule::TakeDue() {
  if (mails_.empty() || mails_.begin()->first > sys::Uptime() || !HasPlace()) return {};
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
    std::optional<Waits::iterator> wait;
    {
      const sys::LongWaitListener listener([&](bool waits) { NoteWait(waits, &wait); });
      work_(*next);
    }
    const std::lock_guard hold(lock_);
    --at_work_;
    next = TakeDue();
  }
}

void Schedule::NoteWait(bool waits, std::optional<Waits::iterator>* own) {
  const std::lock_guard hold(lock_);
  if (waits && waits_.size() < most_waiting_) {
    *own = waits_.insert(sys::Uptime());
    --at_work_;
    BeginDue();
  } else if (!waits && *own) {
    waits_.erase(**own);
    own->reset();
    ++at_work_;
  }
}

}  // namespace smtp
