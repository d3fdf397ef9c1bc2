#include "platform/smtp/service/paces.h"

#include <algorithm>

#include "platform/system/uptime.h"

namespace smtp {
namespace {

constexpr ULONGLONG kMinute = 60'000;  // milliseconds
constexpr ULONGLONG kShortestPause = 2'000, kLongestPause = 10 * kMinute;
constexpr ULONGLONG kShortestLoginPause = 2 * kMinute, kLongestLoginPause = 30 * kMinute;
constexpr size_t kMostInRow = 4;             // mails that are put off for their sender's sake
constexpr ULONGLONG kSlowest = kMinute;      // who sends less often needs no pace
constexpr ULONGLONG kMostSavedUp = 1'000;    // for a schedule that looks at the clock once a second
constexpr ULONGLONG kMemory = 15 * kMinute;  // of who sends no more

}  // namespace

bool Paces::MayBegin(const std::string& sender) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  if (all_.is_closed) return now >= all_.next;
  const auto known = paces_.find(sender);
  if (known == paces_.end()) return true;
  known->second.last_wish = now;
  return now >= known->second.next && (!known->second.is_closed || now >= all_.next);
}

void Paces::NoteBeginning(const std::string& sender) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  if (all_.is_closed) return NoteQuestion(&all_, now);
  const auto known = paces_.find(sender);
  if (known == paces_.end()) return;
  Pace& pace = known->second;
  if (pace.is_closed) return NoteQuestion(&pace, now), NoteQuestion(&all_, now);
  if (now > pace.next + kSlowest) pace.pause = pace.last_opening = 0;  // he had nothing to send
  pace.next = std::max(pace.next, now - std::min(now, kMostSavedUp)) + pace.pause;
}

// Who is locked out for wrong passwords may be so with his whole office.
void Paces::NoteQuestion(Door* door, ULONGLONG now) const {
  const ULONGLONG time = now - door->since;
  door->next = now + (refuses_login_ ? std::clamp(time, kShortestLoginPause, kLongestLoginPause)
                                     : std::clamp(time / 12, kShortestPause, kLongestPause));
}

std::optional<std::string> Paces::Refusal(const std::string& sender) {
  const std::lock_guard hold(lock_);
  if (all_.is_closed) return all_.reason;
  const auto known = paces_.find(sender);
  return known != paces_.end() && known->second.is_closed ? std::optional(known->second.reason) : std::nullopt;
}

void Paces::Close(const std::string& reason, bool refuses_login) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  if (!std::exchange(all_.is_closed, true)) all_.since = now;
  refuses_login_ = refuses_login;
  all_.reason = reason;
  if (!reason.empty()) NoteQuestion(&all_, now);
}

bool Paces::Open() {
  const std::lock_guard hold(lock_);
  refuses_login_ = false;
  if (!std::exchange(all_.is_closed, false)) return false;
  all_.next = sys::Uptime();
  return true;
}

// Who had to wait for long asks less often from the start when he is stopped again.
void Paces::NotePutOff(const std::string& sender, const std::string& mail, const std::string& reason) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  Pace& pace = PaceOf(sender, now);
  pace.reason = reason;
  if (pace.is_closed) return;
  pace.put_off.insert(mail);
  if (pace.put_off.size() <= kMostInRow) return;
  pace.put_off.clear();
  pace.is_closed = true;
  pace.last_stop = now;
  const ULONGLONG last_wait = std::max(pace.last_opening, pace.since) - pace.since;
  pace.since = now - (last_wait > kLongestPause ? last_wait / 2 : 0);
  all_.since = now;
  for (Door* const door : {&all_, static_cast<Door*>(&pace)}) NoteQuestion(door, now);
}

// What was there before the stop says nothing about the time after it.
bool Paces::NoteTaken(const std::string& sender, ULONGLONG beginning) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  Pace& pace = PaceOf(sender, now);
  pace.last_taken = now;
  pace.put_off.clear();
  ++pace.taken;
  const bool is_opening = pace.is_closed && beginning > pace.last_stop;
  if (is_opening) {
    EndStop(&pace, now);
  } else if (pace.batch > 0 && pace.taken % pace.batch == 0) {
    pace.pause = pace.pause * 3 / 4;  // a limit that doesn't show again was none
  }
  return is_opening;
}

// It is a limit where he was soon stopped again, twice in a row; else the server had a problem. When it takes his mail
// it may take that of others, too, so all who are stopped ask soon.
void Paces::EndStop(Pace* pace, ULONGLONG now) {
  const bool was_soon = pace->last_opening > 0 && pace->last_stop - pace->last_opening < now - pace->last_stop;
  pace->stops = was_soon ? pace->stops + 1 : 0;
  const bool is_limit = pace->last_opening > 0 && (pace->pause > 0 || pace->stops > 1);
  pace->pause = is_limit ? std::min((now - pace->last_opening) / pace->taken * 9 / 10, kSlowest) : 0;
  pace->is_closed = false;
  pace->last_opening = now;
  pace->batch = std::exchange(pace->taken, 0);
  for (auto& [name, each] : paces_) {
    if (each.is_closed) each.next = now;
  }
  pace->next = now + pace->pause;
  all_.since = all_.next = now;
}

bool Paces::MayRetry(size_t waiting) {
  const std::lock_guard hold(lock_);
  const ULONGLONG now = sys::Uptime();
  if (waiting > kMostInRow && !std::exchange(retries_.is_closed, true)) retries_.since = now;
  retries_.is_closed &= waiting > 0;
  if (!retries_.is_closed || now < retries_.next) return false;
  NoteQuestion(&retries_, now);
  return true;
}

void Paces::NoteRetried() {
  const std::lock_guard hold(lock_);
  retries_.since = retries_.next = sys::Uptime();
}

Paces::Pace& Paces::PaceOf(const std::string& sender, ULONGLONG now) {
  if (!paces_.contains(sender)) ForgetOld(now);
  Pace& pace = paces_[sender];
  if (pace.last_wish == 0) pace.last_wish = pace.next = now;
  return pace;
}

void Paces::ForgetOld(ULONGLONG now) {
  std::erase_if(paces_, [&](const auto& each) { return each.second.last_wish + kMemory <= now; });
}

bool Paces::HasStopped() {
  const std::lock_guard hold(lock_);
  ForgetOld(sys::Uptime());
  return std::ranges::any_of(paces_, [](const auto& each) { return each.second.is_closed; });
}

ULONGLONG Paces::LastTaken(const std::string& sender) {
  const std::lock_guard hold(lock_);
  const auto known = paces_.find(sender);
  return known == paces_.end() ? 0 : known->second.last_taken;
}

}  // namespace smtp
