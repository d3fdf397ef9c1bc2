// A number for each name: of what there is now, or, with a period, of what was lately. Strangers can make up any number
// of names, so those of a period are limited.
#pragma once

#include <map>
#include <mutex>
#include <sstream>
#include <string>

#include "platform/system/uptime.h"

namespace smtp {

class Counts {
 public:
  // After so many milliseconds all is forgotten, and again after the next ones; or sooner, when there are too many.
  explicit Counts(ULONGLONG period = kForGood) : period_(period) {}

  LONGLONG Of(const std::string& name) {
    const std::lock_guard hold(lock_);
    ForgetOld();
    const auto known = counts_.find(name);
    return known == counts_.end() ? 0 : known->second;
  }
  void Add(const std::string& name, LONGLONG change) {
    const std::lock_guard hold(lock_);
    ForgetOld();
    if ((counts_[name] += change) == 0) counts_.erase(name);
  }
  void Set(const std::string& name, LONGLONG count) { Add(name, count - Of(name)); }

  // All names, a line each; and the same lines taken back after a restart.
  std::string Names() {
    const std::lock_guard hold(lock_);
    std::string names;
    for (const auto& [name, count] : counts_) names += name + "\n";
    return names;
  }
  void AddNames(const std::string& lines) {
    std::istringstream names(lines);
    for (std::string name; std::getline(names, name);) Add(name, 1);
  }

  // Whether the name is among the first ones of the period. No others join them.
  bool IsAmongFirst(size_t most, const std::string& name) {
    const std::lock_guard hold(lock_);
    ForgetOld();
    return counts_.contains(name) || (counts_.size() < most && counts_.emplace(name, 1).second);
  }

 private:
  void ForgetOld() {
    if (period_ == kForGood || (sys::Uptime() - start_ < period_ && counts_.size() < kMost)) return;
    counts_.clear();
    start_ = sys::Uptime();
  }

  static constexpr ULONGLONG kForGood = ~0ull;
  static constexpr size_t kMost = 100'000;

  const ULONGLONG period_;
  std::mutex lock_;  // guards all below
  std::map<std::string, LONGLONG> counts_;
  ULONGLONG start_ = sys::Uptime();
};

}  // namespace smtp
