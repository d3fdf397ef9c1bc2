// The way to a directory, for any number of threads: it connects when it has to, and leaves a server alone for a while
// that has failed. What fails raises a _com_error.
#pragma once

#include <functional>
#include <mutex>
#include <optional>

#include "outside/userlocator/ldap_session.h"

namespace userlocator {

class LdapLink {
 public:
  using SettingsSource = std::function<LdapSettings()>;  // asked for each new connection

  // Ends the connection. Without a source the link is closed.
  void Use(SettingsSource source);
  void Connect();
  Found Search(const Query& query);

  // Whether a search finds anything. A yes holds for a second, while the connection lasts.
  bool ShowsAny(const Query& query);

 private:
  // Throws when others still use the session after 30 seconds.
  std::unique_lock<std::timed_mutex> WaitForSession();
  Found SearchOnAnySession(const Query& query);
  void OpenSession();
  Found SearchOnSession(const Query& query);

  std::timed_mutex session_lock_;  // guards all below
  SettingsSource source_;
  LdapSettings settings_;  // of the session
  std::optional<LdapSession> session_;
  std::optional<DWORD> shown_at_;  // a tick count
};

}  // namespace userlocator
