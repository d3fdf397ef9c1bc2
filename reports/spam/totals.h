// Counting over the logging tables, for one call of an exported function. Failures are raised.
#pragma once

#include <optional>

#include "reports/spam/day_totals.h"

namespace reports {

class CGetTotals {
 public:
  CGetTotals() { helper_.Info(u"========== CGetTotals constructor =========="); }
  ~CGetTotals() { helper_.Info(u"========== CGetTotals destructor [%u] ==========", this); }

  const CHelper& helper() const { return helper_; }

  // Unlike in a digest, sent mail counts as processed.
  HRESULT Get_InOut_Antispam_Totals(LONG* processed, LONG* spam);

  // `recipient` is an address, never a pattern; empty for everybody.
  DayTotals GetDigestTotals(text::OleDate start, text::OleDate end, std::u16string_view recipient,
                            std::vector<SpamItem>* spam_list);

  // Who gets a digest: see GetUserList.
  std::vector<std::u16string> GetIncludedUsers(bool only_include, std::u16string_view addresses);
  std::vector<std::u16string> GetWriters();

 private:
  const Records& InitAcquire();
  LONGLONG QueryTotal(const std::u16string& sql);

  const CHelper helper_{u"ReportsStats"};
  std::optional<Records> records_;
};

}  // namespace reports
