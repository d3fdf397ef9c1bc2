// Whose mail may share the first scan host. Usually that is everybody's. But who knows how to make a mail that ends a
// host makes more of them, and may send each from another address: for a while after one, only those share the first
// host whose mail was scanned there before.
#pragma once

#include <mutex>
#include <set>
#include <string>

#include "platform/system/uptime.h"

namespace sinks {

class HarmlessClients {
 public:
  void Add(const std::string& address) {
    const std::lock_guard hold(lock_);
    if (known_.size() == kMostKnown) known_.clear();
    known_.insert(address);
  }
  // His mail has needed a host apart.
  void Remove(const std::string& address) {
    const std::lock_guard hold(lock_);
    known_.erase(address);
    end_of_doubts_ = sys::Uptime() + kTimeOfDoubts;
  }
  bool Have(const std::string& address) {
    const std::lock_guard hold(lock_);
    return !HasDoubts() || known_.contains(address);
  }
  bool AreAll() {
    const std::lock_guard hold(lock_);
    return !HasDoubts();
  }

 private:
  static constexpr ULONGLONG kTimeOfDoubts = 10 * 60 * 1000;  // milliseconds
  static constexpr size_t kMostKnown = 20'000;

  bool HasDoubts() const { return sys::Uptime() < end_of_doubts_; }

  std::mutex lock_;  // guards what follows
  std::set<std::string> known_;
  ULONGLONG end_of_doubts_ = 0;
};

}  // namespace sinks
