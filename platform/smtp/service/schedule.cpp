#include "platform/smtp/service/schedule.h"

#include "platform/system/long_wait.h"

namespace smtp {
namespace {

constexpr DWORD kTick = 1000;  // milliseconds between two looks at the clock
constexpr DWORD kPauseBetweenTries = 10'000;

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

void Schedule::Add(QueuedMail mail, DWORD seconds) {
  const std::lock_guard hold(lock_);
  mail.since = sys::Uptime();
  later_.emplace(mail.since + seconds * 1000ull, std::move(mail));
  if (seconds == 0) BeginDue();
}

void Schedule::TryNext() {
  const std::lock_guard hold(lock_);
  if (!later_.empty()) LineUpNext();
  BeginDue();
}

void Schedule::TryAll() {
  const std::lock_guard hold(lock_);
  if (later_.empty() || sys::Uptime() < next_try_of_all_) return;
  next_try_of_all_ = sys::Uptime() + kPauseBetweenTries;
  while (!later_.empty()) LineUpNext();
  BeginDue();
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

void Schedule::LineUpNext() {
  due_.Add(std::move(later_.extract(later_.begin()).mapped()));
}

std::optional<QueuedMail> Schedule::TakeNext() {
  while (!later_.empty() && later_.begin()->first <= sys::Uptime()) LineUpNext();
  if (due_.empty() || !HasPlace()) return {};
  ++at_work_;
  return due_.TakeNext();
}

// When the system gives no more threads, a mail is tried again at the next look at the clock.
void Schedule::BeginDue() {
  while (std::optional<QueuedMail> mail = TakeNext()) {
    if (threads_.Queue([this, mail = *mail] { Run(mail); })) continue;
    --at_work_;
    later_.emplace(0, std::move(*mail));
    return;
  }
}

void Schedule::Run(QueuedMail mail) {
  for (std::optional<QueuedMail> next = std::move(mail); next;) {
    std::optional<Waits::iterator> wait;
    {
      const sys::LongWaitListener listener([&](bool waits) { NoteWait(waits, &wait); });
      work_(*next);
    }
    const std::lock_guard hold(lock_);
    --at_work_;
    next = TakeNext();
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
