#include "modules/recipcheck/core.h"

#include "outside/userlocator/lookup_time.h"
#include "platform/com/described.h"

namespace recipcheck {
namespace {

constexpr size_t kAtOnce = 50;

std::vector<bool> LookUp(const CRecipientCheckCore& core, std::span<const text::Address> recipients,
                         const userlocator::LookupTime& time) {
  std::vector<std::u16string> texts;
  for (const text::Address& recipient : recipients) {
    core.log.Info("1.Checking if user %S exists", recipient.text());
    texts.push_back(recipient.text());
  }
  std::vector<bool> known;
  try {
    time.RequireSomeLeft();
    com::CheckDescribed(core.lookups.AreRecipients(texts, &known));
  } catch (const _com_error& error) {
    core.log.Error("4.FindUser failed [0x%X, %S]. Cannot check this recipient", error.Error(), com::ReasonOf(error));
    if (!core.is_test) throw;
    known.assign(recipients.size(), false);
  }
  return known;
}

}  // namespace

Verdict CRecipientCheckCore::CheckRecipients(const Recipients& recipients) const {
  const userlocator::LookupTime time;
  Verdict verdict;
  size_t missing = 0;
  log.Info("0. Inexistent threshold %d", threshold);
  for (std::span<const text::Address> rest = recipients; !rest.empty();) {
    const auto next = rest.first(std::min(rest.size(), kAtOnce));
    rest = rest.subspan(next.size());
    const std::vector<bool> known = LookUp(*this, next, time);
    for (size_t i = 0; i < next.size(); ++i) {
      log.Info(known[i] ? "2.User exists" : "2.User does not exist");
      if (known[i] || std::cmp_less(++missing, threshold)) continue;
      log.Info("2. Performing action");
      if (!is_test) return Verdict{true, next[i].text()};
      verdict.is_spam = true;
    }
  }
  if (has_known || missing == 0 || missing < recipients.size()) return verdict;
  log.Info("2. All recipients do not exist - performing action");
  return Verdict{true, recipients.front().text()};
}

}  // namespace recipcheck
