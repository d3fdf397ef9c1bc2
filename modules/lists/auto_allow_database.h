// autoallow.mdb, with the outside addresses that local users have written to. Others write to the file too. When one of
// them holds it for long, one statement waits in vain; those behind it fail at once until the file is free again.
#pragma once

#include "modules/lists/address_list.h"

namespace lists {

class AutoAllowDatabase {
 public:
  explicit AutoAllowDatabase(const framework::CModuleLogger& logger) : database_(logger, ado::NewConnection()) {}

  // Raises a COM error when the file is missing or damaged, and the log tells which. All else then fails. A file
  // that is locked is opened later.
  void Open();
  bool is_usable() const { return is_open() || locked_at_; }

  // A failure of these is an HResultException. Nobody is never found.
  bool Has(const text::Address& address);
  bool HasAnyOf(Addresses addresses, const char16_t* line);  // which shows the statement in the log

  // Lends the connection to a writer, whose failures pass.
  void Change(const std::function<void(const com::Ptr<_Connection>&)>& write);

 private:
  bool is_open() const { return database_.GetConnection()->IsOpen(); }
  template <class Body>
  auto Use(Body body);
  void SetPatience(bool is_patient);

  const framework::OrvelQlDbConfig database_;
  std::optional<DWORD> locked_at_;  // the tick count at which it could not be opened for that reason
  std::optional<bool> is_patient_;  // nothing until it is open
};

}  // namespace lists
