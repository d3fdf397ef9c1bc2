#include "scanhost/mail_room.h"

#include "platform/system/limits.h"
#include "platform/system/long_wait.h"

MailRoom& MailRoom::OfProcess() {
  constexpr ULONGLONG kMemoryOfByte = 16;  // the worst mails take five times their size, and others need memory, too
  static MailRoom room(sys::MostMemory() / kMemoryOfByte);
  return room;
}

MailRoom::Place::Place(MailRoom* room, ULONGLONG size) : room_(*room), size_(size > (1 << 20) ? size : 0) {
  if (size_ == 0) return;
  std::unique_lock hold(room_.lock_);
  const ULONGLONG number = room_.arrived_++;
  const auto is_next = [&] {
    return number == room_.admitted_ && (room_.taken_ == 0 || room_.taken_ + size_ <= room_.bytes_);
  };
  if (!is_next()) {
    hold.unlock();
    const sys::LongWait wait;
    hold.lock();
    room_.changed_.wait(hold, is_next);
  }
  ++room_.admitted_;
  room_.taken_ += size_;
  room_.changed_.notify_all();
}

MailRoom::Place::~Place() {
  if (size_ == 0) return;
  const std::lock_guard hold(room_.lock_);
  room_.taken_ -= size_;
  room_.changed_.notify_all();
}
