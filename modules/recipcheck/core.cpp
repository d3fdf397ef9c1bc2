#include "modules/recipcheck/core.h"

#include "outside/userlocator/lookup_time.h"
#include "platform/com/described.h"

namespace recipcheck {

std::optional<Verdict> CRecipientCheckCore::CheckRecipients(const Recipients& recipients) const {
  const userlocator::LookupTime time;
  Verdict verdict;
  size_t missing = 0;
  log.Info("0. Inexistent threshold %d", threshold);
  for (const std::u16string& recipient : recipients) {
    log.Info("1.Checking if user %S exists", recipient);
    com::Ptr<IUserEntry> user;
    try {
      time.RequireSomeLeft();
      com::CheckDescribed(lookups.FindUser(kUserByRecipient, recipient.c_str(), user.Out()));
    } catch (const _com_error& error) {
      log.Error("4.FindUser failed [0x%X, %S]. Cannot check this recipient", error.Error(), com::ReasonOf(error));
      if (!is_test) return std::nullopt;
    }
    log.Info(user ? "2.User exists" : "2.User does not exist");
    if (user || std::cmp_less(++missing, threshold)) continue;
    log.Info("2. Performing action");
    if (!is_test) return Verdict{true, recipient};
    verdict.is_spam = true;
  }
  if (missing == 0 || missing < recipients.size()) return verdict;
  log.Info("2. All recipients do not exist - performing action");
  return Verdict{true, recipients.front()};
}

}  // namespace recipcheck
