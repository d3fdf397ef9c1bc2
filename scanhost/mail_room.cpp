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

MailRoom::Place::Place(MailRoom* room, ULONGLONG size) : room_(*room), size_(size > (1 << 20) ? size : 0) {
  if (size_ == 0) return;
  Enter();
  listener_.emplace([this](bool waits) { room_.CountWork(waits ? -1 : 1); });
}

void MailRoom::Place::Enter() {
  std::optional<sys::LongWait> wait;  // which tells another process, and so begins and ends without the lock
  std::unique_lock hold(room_.lock_);
  const auto has_memory = [&] { return room_.taken_ == 0 || room_.taken_ + size_ <= room_.bytes_; };
  const auto has_room = [&] { return room_.at_work_ < kMostAtWork && has_memory(); };
  if (room_.arrived_ != room_.admitted_ || !has_room()) {
    hold.unlock();
    wait.emplace();
    hold.lock();
  }
  // Only who is sure to come in has a number, for the others wait for him.
  const ULONGLONG number = room_.arrived_++;
  while (!room_.changed_.wait_for(hold, kTimeForAnswers, [&] { return number == room_.admitted_ && has_room(); })) {
    if (number == room_.admitted_ && !has_memory()) room_.hurry_();
  }
  ++room_.admitted_;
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
