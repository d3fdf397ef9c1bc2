/*
 * Compares a file's time of change and a counter in the registry with those noted at the last
 * read, and hands the opened database to a callback when either differs. The constructor reads
 * once and lets a failure out. From then on a timer calls NoticeChange, which turns a _com_error
 * into a line of the journal.
 */
#include "command/config_follower.h"

#include <utility>

#include "outside/relayproxy/relayproxy.h"
#include "platform/ado/locked_error.h"
#include "platform/ado/open_file.h"
#include "platform/com/described.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/text/format.h"

namespace {

constexpr DWORD kPeriod = 1000;  // milliseconds

}  // namespace

ConfigFollower::ConfigFollower(std::string what, Read read, smtp::Journal journal)
    : file_(sys::JoinPath(sys::InstallationFolder(), sys::kConfigDatabase)),
      what_(std::move(what)),
      read_(std::move(read)),
      journal_(std::move(journal)) {
  refreshes_.Open(sys::RegRoot::kLocalMachine, sys::ProductKey() + relayproxy::kRefreshKey);
  ReadNow();
  // This comes last, for ReadNow above runs without the lock that NoticeChange takes.
  timers_.Add([this] { NoticeChange(); }, kPeriod, kPeriod);
}

ConfigFollower::State ConfigFollower::CurrentState() const {
  return {sys::LastWriteTime(file_).value_or(0), refreshes_.Number(relayproxy::kRefreshCounter).value_or(0)};
}

void ConfigFollower::ReadNow() {
  // The state is noted before reading, so a change during the read still shows as a difference at
  // the next look.
  read_state_ = CurrentState();
  read_(ado::OpenFile(file_));
}

void ConfigFollower::NoticeChange() {
  const std::lock_guard hold(reading_);
  const bool was_locked = std::exchange(is_locked_, false);
  // After a lock it reads even without a change. After any other failure the state is already
  // noted, so the next try waits for a change.
  if (!was_locked && CurrentState() == read_state_) return;
  try {
    ReadNow();
  } catch (const ado::LockedError& error) {
    is_locked_ = true;
    // A lock that lasts over many periods is told once, at its first failure.
    if (!was_locked) Tell(error);
  } catch (const _com_error& error) {
    Tell(error);
  }
}

void ConfigFollower::Tell(const _com_error& error) const {
  journal_(text::Format("The service cannot read %s in %s, and keeps what it knows: %S", what_, file_,
                        com::ReasonOf(error)));
}
