// A number of places for work that clients cause, and for which they wait. The next one goes to the party (networks.h)
// that has wanted none for longest, and half of them only to parties that have wanted none lately. So neither a client
// nor a crowd of them ever holds all, and a newcomer waits for hardly anybody.
#pragma once

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <string>

#include "platform/smtp/service/party_counts.h"

namespace smtp {

class Places {
 public:
  explicit Places(int count) : reserved_(count / 2), free_(count) {}

  // False when there is none in time. Own work, without a party, comes first.
  bool Take(const std::string& party, std::chrono::milliseconds patience);
  void GiveBack();

  void Forgive(const std::string& party);  // what it has wanted, for it has taken no time

 private:
  static constexpr LONGLONG kMemory = 10'000;  // after so many, a party that has wanted none is as good as new
  using Rank = std::pair<LONGLONG, LONGLONG>;  // when its party has wanted one before, and when this came

  bool IsNext(const Rank& rank) const;
  void CallNext();

  const int reserved_;
  std::mutex lock_;  // guards all below
  int free_;
  LONGLONG last_ = kMemory;  // a number for each time that somebody wants a place
  PartyCounts last_wanted_{10 * 60 * 1000};
  std::map<Rank, std::condition_variable*> waiting_;
};

}  // namespace smtp
