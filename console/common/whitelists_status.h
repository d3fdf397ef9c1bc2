// Which whitelists are switched on. New senders needs one: without any, every sender would count as new.
#pragma once

#include "platform/ado/ado.h"

namespace console {

class CWhitelistsStatusChecker {
 public:
  struct Switches {
    bool AnyWhitelist() const { return addresses || learnt || body_keywords || subject_keywords || ip_addresses; }

    bool addresses = false, learnt = false, body_keywords = false, subject_keywords = false, ip_addresses = false;
    bool new_senders = false;
  };

  CWhitelistsStatusChecker();
  ~CWhitelistsStatusChecker();

  void Refresh(const com::Ptr<_Connection>& connection);  // a switch that cannot be read stays as it was
  const Switches& switches() const { return switches_; }

  // Refreshes. If the last whitelist has gone off since the time before, new senders is switched off too, and the
  // person is told.
  void FollowChange();

 private:
  Switches switches_;
};

}  // namespace console
