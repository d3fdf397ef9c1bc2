// Who has got a mail that the queue could not be told of, because its folder took no change. Nobody gets it again.
#pragma once

#include <map>
#include <mutex>
#include <set>
#include <string>

namespace smtp {

class UnsavedDeliveries {
 public:
  void Add(const std::string& id, const std::string& recipient) {
    const std::lock_guard hold(lock_);
    recipients_[id].insert(recipient);
  }
  bool Has(const std::string& id, const std::string& recipient) const {
    const std::lock_guard hold(lock_);
    const auto known = recipients_.find(id);
    return known != recipients_.end() && known->second.contains(recipient);
  }
  // Once the mail is saved, or has left the queue.
  void Forget(const std::string& id) {
    const std::lock_guard hold(lock_);
    recipients_.erase(id);
  }

 private:
  mutable std::mutex lock_;
  std::map<std::string, std::set<std::string>> recipients_;  // by the mail's id
};

}  // namespace smtp
