#include "platform/smtp/service/paces.h"

#include <algorithm>

#include "platform/system/uptime.h"

namespace smtp {
namespace {

constexpr ULONGLONG kLongestLimit = 150'000;  // nobody counts longer how much he takes of us, as a rule
constexpr ULONGLONG kLongestPause = 10'000;
constexpr ULONGLONG kShortestPause = 5'000, kLongestPauseOfAll = 20'000;  // until one asks for all
constexpr ULONGLONG kMostSavedUp = 1'000;  // for a schedule that looks at the clock once a second
constexpr DWORD kMostInRow = 2;            // that are put off for their own sake

}  // namespace

bool Paces::MayBegin(const std::string& group) {
  const std::lock_guard hold(lock_);
  const auto known = paces_.find(group);
  return known == paces_.end() || sys::Uptime() >= known->second.next;
}

void Paces::NoteBeginning(const std::string& group) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  const auto known = paces_.find(group);
  if (known == paces_.end()) return;
  Pace& pace = known->second;
  if (pace.is_stopped) pace.pause = std::clamp((now - pace.last_stop) / 12, kShortestPause, kLongestPauseOfAll);
  pace.next = pace.pause + (pace.is_stopped ? now : std::max(pace.next, now - std::min(now, kMostSavedUp)));
}

// What was there before the stop says nothing about the time after it. A limit that doesn't show again was none.
void Paces::NoteTaken(const std::string& group, ULONGLONG beginning) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  if (!paces_.contains(group)) {
    std::erase_if(paces_, [&](const auto& each) {
      return now - std::max(each.second.last_stop, each.second.last_taken) >= kLongestLimit;
    });
  }
  Pace& pace = paces_[group];
  pace.last_taken = now;
  pace.put_off = 0;
  ++pace.taken;
  if (pace.is_stopped && beginning > pace.last_stop) {
    const ULONGLONG time = now - pace.last_opening;
    const bool is_limit = pace.last_opening > 0 && time < kLongestLimit && pace.taken > 1;
    pace.is_stopped = false;
    pace.pause = is_limit ? std::min(time / pace.taken * 9 / 10, kLongestPause) : 0;
    pace.next = now + pace.pause;
    pace.last_opening = now;
    pace.batch = std::exchange(pace.taken, 0);
  } else if (pace.batch > 0 && pace.taken % pace.batch == 0) {
    pace.pause = pace.pause * 3 / 4;
  }
}

void Paces::NotePutOff(const std::string& group, bool is_first_try, bool is_for_recipient) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  Pace& pace = paces_[group];
  const auto is_recent = [&](ULONGLONG time) { return time > 0 && now - time < kLongestLimit; };
  if (pace.is_stopped || (is_for_recipient && !is_recent(pace.last_taken))) return;
  if (!is_recent(pace.last_stop) && (!is_first_try || ++pace.put_off <= kMostInRow)) return;
  pace.is_stopped = true;
  pace.last_stop = now;
  pace.pause = kShortestPause;
  pace.next = now + kShortestPause;
}

}  // namespace smtp
