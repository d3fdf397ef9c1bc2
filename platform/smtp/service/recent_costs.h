// What each party has cost lately, added up over its connections: nobody begins anew by coming again. After ten minutes
// all is forgotten.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "platform/system/uptime.h"

namespace smtp {

class RecentCosts {
 public:
  void Add(const std::string& party, DWORD cost) {
    const std::lock_guard hold(lock_);
    Current()[party] += cost;
  }
  DWORD Of(const std::string& party) {
    const std::lock_guard hold(lock_);
    const auto known = Current().find(party);
    return known == costs_.end() ? 0 : known->second;
  }

 private:
  static constexpr ULONGLONG kPeriod = 10 * 60 * 1000;  // milliseconds

  std::map<std::string, DWORD>& Current() {
    if (sys::Uptime() - start_ >= kPeriod) {
      costs_.clear();
      start_ = sys::Uptime();
    }
    return costs_;
  }

  std::mutex lock_;  // guards all below
  std::map<std::string, DWORD> costs_;
  ULONGLONG start_ = sys::Uptime();
};

}  // namespace smtp
