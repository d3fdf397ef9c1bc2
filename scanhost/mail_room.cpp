/*
 * Lets large mails in by turns. A Place lines up with its size, sleeps until a slot and memory are
 * free and Next() picks it, then books its share, which its destructor gives back. Each change of
 * the shared counts is made under the lock and wakes all who wait, since each must judge anew
 * whether its turn has come.
 */
#include "scanhost/mail_room.h"

#include "mta/mta.h"
#include "platform/system/limits.h"

namespace {

constexpr std::chrono::milliseconds kTimeForAnswers{200};  // most name servers need less

}  // namespace

MailRoom& MailRoom::OfProcess() {
  static MailRoom room(sys::MostMemory() / memory_for_byte, MTA_INTERFACE::MTA_MakeRoom);
  return room;
}

void MailRoom::CountWork(int change) {
  const std::lock_guard hold(lock_);
  at_work_ += change;
  changed_.notify_all();
}

MailRoom::Waiting::const_iterator MailRoom::Next() const {
  // Turns 0, 4, 8 and so on go to the front of the list; of equal sizes the one that came first is
  // taken.
  return turns_ % kTurnsForFirst == 0 ? waiting_.begin() : std::ranges::min_element(waiting_);
}

MailRoom::Place::Place(MailRoom* room, ULONGLONG size) : room_(*room), size_(size > (1 << 20) ? size : 0) {
  if (size_ == 0) return;
  Enter();
  // Made only after Enter(), whose own wait would otherwise lower at_work_ for a mail not yet
  // counted there.
  listener_.emplace([this](bool waits) { room_.CountWork(waits ? -1 : 1); });
}

void MailRoom::Place::Enter() {
  std::optional<sys::LongWait> wait;  // which tells another process, and so begins and ends without the lock
  std::unique_lock hold(room_.lock_);
  const auto has_memory = [&] { return room_.taken_ == 0 || room_.taken_ + size_ <= room_.bytes_; };
  const auto has_room = [&] { return room_.at_work_ < kMostAtWork && has_memory(); };
  if (!room_.waiting_.empty() || !has_room()) {
    hold.unlock();
    wait.emplace();
    hold.lock();
  }
  // Only who is sure to come in stands here, for the others wait for him.
  const auto own = room_.waiting_.insert(room_.waiting_.end(), size_);
  while (!room_.changed_.wait_for(hold, kTimeForAnswers, [&] { return has_room() && room_.Next() == own; })) {
    if (!has_memory() && room_.Next() == own) room_.hurry_();
  }
  room_.waiting_.erase(own);
  ++room_.turns_;
  ++room_.at_work_;
  room_.taken_ += size_;
  room_.changed_.notify_all();
}

MailRoom::Place::~Place() {
  if (size_ == 0) return;
  const std::lock_guard hold(room_.lock_);
  --room_.at_work_;
  room_.taken_ -= size_;
  room_.changed_.notify_all();
}
