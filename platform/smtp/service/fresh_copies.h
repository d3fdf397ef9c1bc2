// The second copies of mail that was just accepted. They stand one behind the other in one of two files, which take
// turns, so one flush is enough for all mails of a moment, while their own files in the queue's folder have time. What
// the disk has lost of those, because the power failed or it was taken away, the next start writes again.
//
//   smtp::FreshCopies copies(folder, journal);
//   if (!copies.Keep(id, path)) Flush(path);  // the sender may be told
//   if (copies.Forget(id)) ...                // it may leave the queue
//
// While much mail comes, mailboxes are not flushed for each one: the copies stay until one flush of the whole disk has
// covered all mails of the last second. If the disk loses what was not flushed, those come again; after a kill they
// don't.
//
//   dev_t disk = copies.CoverMailboxes(id);  // before they get the mail
#pragma once

#include <sys/types.h>

#include <array>
#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>

#include "platform/smtp/events.h"
#include "platform/system/threads.h"
#include "platform/system/work_group.h"

namespace smtp {

class FreshCopies {
 public:
  // Of the mails in the queue's folder. Restores those that were lost; a std::runtime_error tells that it cannot.
  FreshCopies(const std::string& queue_folder, Journal journal, ULONGLONG largest_file = 32 * 1024 * 1024);
  ~FreshCopies();  // the mails have their own files on the disk, and no copies any more

  // Of the mail's first file, which has to be complete. False when it has to be flushed itself: it is large, there is
  // no room for its copy now, or that cannot be flushed.
  bool Keep(const std::string& id, const std::string& file);
  // Whether its copy stays until a flush has covered all that was done with the mail's files before the call.
  bool Has(const std::string& id);
  // False when covered mailboxes may never have the mail on the disk: it has to stay and to be delivered again.
  bool Forget(const std::string& id);

  // The disk on which the mail's mailboxes need no flush of their own, or 0. Then Forget or FlushMailboxes has to
  // follow.
  dev_t CoverMailboxes(const std::string& id);
  // For a mail that stays in the queue for others. False as above.
  bool FlushMailboxes(const std::string& id);

 private:
  class Shelf;
  struct Copy {
    Shelf* shelf;
    size_t slot;
    bool is_delivered = false;  // but not flushed
  };

  std::optional<Copy> Put(const std::string& id, std::string_view mail);
  void Mark(const std::string& id, DWORD state);
  bool FlushDisk();
  void FlushDepartures();
  void DeliverAgain();
  void Clear(Shelf* shelf);
  void TellOfFailure() const;

  const std::string queue_folder_;
  const Journal journal_;
  const ULONGLONG largest_file_;
  const DWORD mount_;  // of the disk; 0: unknown
  dev_t disk_ = 0;     // that is flushed as a whole; 0: none
  std::mutex lock_;    // guards all below, and the shelves
  // One is filled while the mails of the other get the time to leave the queue.
  std::array<std::unique_ptr<Shelf>, 2> shelves_;
  std::map<std::string, Copy> copies_;  // of the mails that need their copies
  std::set<std::string> covered_;       // mails that are being delivered without a flush
  size_t deliveries_ = 0;               // that have begun since the last flush of the disk was due
  // Milliseconds that the last flush of the disk has taken, with all that others have written. It has to be cheaper
  // than those of the mailboxes.
  std::atomic<ULONGLONG> disk_flush_ = 80;
  std::atomic<bool> has_new_marks_ = false;
  sys::WorkGroup clearing_;
  sys::TimerQueue timers_;
};

}  // namespace smtp
