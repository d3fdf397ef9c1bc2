// The XML of the spam digests: one RECIPIENT element for the administrator, or one for each user. Its white space is
// part of the format.
#pragma once

#include "reports/spam/totals.h"

namespace reports {

// A failure leaves its reason as the error information, and in `xml` only whole elements.
class CDigest {
 public:
  explicit CDigest(const DigestOptions& options);
  ~CDigest() { helper_.Info(u"----- CDigest destructor [%u] -----", this); }

  HRESULT GetAdminInfo(std::u16string* xml);
  HRESULT GetUserInfo(std::u16string_view recipients, std::u16string* xml);

 private:
  void LoadVeskLibrary();
  std::u16string UserElement(CGetTotals* totals, std::u16string_view address) const;
  std::u16string CommonBody(const DayTotals& totals) const;
  std::u16string SpamList(const std::vector<SpamItem>& items) const;

  const DigestOptions options_;
  CHelper helper_{u"ReportsDigest"};
};

}  // namespace reports
