/*
 * Runs each search over a shared connection and decides what a failure means for the next ones.
 * Search and Connect go through WithSession, which takes a turn in the current pool, uses an idle
 * connection or opens one, and keeps it on success. After a failure the pool is dropped, so the
 * next call asks the source for settings again.
 */
#include "outside/userlocator/ldap_link.h"

namespace userlocator {

using Kind = DirectoryError::Kind;

// Servers close idle connections, so the loss of an old one is no failure yet.
template <class Step>
auto LdapLink::WithSession(Step step) {
  for (bool may_be_old = true;; may_be_old = false) {
    const PoolPtr pool = Current();
    LdapPool::Turn turn(pool.get());
    bool is_old = false;
    try {
      pool->RequireNoPause();
      is_old = may_be_old && turn.TakeIdle();
      if (!is_old) turn.Open();
      auto result = step(turn.session());
      turn.Keep();
      return result;
    } catch (const DirectoryError& error) {
      End(pool);
      if (error.kind == Kind::kLost && is_old) continue;
      // A refusal over an open connection, say for lack of rights, concerns one search only. One
      // while opening, say for a wrong password, would meet everybody, so it begins a pause.
      if (error.kind != Kind::kRefused || !turn.is_open()) pool->Pause(error);
      throw;
    } catch (...) {
      End(pool);
      throw;
    }
  }
}

void LdapLink::Use(SettingsSource source) {
  const std::lock_guard hold(lock_);
  source_ = std::move(source);
  current_.reset();
}

void LdapLink::Connect() {
  WithSession([](LdapSession&) { return true; });
}

Found LdapLink::Search(const Query& query) {
  return WithSession([&](LdapSession& session) { return session.Search(query); });
}

bool LdapLink::ShowsAny(const Query& query) {
  const PoolPtr pool = Current();
  if (pool->HasJustShown()) return true;
  if (Search(query).records.empty()) {
    End(pool);  // the next ones may have better settings
    return false;
  }
  pool->NoteShown();
  return true;
}

LdapLink::PoolPtr LdapLink::Current() {
  const std::lock_guard hold(lock_);
  if (!source_) throw _com_error(ado::kObjectClosed, u"The directory is not open");
  // The source runs under the lock and must not call this link.
  if (!current_) current_ = LdapPool::For(source_());
  return current_;
}

void LdapLink::End(const PoolPtr& pool) {
  pool->EndIdle();
  const std::lock_guard hold(lock_);
  // Another thread may have put a newer pool here already, which must stay.
  if (current_ == pool) current_.reset();
}

}  // namespace userlocator
