// Whose mail may share a scan host with whose. Usually everybody's shares the first. But who knows how to make a mail
// that ends a host makes more of them, and may send each from another address: for a while after one, only those share
// the first host whose mail was scanned there before, and strangers have one that no known culprit shares.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "platform/system/uptime.h"

namespace sinks {

enum class Standing { kHarmless, kStranger, kCulprit };

class ClientStandings {
 public:
  // After a scan in the first host, or after one that needs a host apart.
  void Set(const std::string& address, Standing standing) {
    const std::lock_guard hold(lock_);
    if (known_.size() == kMostKnown) known_.clear();
    known_[address] = standing;
    if (standing == Standing::kCulprit) end_of_doubts_ = sys::Uptime() + kTimeOfDoubts;
  }
  Standing Of(const std::string& address) {
    const std::lock_guard hold(lock_);
    if (!HasDoubts()) return Standing::kHarmless;
    const auto client = known_.find(address);
    return client == known_.end() ? Standing::kStranger : client->second;
  }
  bool AreAllHarmless() {
    const std::lock_guard hold(lock_);
    return !HasDoubts();
  }

 private:
  static constexpr ULONGLONG kTimeOfDoubts = 10 * 60 * 1000;  // milliseconds
  static constexpr size_t kMostKnown = 20'000;

  bool HasDoubts() const { return sys::Uptime() < end_of_doubts_; }

  std::mutex lock_;  // guards what follows
  std::map<std::string, Standing> known_;
  ULONGLONG end_of_doubts_ = 0;
};

}  // namespace sinks
