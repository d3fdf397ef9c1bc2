// Whose mail may share a scan host with whose. Usually everybody's shares the first. But who knows how to make a mail
// that ends a host makes more of them, and may send each from another address: for a while after one, only those share
// the first host whose mail was scanned there before, and strangers have some that no known culprit shares.
//
// He may also have sent harmless mail first, as many senders. So each time that a client's mail ends the first host
// nevertheless, twice as much harmless mail is needed there.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "platform/system/uptime.h"

namespace sinks {

enum class Standing { kHarmless, kCulprit, kStranger };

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
    ++Entry(origin, &harmless_);
  }
  // His mail has needed a host apart.
  void AddCulprit(const Origin& origin) {
    const std::lock_guard hold(lock_);
    const bool was_trusted = IsHarmless(origin);
    harmless_.erase(origin);
    if (!HasDoubts()) culprits_.clear();
    ULONGLONG& needed = Entry(origin.client, &culprits_);
    if (was_trusted) needed = std::max<ULONGLONG>(1, 2 * needed);
    end_of_doubts_ = sys::Uptime() + kTimeOfDoubts;
  }
  Standing Of(const Origin& origin) {
    const std::lock_guard hold(lock_);
    if (IsHarmless(origin)) return Standing::kHarmless;
    return culprits_.contains(origin.client) ? Standing::kCulprit : Standing::kStranger;
  }
  bool AreAllHarmless() {
    const std::lock_guard hold(lock_);
    return !HasDoubts();
  }

 private:
  static constexpr ULONGLONG kTimeOfDoubts = 10 * 60 * 1000;  // milliseconds
  static constexpr size_t kMostKnown = 20'000;

  // Anybody can make up senders. So whoever has brought the fewest mails is forgotten first.
  template <class Key>
  static ULONGLONG& Entry(const Key& key, std::map<Key, ULONGLONG>* entries) {
    while (entries->size() == kMostKnown && !entries->contains(key)) {
      for (auto& [known, count] : *entries) count /= 2;
      std::erase_if(*entries, [](const auto& entry) { return entry.second == 0; });
    }
    return (*entries)[key];
  }
  bool HasDoubts() const { return sys::Uptime() < end_of_doubts_; }
  bool IsHarmless(const Origin& origin) const {
    if (!HasDoubts()) return true;
    const auto known = harmless_.find(origin);
    const auto culprit = culprits_.find(origin.client);
    return known != harmless_.end() && (culprit == culprits_.end() || known->second >= culprit->second);
  }

  std::mutex lock_;                            // guards what follows
  std::map<Origin, ULONGLONG> harmless_;       // how many mails
  std::map<std::string, ULONGLONG> culprits_;  // clients, and how many harmless mails each of their senders needs
  ULONGLONG end_of_doubts_ = 0;
};

}  // namespace sinks
