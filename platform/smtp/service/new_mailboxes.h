// Which mailboxes strangers' mail may make. Where nobody says who exists, anybody can write to any number of names, and
// a disk has only so many files.
#pragma once

#include <atomic>
#include <string>

#include "platform/smtp/events.h"
#include "platform/smtp/service/counts.h"

namespace smtp {

class NewMailboxes {
 public:
  explicit NewMailboxes(Journal journal) : journal_(std::move(journal)) {}

  // Whether the address has a mailbox, or is one of the hundred that may get one today. Otherwise the journal and the
  // console (platform/smtp/mailbox.h) tell the administrator what to do.
  bool MayHave(const std::string& address);

 private:
  const Journal journal_;
  Counts new_ones_{24 * 60 * 60 * 1000};
  std::atomic<ULONGLONG> next_telling_ = 0;
};

}  // namespace smtp
