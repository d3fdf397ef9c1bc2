// A lock shared by the processes of one installation. Any text can be its name; "Global\X" is "X", an empty name makes
// a lock of this object alone. Recursive in its owner's thread. It becomes free when its owner's thread or process
// ends, or when the owner's process closes its last handle.
#pragma once

#include <memory>
#include <string_view>

#include "platform/system/wait.h"
#include "platform/text/types.h"

namespace sys {

class PLATFORM_API NamedMutex {
 public:
  // With `initially_owned` the calling thread owns the lock at once if it is free. On failure is_valid() is false and
  // LastError tells why.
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

  struct State;

 private:
  std::shared_ptr<State> state_;
};

}  // namespace sys
