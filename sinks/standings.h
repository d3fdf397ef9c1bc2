// Whose mail may share a scan host with whose. Usually everybody's shares the first. But who knows how to make a mail
// that ends a host makes more of them, and may send each from another address: for a while after one, only those share
// the first host whose mail was scanned there before, and strangers have one that no known culprit shares.
#pragma once

#include <mutex>
#include <set>
#include <string>

#include "platform/system/uptime.h"

namespace sinks {

enum class Standing { kHarmless, kStranger, kCulprit };

// A server in front brings everybody's mail, so its regular senders are known by both.
struct Origin {
  std::string client;  // the address, or empty
  std::string sender;
  auto operator<=>(const Origin&) const = default;
};

class Standings {
 public:
  // His mail was scanned in the first host.
  void AddHarmless(const Origin& origin) {
    const std::lock_guard hold(lock_);
    Add(origin, &harmless_);
  }
  // His mail has needed a host apart.
  void AddCulprit(const Origin& origin) {
    const std::lock_guard hold(lock_);
    harmless_.erase(origin);
    if (!HasDoubts()) culprits_.clear();
    Add(origin.client, &culprits_);
    end_of_doubts_ = sys::Uptime() + kTimeOfDoubts;
  }
  Standing Of(const Origin& origin) {
    const std::lock_guard hold(lock_);
    if (!HasDoubts() || harmless_.contains(origin)) return Standing::kHarmless;
    return culprits_.contains(origin.client) ? Standing::kCulprit : Standing::kStranger;
  }
  bool AreAllHarmless() {
    const std::lock_guard hold(lock_);
    return !HasDoubts();
  }

 private:
  static constexpr ULONGLONG kTimeOfDoubts = 10 * 60 * 1000;  // milliseconds
  static constexpr size_t kMostKnown = 20'000;

  template <class Item>
  static void Add(const Item& item, std::set<Item>* items) {
    if (items->size() == kMostKnown) items->clear();
    items->insert(item);
  }
  bool HasDoubts() const { return sys::Uptime() < end_of_doubts_; }

  std::mutex lock_;  // guards what follows
  std::set<Origin> harmless_;
  std::set<std::string> culprits_;  // clients
  ULONGLONG end_of_doubts_ = 0;
};

}  // namespace sinks
