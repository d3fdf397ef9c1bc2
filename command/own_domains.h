// The domains whose mail is delivered here: those in the table DOMAIN_LIST of config.mdb, also when it changes.
#pragma once

#include <mutex>
#include <string_view>

#include "command/config_follower.h"
#include "mta/local_domains.h"

class OwnDomains {
 public:
  // Raises a _com_error when they cannot be read. A later failure is told, and the domains known so far stay.
  explicit OwnDomains(smtp::Journal journal);

  bool Has(std::string_view address) const;  // at once, from any thread

 private:
  void Read(const com::Ptr<_Connection>& config);

  mutable std::mutex lock_;  // guards the domains
  LocalDomains domains_;
  ConfigFollower follower_;
};
