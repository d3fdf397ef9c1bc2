// The one account that all slaves share.
#pragma once

#include <atomic>
#include <mutex>
#include <string>

namespace publisher {

class Account {
 public:
  Account(std::u16string user, std::u16string password_hash)
      : user_(std::move(user)), password_hash_(std::move(password_hash)) {}

  // Its time does not tell which of the two is wrong, or where.
  bool Admits(const std::string& user, const std::string& password);

 private:
  const std::u16string user_;
  const std::u16string password_hash_;

  // The hash is slow on purpose. Strangers get one processor for their guesses, and a slave does not queue with them
  // once its password is known by a quick digest.
  std::mutex hashing_lock_;
  std::string admitted_digest_;  // written once, before `is_known_`
  std::atomic<bool> is_known_ = false;
};

}  // namespace publisher
