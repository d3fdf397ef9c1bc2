// The addresses of the mailing lists, as config.mdb has them, also when they change. Nobody has a mailbox there.
#pragma once

#include <mutex>
#include <set>
#include <string_view>

#include "command/config_follower.h"
#include "platform/text/address.h"

class ListAddresses {
 public:
  // Raises a _com_error when they cannot be read. A later failure is told, and the lists known so far stay.
  explicit ListAddresses(smtp::Journal journal);

  bool Has(std::string_view address);  // from any thread

 private:
  bool Knows(const text::Address& address) const;
  void Read(const com::Ptr<_Connection>& config);

  mutable std::mutex lock_;  // guards the addresses
  std::set<text::Address> addresses_;
  ConfigFollower follower_;
};
