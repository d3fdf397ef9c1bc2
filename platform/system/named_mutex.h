// A lock shared by the processes of one installation. Any text can be its name; "Global\X" is "X", an empty name makes
// a lock of this object alone. Recursive in its owner's thread. It becomes free when its owner dies or its owner's last
// handle is closed.
#pragma once

#include <memory>
#include <string_view>

#include "platform/system/wait.h"
#include "platform/text/types.h"

namespace sys {

class PLATFORM_API NamedMutex {
 public:
  // `shared` opens the lock to the services of one group. On failure is_valid() is false and LastError tells why.
  explicit NamedMutex(std::u16string_view name, bool initially_owned = false);
  ~NamedMutex();
  NamedMutex(const NamedMutex&) = delete;
  NamedMutex& operator=(const NamedMutex&) = delete;

  bool is_valid() const { return state_ != nullptr; }
  bool Lock(DWORD milliseconds = kInfinite);  // false after the time-out
  bool Unlock();                              // false when the calling thread is not the owner

  // For std::lock_guard and its like.
  void lock() { Lock(); }
  void unlock() { Unlock(); }

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace sys
