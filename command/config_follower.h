// Keeps something that was read from config.mdb up to date: it is read again within a second when the file changes, or
// when somebody asks for a refresh (outside/relayproxy/relayproxy.h), for it may also depend on the registry.
#pragma once

#include <functional>
#include <mutex>
#include <string>

#include "platform/ado/ado.h"
#include "platform/com/error.h"
#include "platform/smtp/events.h"
#include "platform/system/registry.h"
#include "platform/system/threads.h"
#include "platform/text/date.h"

class ConfigFollower {
 public:
  using Read = std::function<void(const com::Ptr<_Connection>& config)>;

  // Calls `read` at once, and later on a thread of its own. The first failure is a _com_error. A later one is told, as
  // that of "the domains" or whatever `what` is, and changes nothing.
  ConfigFollower(std::string what, Read read, smtp::Journal journal);

  void NoticeChange();  // also for who cannot wait that second, from any thread

 private:
  using State = std::pair<text::FileTime, DWORD>;  // the file's last change, and the number of refreshes

  State CurrentState() const;
  void ReadNow();
  void Tell(const _com_error& error) const;

  const std::string file_;
  const std::string what_;
  const Read read_;
  const smtp::Journal journal_;
  sys::RegKey refreshes_;
  std::mutex reading_;      // guards the next two
  State read_state_;        // before it was read
  bool is_locked_ = false;  // then it is tried again, for a lock may end without a change
  sys::TimerQueue timers_;
};
