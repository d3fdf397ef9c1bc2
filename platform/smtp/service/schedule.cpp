#include "platform/smtp/service/schedule.h"

#include "platform/com/error.h"
#include "platform/system/limits.h"
#include "platform/system/long_wait.h"
#include "platform/system/uptime.h"

namespace smtp {
namespace {

constexpr DWORD kTick = 1000;  // milliseconds between two looks at the clock

// Most answers come at once. Mail that waits for them would only pile up if more of it were begun than can go on.
constexpr DWORD kShortWait = 100;  // milliseconds
constexpr size_t kMostShortWaits = 32;

constexpr ULONGLONG kLongestLine = 60 * 60 * 1000;  // milliseconds in which nothing is heard

}  // namespace

DWORD Schedule::MostWaiting() {
  constexpr ULONGLONG kMost = 400;
  constexpr ULONGLONG kThreadsOfEach = 8;  // the scan host has one for each, too, and others need some
  return DWORD(std::min({kMost, sys::MostFiles() / kFilesOfMail, sys::MostThreads() / kThreadsOfEach}));
}

void Schedule::Start(DWORD most_at_work, DWORD most_waiting, std::optional<std::chrono::milliseconds> long_work,
                     Paces* paces) {
  const auto begin = [this] {
    const std::lock_guard hold(lock_);
    BeginDue();
  };
  {
    const std::lock_guard hold(lock_);
    most_at_work_ = most_at_work;
    most_waiting_ = most_waiting;
    long_work_time_ = long_work;
    paces_ = paces;
  }
  timers_.emplace().Add(begin, kTick, kTick);
  begin();
}

void Schedule::Limit(DWORD most_at_work) {
  const std::lock_guard hold(lock_);
  most_at_work_ = most_at_work;
  BeginDue();
}

size_t Schedule::waiting() {
  const std::lock_guard hold(lock_);
  return due_.size() + later_.size();
}

size_t Schedule::put_off() {
  const std::lock_guard hold(lock_);
  return later_.size();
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

void Schedule::Add(const Claim& claim, Work work, DWORD seconds) {
  const std::lock_guard hold(lock_);
  const Job job = {claim, std::move(work), sys::Uptime() + seconds * 1000ull};
  if (seconds > 0) return void(later_.emplace(job.due, job));
  due_.Add(claim, job);
  if (HasPlaceFor(job)) BeginDue();  // else there is nothing new to begin with
}

void Schedule::TryEarlier(size_t most) {
  const std::lock_guard hold(lock_);
  for (; most > 0 && !later_.empty(); --most) LineUpNext();
  BeginDue();
}

bool Schedule::IsPausing() {
  if (waits_.size() < kMostShortWaits) return false;
  if (*std::prev(waits_.end(), kMostShortWaits) + kShortWait <= sys::Uptime()) return false;
  const auto go_on = [this] {
    const std::lock_guard hold(lock_);
    is_pausing_ = false;
    BeginDue();
  };
  if (!std::exchange(is_pausing_, true)) timers_->Add(go_on, kShortWait / 4, 0);
  return true;
}

// When there is no memory for that, the job stays where it was.
void Schedule::LineUpNext() {
  const auto next = later_.begin();
  due_.Add(next->second.claim, next->second);
  later_.erase(next);
}

// How long another server takes is up to whoever sends: a name can hold it up, or a mail that it scans for a minute. So
// newcomers never have all places, and whoever has lately kept it busy only half of them. What own users send takes
// none of theirs: a thousand mails would keep everybody else out.
bool Schedule::HasPlaceFor(const Job& job) {
  if (!long_work_time_) return true;
  const auto& [party, standing, own_sender] = job.claim;
  if (paces_ && !paces_->MayBegin(own_sender))
    return sys::Uptime() >= job.due + kLongestLine && paces_->Refusal(own_sender);
  if (standing == Standing::kOwn) return true;
  if (long_work_.Of(party) > 0) return guests_ < (most_at_work_ + 1) / 2;
  return short_work_.Of(party) > 0 || newcomers_ < most_at_work_ - most_at_work_ / 4;
}

std::optional<Schedule::Job> Schedule::TakeNext() {
  while (!later_.empty() && later_.begin()->first <= sys::Uptime()) LineUpNext();
  if (is_stopping_) return {};
  if (next_) return std::exchange(next_, {});
  if (due_.size() == 0 || at_work_ >= most_at_work_ || IsPausing()) return {};
  std::optional<Job> job = due_.TakeNext([&](const Job& next) { return HasPlaceFor(next); });
  if (!job) return {};
  ++at_work_;
  job->may_begin = !paces_ || paces_->MayBegin(job->claim.own_sender);
  if (paces_ && job->may_begin) paces_->NoteBeginning(job->claim.own_sender);
  guests_ += job->claim.standing != Standing::kOwn;
  job->is_newcomers = job->claim.standing != Standing::kOwn && short_work_.Of(job->claim.party) <= 0;
  newcomers_ += job->is_newcomers;
  com::Guard([&] { return long_work_.Add(job->claim.party, 1), S_OK; });  // else it goes uncounted
  return job;
}

// When the system gives no more threads or memory, the next try is at the next look at the clock.
void Schedule::BeginDue() {
  com::Guard([&] {
    while ((next_ = TakeNext())) {
      if (!threads_.Queue([this, job = *next_]() mutable { Run(std::move(job)); })) break;
      next_.reset();
    }
    return S_OK;
  });
}

void Schedule::Run(Job job) {
  for (std::optional<Job> next = std::move(job); next;) {
    std::optional<Waits::iterator> wait;
    const auto start = std::chrono::steady_clock::now();
    bool was_wanted = false;
    {
      const sys::LongWaitListener listener([&](bool waits) { NoteWait(waits, &wait); });
      was_wanted = std::exchange(next->work, nullptr)(next->may_begin);
    }
    const bool is_long = long_work_time_ && std::chrono::steady_clock::now() - start >= *long_work_time_;
    com::Guard([&] {
      if (!is_long) long_work_.Add(next->claim.party, -1), short_work_.Add(next->claim.party, was_wanted);
      return S_OK;
    });
    const std::lock_guard hold(lock_);
    --at_work_;
    guests_ -= next->claim.standing != Standing::kOwn;
    newcomers_ -= next->is_newcomers;
    next.reset();
    com::Guard([&] { return next = TakeNext(), S_OK; });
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
