// The way to a directory, for any number of threads. It connects when it has to, and leaves a server alone for a while
// that has failed. What fails raises a _com_error.
#pragma once

#include <functional>
#include <mutex>

#include "outside/userlocator/ldap_pool.h"

namespace userlocator {

class LdapLink {
 public:
  using SettingsSource = std::function<LdapSettings()>;  // asked again after any failure

  // Without a source the link is closed.
  void Use(SettingsSource source);
  void Connect();
  Found Search(const Query& query);

  // Whether a search finds anything. A yes holds for a second.
  bool ShowsAny(const Query& query);

 private:
  using PoolPtr = std::shared_ptr<LdapPool>;

  PoolPtr Current();
  void End(const PoolPtr& pool);
  template <class Step>
  auto WithSession(Step step);

  std::mutex lock_;  // guards all below
  SettingsSource source_;
  PoolPtr current_;  // null before the first search and after a failure
};

}  // namespace userlocator
