// Room for the large mails that are being scanned; small ones always find some. Each takes memory by its size, and at
// the system's limit the whole process would end. And only a few are at work at a time, or they would keep all others
// from the processors. So one waits until others have left enough. Then the smallest comes in, or now and then who
// has waited longest: neither does a crowd of larger ones keep a mail waiting, nor do smaller ones shut it out.
//
// Who waits for the network is not at work, but keeps his memory, as long as nobody needs that.
#pragma once

#include <condition_variable>
#include <functional>
#include <list>
#include <mutex>
#include <optional>

#include "platform/system/long_wait.h"

class MailRoom {
 public:
  // While somebody waits for memory, `hurry` is called again and again, to have one go on that waits for the network.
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
    void Enter();

    MailRoom& room_;
    const ULONGLONG size_;  // 0 for a small one
    std::optional<sys::LongWaitListener> listener_;
  };

 private:
  static constexpr int kMostAtWork = 4;
  static constexpr int kTurnsForFirst = 4;  // of so many one is for who has waited longest
  using Waiting = std::list<ULONGLONG>;     // by their sizes

  void CountWork(int change);
  Waiting::const_iterator Next() const;  // under the lock, while somebody waits

  const ULONGLONG bytes_;
  const std::function<void()> hurry_;
  std::mutex lock_;  // guards what follows
  std::condition_variable changed_;
  ULONGLONG taken_ = 0;
  int at_work_ = 0;
  Waiting waiting_;      // the first has waited longest
  ULONGLONG turns_ = 0;  // how many have come in
};
