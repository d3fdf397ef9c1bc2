// Keeps those who read the block list's file and those who write it apart, in all processes of an installation.
#pragma once

#include <atomic>
#include <optional>
#include <string>

#include "platform/system/named_mutex.h"

namespace orvelBerkelyDB {

std::string MutexNameFromPath(std::string_view path);

// One thread uses it. A lock whose owner has died is free: writers replace the file whole, so it is never half written.
class libORVELBDBds {
 public:
  ~libORVELBDBds() { _unlock(); }

  // Waits for the lock. E_ABORT when `stop` has become true before; E_POINTER when there can be no lock.
  HRESULT _lock(const std::string& path, const std::atomic<bool>& stop = false);
  HRESULT _unlock();

 private:
  std::optional<sys::NamedMutex> mutex_;
};

}  // namespace orvelBerkelyDB
