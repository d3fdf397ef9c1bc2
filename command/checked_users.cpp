/*
 * Tells whether an address belongs to a user, from a set that Read swaps whole whenever the
 * settings are read again. Has searches the set without the lock, so a slow lookup holds up
 * neither Read nor other callers. Refusals gather in an atomic counter, which a timer and the
 * destructor hand to the reports.
 */
#include "command/checked_users.h"

#include "datalog/refused_names.h"
#include "platform/system/uptime.h"
#include "platform/text/format.h"

namespace {

constexpr ULONGLONG kPauseOfTelling = 60 * 60 * 1000;
constexpr DWORD kPauseOfCounting = 10'000;

}  // namespace

CheckedUsers::CheckedUsers(smtp::Journal journal)
    : journal_(journal),
      follower_(
          "the recipient check", [this](const auto& config) { Read(config); }, std::move(journal)) {
  timers_.Add([this] { CountRefused(); }, kPauseOfCounting, kPauseOfCounting);
}

void CheckedUsers::Read(const com::Ptr<_Connection>& config) {
  auto users = std::make_shared<const recipcheck::KnownUsers>(config);
  const std::lock_guard hold(lock_);
  users_ = std::move(users);
}

std::optional<bool> CheckedUsers::Has(std::string_view address) {
  std::unique_lock hold(lock_);
  // This copy keeps the set alive should Read replace it during the lookup.
  const std::shared_ptr<const recipcheck::KnownUsers> users = users_;
  hold.unlock();
  if (!users->is_check_on()) return std::nullopt;
  std::u16string failure;
  const std::optional<bool> is_known = users->Has(text::Address(address), &failure);
  if (!is_known) Tell(failure);
  if (is_known == false) ++refused_;
  return is_known;
}

void CheckedUsers::Tell(const std::u16string& failure) {
  const std::lock_guard hold(lock_);
  // The same failure is passed over for an hour, while a different one is told at once.
  if (failure == told_failure_ && sys::Uptime() < next_telling_) return;
  told_failure_ = failure;
  next_telling_ = sys::Uptime() + kPauseOfTelling;
  journal_(
      text::Format("The recipient check cannot look users up, and mail is taken for any name meanwhile: %S", failure));
}

void CheckedUsers::CountRefused() {
  // Taking the number and setting it to zero is one step, so a refusal by another thread meanwhile
  // is not lost.
  if (const DWORD refused = refused_.exchange(0)) datalog::CountRefusedNames(refused);
}
