// A number for each party (networks.h): of what it has here, or, with a period, of what it has lately done. However
// many connections it makes, they add up.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "platform/system/uptime.h"

namespace smtp {

class PartyCounts {
 public:
  // After so many milliseconds all is forgotten, and again after the next ones.
  explicit PartyCounts(ULONGLONG period = ~0ull) : period_(period) {}

  LONGLONG Of(const std::string& party) {
    const std::lock_guard hold(lock_);
    ForgetOld();
    const auto known = counts_.find(party);
    return known == counts_.end() ? 0 : known->second;
  }
  void Add(const std::string& party, LONGLONG change) {
    const std::lock_guard hold(lock_);
    ForgetOld();
    if ((counts_[party] += change) == 0) counts_.erase(party);
  }
  void Set(const std::string& party, LONGLONG count) { Add(party, count - Of(party)); }

 private:
  void ForgetOld() {
    if (sys::Uptime() - start_ < period_) return;
    counts_.clear();
    start_ = sys::Uptime();
  }

  const ULONGLONG period_;
  std::mutex lock_;  // guards all below
  std::map<std::string, LONGLONG> counts_;
  ULONGLONG start_ = sys::Uptime();
};

}  // namespace smtp
