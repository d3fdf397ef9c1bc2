// How processed mail and spam are counted, for the daily spam report and for the digests.
//
// Every verdict is spam, except that of new senders and those that only delayed a mail. Processed mail is the received
// mail and that spam, except where its action has the bit 512.
#pragma once

#include <array>
#include <vector>

#include "reports/modules.h"
#include "reports/records.h"

namespace reports {

constexpr LONGLONG kNotProcessed = 512;  // a bit of `action_id`

struct DayTotals {
  void CountVerdict(LONGLONG module, LONGLONG action, bool is_spam);
  void operator+=(const DayTotals& more);
  LONGLONG Of(ModuleId module) const { return modules[module - 1]; }
  double Percentage() const;  // 0 when there is more spam than processed mail

  text::OleDate day = 0;
  LONGLONG processed = 0;
  LONGLONG spam = 0;
  std::array<LONGLONG, std::size(kModules)> modules = {};
};
using Days = std::vector<DayTotals>;

struct SpamItem {
  auto operator<=>(const SpamItem&) const = default;

  text::OleDate date;
  std::u16string sender, subject;
  LONGLONG module;
  LONGLONG action;  // bits of QLS_ACTION
};

Days CountInboundDays(const Records& records, const Selection& selection);
// With a list, the spam is also put there, in the order of its dates.
Days CountSpamDays(const Records& records, const Selection& selection, std::vector<SpamItem>* list = nullptr);

// Whom the recipient check has refused by name, as its verdicts. Nobody where the selection names users, for only their
// number is known.
Days CountRefusedDays(const Selection& selection);

Days Joined(const Days& first, const Days& second);
Days ComposeDays(const CHelper& helper, const Days& inbound, const Days& verdicts);
DayTotals SumOf(const Days& days);

}  // namespace reports
