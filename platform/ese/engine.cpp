/*
 * Keeps the sessions of the process and its attached files, and runs a session's transactions over
 * all its databases. The engine's lock_ guards both maps and the running flag, a session's
 * use_lock what that session has open. A call that holds use_lock may take lock_, so nobody may
 * wait for use_lock while holding lock_: Stop and EndSession first take sessions out of the map
 * and end them afterwards.
 */
#include "platform/ese/engine.h"

#include "platform/ese/failure.h"

namespace ese {
namespace {

constexpr JET_SESID kHandlesOfSession = 1ULL << 32;

}  // namespace

void Session::Begin() {
  if (in_transaction) throw Failure{JET_errInTransaction};
  in_transaction = true;
  try {
    for (const auto& [id, database] : databases) database->Begin();
  } catch (...) {
    // in_transaction was set before the first Begin, so Rollback accepts the call and clears it.
    Rollback();
    throw;
  }
}

void Session::Commit() {
  if (!in_transaction) throw Failure{JET_errNotInTransaction};
  // If one of them throws, in_transaction stays set and Rollback is still possible.
  for (const auto& [id, database] : databases) database->Commit();
  in_transaction = false;
}

void Session::Rollback() {
  if (!in_transaction) throw Failure{JET_errNotInTransaction};
  for (const auto& [id, database] : databases) database->Rollback();
  in_transaction = false;
}

void Session::End() {
  const std::lock_guard lock(use_lock);
  // For a call that got this session from OwnerOf before it left the map.
  has_ended = true;
  tables.clear();
  databases.clear();
}

void Engine::Start() {
  const std::lock_guard lock(lock_);
  if (is_running_) throw Failure{JET_errAlreadyRunning};
  is_running_ = true;
}

void Engine::Stop() {
  std::map<JET_SESID, std::shared_ptr<Session>> sessions;
  {
    const std::lock_guard lock(lock_);
    if (!is_running_) throw Failure{JET_errNotRunning};
    is_running_ = false;
    sessions.swap(sessions_);
    attached_.clear();
  }
  for (const auto& [id, session] : sessions) session->End();
}

JET_SESID Engine::BeginSession() {
  const std::lock_guard lock(lock_);
  if (!is_running_) throw Failure{JET_errNotRunning};
  // Stop does not set this back, so ids stay unique after a restart.
  last_session_ += kHandlesOfSession;
  sessions_.emplace(last_session_, std::make_shared<Session>(last_session_));
  return last_session_;
}

void Engine::EndSession(JET_SESID id) {
  std::shared_ptr<Session> session;
  {
    const std::lock_guard lock(lock_);
    const auto entry = sessions_.find(id);
    if (entry == sessions_.end()) throw Failure{JET_errInvalidHandle};
    session = entry->second;
    sessions_.erase(entry);
  }
  session->End();
}

std::shared_ptr<Session> Engine::OwnerOf(ULONGLONG handle) {
  const std::lock_guard lock(lock_);
  // Handle 0x200000003 has the remainder 3, which leaves session 0x200000000.
  const auto entry = sessions_.find(handle - handle % kHandlesOfSession);
  if (entry == sessions_.end()) throw Failure{JET_errInvalidHandle};
  return entry->second;
}

JET_ERR Engine::Attach(const std::string& path) {
  OpenDatabase(path);  // shows whether it can be used
  const std::lock_guard lock(lock_);
  return attached_.try_emplace(path).second ? JET_errSuccess : JET_wrnDatabaseAttached;
}

void Engine::Detach(const std::string& path) {
  const std::lock_guard lock(lock_);
  const auto entry = attached_.find(path);
  if (entry == attached_.end()) throw Failure{JET_errDatabaseNotAttached};
  if (!entry->second.expired()) throw Failure{JET_errDatabaseInUse};
  attached_.erase(entry);
}

std::shared_ptr<DatabaseFile> Engine::FileAt(const std::string& path) {
  const std::lock_guard lock(lock_);
  const auto entry = attached_.find(path);
  if (entry == attached_.end()) throw Failure{JET_errDatabaseNotAttached};
  std::shared_ptr<DatabaseFile> file = entry->second.lock();
  // Sessions must share one object per path, since the write lock is in it.
  if (!file) entry->second = file = std::make_shared<DatabaseFile>(path);
  return file;
}

}  // namespace ese
