// Holders of locks: a named mutex, shared by the processes of an installation, and a critical section of one process.
#pragma once

#include <mutex>
#include <optional>

#include "common/util/text_arg.h"
#include "platform/system/named_mutex.h"

namespace util {

class CHlpMutex {
 public:
  // Creates or opens it. A failure goes to the debugger output, and the object then holds no mutex.
  explicit CHlpMutex(const TextArg& name, bool initially_owned = false);

  void Close() { mutex_.reset(); }
  sys::NamedMutex* Handle() { return mutex_ ? &*mutex_ : nullptr; }

 private:
  std::optional<sys::NamedMutex> mutex_;
};

// Releases the mutex when it goes. Without a mutex it does nothing.
class CHlpMutexLock {
 public:
  explicit CHlpMutexLock(CHlpMutex& mutex, bool wait = true);
  ~CHlpMutexLock() { Unlock(); }
  CHlpMutexLock(const CHlpMutexLock&) = delete;
  CHlpMutexLock& operator=(const CHlpMutexLock&) = delete;

  void Unlock();

  // Whether another owns the mutex. A free one belongs to the caller from then on.
  int IsBusy();

 private:
  CHlpMutex& mutex_;
  bool released_ = false;
};

class CHlpCritSecLock {
 public:
  explicit CHlpCritSecLock(std::recursive_mutex* section, bool enter = true);
  ~CHlpCritSecLock() { Leave(); }
  CHlpCritSecLock(const CHlpCritSecLock&) = delete;
  CHlpCritSecLock& operator=(const CHlpCritSecLock&) = delete;

  void Enter();
  void Leave();

 private:
  std::recursive_mutex* section_;
  bool entered_ = false;
};

}  // namespace util
