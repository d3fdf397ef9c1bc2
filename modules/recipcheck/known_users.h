// The users as the recipient check knows them, also for those who ask beside it: the own list, or the directory that
// the settings name. Any thread may ask.
#pragma once

#include <optional>

#include "outside/userlocator/userlocator.h"
#include "platform/ado/ado.h"
#include "platform/text/address.h"

namespace recipcheck {

class KnownUsers {
 public:
  // Connects to nobody. What cannot be read from the settings is a _com_error.
  explicit KnownUsers(const com::Ptr<_Connection>& config);

  const com::Ptr<IUserLookups>& lookups() const { return users_; }  // none where these could not be opened
  const std::u16string& failure() const { return failure_; }        // and why
  bool is_check_on() const { return is_check_on_; }                 // and turns away mail for all others
  // Nothing when the list or the directory has no answer; `failure` then gets the reason. A directory may take seconds.
  std::optional<bool> Has(const text::Address& address, std::u16string* failure = nullptr) const;

 private:
  const bool is_check_on_;
  com::Ptr<IUserLookups> users_;
  std::u16string failure_;
};

}  // namespace recipcheck
