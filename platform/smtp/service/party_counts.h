// A number for each party (networks.h): of what it has here, or, with a period, of what it has lately done. However
// many connections it makes, they add up.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "platform/system/uptime.h"

namespace smtp {

class PartyCounts {
 public:
  // After so many milliseconds all is forgotten, and again after the next ones; or sooner, when there are too many.
  explicit PartyCounts(ULONGLONG period = kForGood) : period_(period) {}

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

// What a party has of something as long as this lives.
class PartyShare {
 public:
  PartyShare(std::shared_ptr<PartyCounts> counts, std::string party)
      : counts_(std::move(counts)), party_(std::move(party)) {}
  ~PartyShare() { Set(0); }
  PartyShare(const PartyShare&) = delete;
  PartyShare& operator=(const PartyShare&) = delete;

  void Set(LONGLONG count) { counts_->Add(party_, count - std::exchange(count_, count)); }

 private:
  const std::shared_ptr<PartyCounts> counts_;
  const std::string party_;
  LONGLONG count_ = 0;
};

}  // namespace smtp
