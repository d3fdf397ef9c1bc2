// What a process makes once for its installation, such as a log that stays open. A process that goes on in another
// installation, as a test program does, makes it again there.
//
//   static sys::PerInstallation<Settings> settings;
//   settings->folder
#pragma once

#include <atomic>
#include <list>
#include <mutex>

#include "platform/text/types.h"

namespace sys {

// Another one after each SetInstallationFolder.
PLATFORM_API DWORD InstallationNumber();

template <class T>
class PerInstallation {
 public:
  T& operator*() {
    const DWORD number = InstallationNumber();
    Made* latest = latest_.load(std::memory_order_acquire);
    if (!latest || latest->number != number) latest = Make(number);
    return latest->object;
  }
  T* operator->() { return &**this; }

 private:
  struct Made {
    explicit Made(DWORD number) : number(number) {}
    const DWORD number;
    T object;
  };

  Made* Make(DWORD number) {
    const std::lock_guard hold(lock_);
    Made* const latest = latest_;
    if (latest && latest->number == number) return latest;
    return latest_ = &all_.emplace_back(number);
  }

  std::mutex lock_;
  std::list<Made> all_;  // other threads may still use an earlier one
  std::atomic<Made*> latest_ = nullptr;
};

}  // namespace sys
