// The clients whose mail has lately needed a host apart. Who knows how to make one such mail makes more of them.
#pragma once

#include <map>
#include <mutex>
#include <string>

#include "platform/system/uptime.h"

namespace sinks {

class DoubtfulClients {
 public:
  void Add(const std::string& address) {
    const std::lock_guard hold(lock_);
    last_[address] = sys::Uptime();
  }
  bool Have(const std::string& address) {
    const std::lock_guard hold(lock_);
    ForgetOld();
    return last_.contains(address);
  }
  bool empty() {
    const std::lock_guard hold(lock_);
    ForgetOld();
    return last_.empty();
  }

 private:
  static constexpr ULONGLONG kMemory = 10 * 60 * 1000;  // milliseconds

  void ForgetOld() {
    std::erase_if(last_, [now = sys::Uptime()](const auto& client) { return now - client.second > kMemory; });
  }

  std::mutex lock_;  // guards what follows
  std::map<std::string, ULONGLONG> last_;
};

}  // namespace sinks
