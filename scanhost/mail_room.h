// Room in memory for the mails that are being scanned, by their size. At the system's limit the whole process would
// end, so a large one waits until those before it have left enough. Small ones always find room. Those before it may
// wait for the network themselves, as long as nobody needs their room.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>

#include "platform/text/types.h"

class MailRoom {
 public:
  // While somebody waits, `hurry` is called again and again, to have one go on that waits for the network.
  MailRoom(ULONGLONG bytes, std::function<void()> hurry) : bytes_(bytes), hurry_(std::move(hurry)) {}
  // One byte of mail for so many of the memory: the worst mails take five times their size, and others need some, too.
  static inline ULONGLONG memory_for_byte = 16;
  static MailRoom& OfProcess();

  // A mail's, from its making, which may wait, to its end.
  class Place {
   public:
    Place(MailRoom* room, ULONGLONG size);
    ~Place();
    Place(const Place&) = delete;
    Place& operator=(const Place&) = delete;

   private:
    MailRoom& room_;
    const ULONGLONG size_;  // 0 for a small one
  };

 private:
  const ULONGLONG bytes_;
  const std::function<void()> hurry_;
  std::mutex lock_;  // guards what follows
  std::condition_variable changed_;
  ULONGLONG taken_ = 0;
  ULONGLONG arrived_ = 0, admitted_ = 0;  // how many: the next is who came first
};
