// So many different names in any period, where strangers can make up any number of them.
#pragma once

#include <deque>
#include <mutex>
#include <set>
#include <string>

#include "platform/system/uptime.h"

namespace smtp {

class Allowance {
 public:
  Allowance(size_t most, ULONGLONG milliseconds) : most_(most), period_(milliseconds) {}

  // Whether the name is one of the last period's, or may join them.
  bool Covers(const std::string& name) {
    const std::lock_guard hold(lock_);
    const ULONGLONG now = sys::Uptime();
    for (; !order_.empty() && now - order_.front().time >= period_; order_.pop_front()) {
      names_.erase(order_.front().name);
    }
    if (names_.contains(name)) return true;
    if (names_.size() >= most_) return false;
    order_.push_back({now, name});
    return names_.insert(name).second;
  }

 private:
  struct Entry {
    ULONGLONG time;
    std::string name;
  };

  const size_t most_;
  const ULONGLONG period_;
  std::mutex lock_;  // guards the names
  std::deque<Entry> order_;
  std::set<std::string> names_;
};

}  // namespace smtp
