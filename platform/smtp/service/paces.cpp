#include "platform/smtp/service/paces.h"

#include <algorithm>

#include "platform/system/uptime.h"

namespace smtp {
namespace {

constexpr DWORD kMostInRow = 4;               // that are put off for their own sake
constexpr ULONGLONG kLongestLimit = 150'000;  // nobody counts longer how much he takes of us, as a rule
constexpr ULONGLONG kLongestPause = 10'000;
constexpr ULONGLONG kMostSavedUp = 1'000;  // for a schedule that looks at the clock once a second
constexpr ULONGLONG kShortestPauseToAsk = 5'000, kLongestPauseToAsk = 20'000;
constexpr ULONGLONG kLongestSilence = 15 * 60'000;  // of who is stopped and still has mail

}  // namespace

bool Paces::MayBegin(const std::string& sender) {
  const std::lock_guard hold(lock_);
  const auto known = paces_.find(sender);
  if (known == paces_.end()) return true;
  const Pace& pace = known->second;
  return sys::Uptime() >= (pace.is_stopped ? std::max(pace.next, next_ask_) : pace.next);
}

void Paces::NoteBeginning(const std::string& sender) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  const auto known = paces_.find(sender);
  if (known == paces_.end()) return;
  Pace& pace = known->second;
  if (pace.is_stopped) {
    next_ask_ = now + kShortestPauseToAsk;
    pace.next = now + std::clamp((now - pace.last_stop) / 12, kShortestPauseToAsk, kLongestPauseToAsk);
  } else {
    pace.next = std::max(pace.next, now - std::min(now, kMostSavedUp)) + pace.pause;
  }
}

ULONGLONG Paces::LastTaken(const std::string& sender) {
  const std::lock_guard hold(lock_);
  const auto known = paces_.find(sender);
  return known == paces_.end() ? 0 : known->second.last_taken;
}

bool Paces::HasStopped() {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  return std::ranges::any_of(paces_, [&](const auto& each) {
    return each.second.is_stopped && now < std::max(each.second.next, each.second.last_stop) + kLongestSilence;
  });
}

void Paces::Open(Pace* pace, ULONGLONG now) {
  const ULONGLONG time = now - pace->last_opening;
  const bool is_limit = pace->last_opening > 0 && time < kLongestLimit && pace->taken > 1;
  pace->is_stopped = false;
  pace->pause = is_limit ? std::min(time / pace->taken * 9 / 10, kLongestPause) : 0;
  pace->next = now;
  pace->last_opening = now;
  pace->batch = std::exchange(pace->taken, 0);
}

// What was there before the stop says nothing about the time after it. A limit that doesn't show again was none.
void Paces::NoteTaken(const std::string& sender, ULONGLONG beginning) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  if (!paces_.contains(sender)) {
    std::erase_if(paces_, [&](const auto& each) {
      return !each.second.is_stopped && each.second.last_taken + kLongestLimit <= now;
    });
  }
  Pace& pace = paces_[sender];
  pace.last_taken = now;
  pace.put_off = 0;
  ++pace.taken;
  if (pace.is_stopped && beginning > pace.last_stop) {
    for (auto& [name, each] : paces_) {
      if (each.is_stopped) Open(&each, now);
    }
  } else if (pace.batch > 0 && pace.taken % pace.batch == 0) {
    pace.pause = pace.pause * 3 / 4;
  }
}

void Paces::NotePutOff(const std::string& sender) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  Pace& pace = paces_[sender];
  if (pace.is_stopped || ++pace.put_off <= kMostInRow) return;
  pace.is_stopped = true;
  pace.last_stop = now;
  next_ask_ = std::max(next_ask_, now + kShortestPauseToAsk);
}

}  // namespace smtp
