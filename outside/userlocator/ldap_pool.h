// The connections to a directory that all in this process share who have the same settings for it. A few ask at the
// same time, each over a connection of its own, and the others in the order in which they came.
#pragma once

#include <condition_variable>
#include <mutex>
#include <optional>

#include "outside/userlocator/ldap_session.h"

namespace userlocator {

class LdapPool {
 public:
  static std::shared_ptr<LdapPool> For(const LdapSettings& settings);
  explicit LdapPool(LdapSettings settings) : settings(std::move(settings)) {}

  // The right to ask, and the connection for it.
  class Turn {
   public:
    explicit Turn(LdapPool* pool);  // throws when it does not come within 30 seconds
    ~Turn();
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    bool TakeIdle();  // false when there is none
    void Open();      // or waits for one in use when the server allows no more
    void Keep();      // the connection, for the next ones
    bool is_open() const { return bool(session_); }
    LdapSession& session() { return *session_; }

   private:
    void Wait(std::unique_lock<std::mutex>* hold);
    bool WaitForOneInUse();

    LdapPool& pool_;
    const std::chrono::steady_clock::time_point end_;
    std::unique_ptr<LdapSession> session_;
    bool is_lost_ = false;
  };

  // Leaves the server alone for a while, whoever asks with these settings.
  void Pause(const DirectoryError& cause) const;
  void RequireNoPause() const;
  void EndIdle();
  void NoteShown();
  bool HasJustShown();

  const LdapSettings settings;

 private:
  static constexpr int kMostTurns = 16;
  struct Idle {
    std::unique_ptr<LdapSession> session;
    DWORD since;  // a tick count, as the others
  };

  std::mutex lock_;  // guards all below
  std::vector<Idle> idle_;
  std::optional<DWORD> shown_at_;

  int most_turns_ = kMostTurns;
  DWORD refused_at_ = 0;  // when the server has last allowed fewer
  int turns_ = 0;
  int asking_ = 0;  // those of them that are connected
  int waiting_ = 0;
  int called_ = 0;  // of those who wait; they have a turn already
  std::condition_variable call_;
};

}  // namespace userlocator
