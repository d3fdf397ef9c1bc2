// The functions through which the sender of the digests gets their data.
#include "platform/text/convert.h"
#include "reports/digest/digest.h"

namespace {

// A longer address is cut to this length before its semicolon is added.
constexpr size_t kLongestListedAddress = 511;

// The empty parentheses fill the array with zeros, and the extra unit stays as the terminator,
// since copy() writes none. The caller owns the array and must release it with delete[].
char16_t* NewText(const std::u16string& text) {
  char16_t* const copy = new char16_t[text.size() + 1]();
  text.copy(copy, text.size());
  return copy;
}

const char* Word(bool flag) {
  return flag ? "true" : "false";
}

// The pointer is cleared first, so after a failure the caller finds null and may still call the
// Free function. A nonzero result drops the text, even if some users' elements were complete.
HRESULT GetDigestXML(DigestRecipient type, const DigestOptions& options, const char16_t* recipients, char16_t** xml) {
  *xml = nullptr;
  return com::Guard([&] {
    std::u16string text;
    if (CreateDigestData(type, options.StartDate, options.EndDate, u"", options.bPrintTotals, options.bPrintSpamDist,
                         options.bPrintSpamList, type == kUserDigest, recipients, &text) != 0) {
      return E_FAIL;
    }
    *xml = NewText(text);
    return S_OK;
  });
}

// Joins what the query returns, with a semicolon after each entry: two users "a" and "b" give
// "a;b;". Null stands for an empty list as well as for a failure. The outer guard is needed
// because the inner one belongs to an object that must first be constructed.
template <class Query>
char16_t* NewList(Query query) {
  char16_t* result = nullptr;
  com::Guard([&] {
    reports::CGetTotals totals;
    return totals.helper().Guard([&] {
      std::u16string list;
      for (const std::u16string& user : query(totals)) list += user.substr(0, kLongestListedAddress) + u';';
      if (!list.empty()) result = NewText(list);
    });
  });
  return result;
}

}  // namespace

// Returns 0 for success and 1 for failure, not an HRESULT. The unnamed text argument is ignored. A
// null `xml` or an unknown recipient type ends as an invalid argument.
LONG CreateDigestData(LONG iRecipientType, text::OleDate StartDate, text::OleDate EndDate, const char16_t*,
                      bool bPrintTotals, bool bPrintSpamDist, bool bPrintSpamList, bool bIncludeUsers,
                      const char16_t* recipients, std::u16string* xml) {
  return FAILED(com::Guard([&] {
    const reports::CHelper helper;
    helper.Info(u"----------------------------------------------------------");
    helper.Info(u"CreateDigestData() function");
    helper.Info(u"iRecipientType=<%d>,StartDate=<%f>,EndDate=<%f>,bIncludeUsers=<%S>", iRecipientType, StartDate,
                EndDate, Word(bIncludeUsers));
    helper.Info(u"bPrintTotals=<%S>,bPrintSpamDist=<%S>,bPrintSpamList=<%S>", Word(bPrintTotals), Word(bPrintSpamDist),
                Word(bPrintSpamList));
    // These values are matched by position, and their order differs from that of the parameters:
    // the spam list comes before the totals.
    reports::CDigest digest({StartDate, EndDate, bPrintSpamList, bIncludeUsers, bPrintSpamDist, bPrintTotals});
    if (xml && iRecipientType == kAdminDigest) return digest.GetAdminInfo(xml);
    if (xml && iRecipientType == kUserDigest) return digest.GetUserInfo(text::View(recipients), xml);
    return helper.Guard([&] { helper.Fail(u"CreateDigestData : invalid argument."); });
  }));
}

HRESULT GetAdminDigestXML(const DigestOptions* options, AdminDigestData* data) {
  return options && data ? GetDigestXML(kAdminDigest, *options, nullptr, &data->xmlData) : E_FAIL;
}

HRESULT GetUserDigestXML(const DigestOptions* options, UserDigestData* data) {
  return options && data ? GetDigestXML(kUserDigest, *options, data->recipient, &data->xmlData) : E_FAIL;
}

// The pointer is set to null as it is released, so a second call deletes nothing.
LONG FreeAdminDigestData(AdminDigestData* data) {
  if (data) delete[] std::exchange(data->xmlData, nullptr);
  return 0;
}

LONG FreeUserDigestData(UserDigestData* data) {
  if (data) delete[] std::exchange(data->xmlData, nullptr);
  return 0;
}

char16_t* GetUserList(bool onlyInclude, const char16_t* addresses) {
  return NewList(
      [&](reports::CGetTotals& totals) { return totals.GetIncludedUsers(onlyInclude, text::View(addresses)); });
}

char16_t* GetWriterList() {
  return NewList([](reports::CGetTotals& totals) { return totals.GetWriters(); });
}

// Takes a list from GetUserList or GetWriterList; null is allowed.
void FreeUserList(char16_t* list) {
  delete[] list;
}
