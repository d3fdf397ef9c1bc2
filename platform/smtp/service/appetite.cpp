#include "platform/smtp/service/appetite.h"

#include <algorithm>
#include <utility>

namespace smtp {
namespace {

constexpr ULONGLONG kShortestLimit = 3'000;   // of so many mails in so much time
constexpr ULONGLONG kLongestLimit = 150'000;  // nobody counts longer how much he takes of us, as a rule
constexpr ULONGLONG kLongestPause = 10'000;
constexpr ULONGLONG kTimeToNextPlace = 4'000;  // where it has objected to more lately
constexpr ULONGLONG kTimeToNextCut = 60'000;
constexpr DWORD kMostInRow = 2;  // that it has put off for their own sake, as far as it has had none too many lately

}  // namespace

// Who is closed for a while again, after about as many mails, takes so many in so much time. Spread out, they let
// others in between. The first time it may have been away, unless it has said otherwise.
void Appetite::NoteDecision(ULONGLONG now, bool has_named_limit) {
  if (const ULONGLONG wait = TimeClosed(now); is_closed()) {
    const auto [fewer, more] = std::minmax(decisions_, batch_);
    const bool is_repeated = fewer > 1 && (pause_ > 0 || 2 * fewer > more);
    const bool is_limit = (is_repeated || (has_named_limit && decisions_ > 1)) && wait < kLongestLimit;
    if (wait >= kShortestLimit) pause_ = is_limit ? std::min((pause_ + wait / decisions_) * 9 / 10, kLongestPause) : 0;
    places_ = 1;
    batch_ = std::exchange(decisions_, 0);
    next_cut_ = now + kTimeToNextCut;
    closed_since_.reset();
  }
  ++decisions_;
  put_off_ = 0;
  full_until_ = now + kLongestLimit;
}

bool Appetite::NotePutOff(ULONGLONG now, bool has_enough, DWORD others) {
  if (is_closed()) return true;
  if (++put_off_ <= kMostInRow && !has_enough && now >= wary_until_) return false;
  wary_until_ = now + kLongestLimit;
  next_place_ = now + kTimeToNextPlace;
  places_ = std::min(places_, others);
  if (places_ > 0) return true;
  // Some hang up now and then, and take the next one.
  has_enough&& put_off_ == 1 && decisions_ > 0 ? void(places_ = 1) : Close(now);
  return true;
}

void Appetite::Close(ULONGLONG now) {
  if (!is_closed()) closed_since_ = now;
}

void Appetite::Look(ULONGLONG now) {
  if (is_closed()) return;
  if (now >= next_cut_) {
    pause_ /= 2;
    next_cut_ = now + kTimeToNextCut;
  }
  if (now < next_place_) return;
  const bool is_wary = now < wary_until_;
  places_ = std::min(is_wary ? places_ + 1 : 2 * places_, most_places_);
  next_place_ = is_wary ? now + kTimeToNextPlace : now;
}

}  // namespace smtp
