// Whether a recipient is one of the users, as long as the recipient check is on. A change of the settings counts within
// a second.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "command/config_follower.h"
#include "modules/recipcheck/known_users.h"
#include "platform/system/threads.h"

class CheckedUsers {
 public:
  // Raises a _com_error when the settings cannot be read. A later failure is told, and those known so far stay.
  explicit CheckedUsers(smtp::Journal journal);
  ~CheckedUsers() { CountRefused(); }

  // Nothing while the check is off or has no answer; the journal tells why. From any thread; a directory may take
  // seconds. Whoever is not is refused, and counts in the reports.
  std::optional<bool> Has(std::string_view address);

 private:
  void Read(const com::Ptr<_Connection>& config);
  void Tell(const std::u16string& failure);
  void CountRefused();

  const smtp::Journal journal_;
  std::mutex lock_;  // guards the next three
  std::shared_ptr<const recipcheck::KnownUsers> users_;
  std::u16string told_failure_;  // with the uptime after which it is told again
  ULONGLONG next_telling_ = 0;
  std::atomic<DWORD> refused_ = 0;  // and not counted yet
  ConfigFollower follower_;
  sys::TimerQueue timers_;
};
