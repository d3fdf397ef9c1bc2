#include "command/checked_users.h"

CheckedUsers::CheckedUsers(smtp::Journal journal)
    : follower_(
          "the recipient check", [this](const auto& config) { Read(config); }, std::move(journal)) {}

void CheckedUsers::Read(const com::Ptr<_Connection>& config) {
  auto users = std::make_shared<const recipcheck::KnownUsers>(config);
  const std::lock_guard hold(lock_);
  users_ = std::move(users);
}

std::optional<bool> CheckedUsers::Has(std::string_view address) const {
  std::unique_lock hold(lock_);
  const std::shared_ptr<const recipcheck::KnownUsers> users = users_;
  hold.unlock();
  return users->is_check_on() ? users->Has(text::Address(address)) : std::nullopt;
}
