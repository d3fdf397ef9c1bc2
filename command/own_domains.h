// The domains whose mail is delivered here: those in the table DOMAIN_LIST of config.mdb, also when it changes.
#pragma once

#include <string>
#include <string_view>

#include "mta/local_domains.h"
#include "platform/smtp/events.h"
#include "platform/system/threads.h"
#include "platform/text/date.h"

class OwnDomains {
 public:
  // Raises a _com_error when they cannot be read. A later failure is told, and the domains known so far stay.
  explicit OwnDomains(smtp::Journal journal);

  bool Has(std::string_view address) const;  // at once, from any thread

 private:
  void Read();
  void NoticeChange();

  const std::string file_;
  const smtp::Journal journal_;
  text::FileTime read_state_ = 0;  // the file's last change before it was read
  mutable std::mutex lock_;        // guards what follows
  LocalDomains domains_;
  sys::TimerQueue timers_;
};
