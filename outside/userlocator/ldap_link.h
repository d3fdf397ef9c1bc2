// The way to a directory, for any number of threads. A few ask it at the same time, each over a connection of its own,
// and the others in the order in which they came. The link connects when it has to, and leaves a server alone for a
// while that has failed. What fails raises a _com_error.
#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <optional>

#include "outside/userlocator/ldap_session.h"

namespace userlocator {

class LdapLink {
 public:
  using SettingsSource = std::function<LdapSettings()>;  // asked when the connections begin anew

  // Ends the connections. Without a source the link is closed.
  void Use(SettingsSource source);
  void Connect();
  Found Search(const Query& query);

  // Whether a search finds anything. A yes holds for a second, while the connections last.
  bool ShowsAny(const Query& query);

 private:
  // The connections with the same settings. Any failure ends them all, so that the settings are read anew.
  struct Connections {
    struct Idle {
      std::unique_ptr<LdapSession> session;
      DWORD since;  // a tick count, as the next one
    };
    const LdapSettings settings;
    std::vector<Idle> idle = {};
    std::optional<DWORD> shown_at = {};
  };
  using ConnectionsPtr = std::shared_ptr<Connections>;
  class Place;

  ConnectionsPtr Current();
  void End(const ConnectionsPtr& connections);
  std::unique_ptr<LdapSession> TakeIdle(Connections* connections);
  void Keep(Connections* connections, std::unique_ptr<LdapSession> session);
  template <class Step>
  auto WithSession(Step step);

  std::mutex lock_;  // guards all below, and the connections
  SettingsSource source_;
  ConnectionsPtr current_;  // null before the first and after a failure

  int free_places_ = 16;
  int waiting_ = 0;
  int called_ = 0;  // of those who wait
  std::condition_variable call_;
};

}  // namespace userlocator
