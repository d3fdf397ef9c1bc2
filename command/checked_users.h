// Whether a recipient is one of the users, as long as the recipient check is on. A change in config.mdb counts within a
// second.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string_view>

#include "command/config_follower.h"
#include "modules/recipcheck/known_users.h"

class CheckedUsers {
 public:
  // Raises a _com_error when the settings cannot be read. A later failure is told, and those known so far stay.
  explicit CheckedUsers(smtp::Journal journal);

  // Nothing while the check is off or has no answer. From any thread; a directory may take seconds.
  std::optional<bool> Has(std::string_view address) const;

 private:
  void Read(const com::Ptr<_Connection>& config);

  mutable std::mutex lock_;  // guards the users
  std::shared_ptr<const recipcheck::KnownUsers> users_;
  ConfigFollower follower_;
};
