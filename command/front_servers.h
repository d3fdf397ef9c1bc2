// The servers in front of this one, as config.mdb has them, also when they change. They hand on what others have sent.
#pragma once

#include <mutex>
#include <string_view>

#include "command/config_follower.h"
#include "common/ipaddress/ip_list.h"

class FrontServers {
 public:
  // Raises a _com_error when they cannot be read. A later failure is told, and those known so far stay.
  explicit FrontServers(smtp::Journal journal);

  bool Has(std::string_view address) const;  // an IP address; at once, from any thread

 private:
  void Read(const com::Ptr<_Connection>& config);

  mutable std::mutex lock_;  // guards the servers
  IPList servers_;
  ConfigFollower follower_;
};
