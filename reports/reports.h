// The reporting engine: reports as HTML or CSV, two totals, and the data of the spam digests, all from the logging
// database.
//
//   com::Ptr<IORVELMerge> engine = com::Create<IORVELMerge>(CLSID_ORVELMerge);
//   engine->InitEngine(nullptr, &product);  // VT_UINT, kReportProduct
//   ReportParams request = {._bsFilename = u"spam.html", .uiSortBy = kSortByDate};
//   com::Variant id(com::PutHandle(&request));
//   engine.As<IORVELQLASReports>()->DailySpam(&id);
//
// A method or function that fails leaves its reason as the thread's error information.
#pragma once

#include <string>

#include "platform/com/interfaces.h"

constexpr CLSID CLSID_ORVELMerge = sys::Guid("{7F4E8CF2-55D6-4339-8B19-AE12E10ACCD6}");
constexpr UINT kReportProduct = 1;

enum ReportOutput : UINT { kReportAsHtml = 1, kReportAsCsv = 2 };

enum ReportSortKey : UINT {
  kNotSorted = 0,
  kSortByEmail,  // or by domain
  kSortByInSize,
  kSortByInAmount,
  kSortByOutSize,
  kSortByOutAmount,
  kSortByDate,
  kSortByProcessed,
  kSortBySpam,
  kSortByHc,
  kSortByKc,
  kSortByBlwl,
  kSortByBm,
  kSortByPercent,
  kSortByDnsbl,
  kSortBySpf,
  kSortByCheckUsers,
  kSortBySurbl,
  kSortByFirstSender,
  kSortByPhishCheck,
  kSortByScorvan,
  kSortByGreylist,
};

// From kLimitOnProcessed on they are not the numbers of the sort keys.
enum ReportLimit : UINT {
  kNoLimit = 0,
  kLimitOnInSize = 2,
  kLimitOnInAmount,
  kLimitOnOutSize,
  kLimitOnOutAmount,
  kLimitOnProcessed,
  kLimitOnSpam,
  kLimitOnHc,
  kLimitOnKc,
  kLimitOnBlwl,
  kLimitOnBm,
  kLimitOnPercent,
  kLimitOnDnsbl,
  kLimitOnSpf,
  kLimitOnCheckUsers,
  kLimitOnSurbl,
  kLimitOnFirstSender,
  kLimitOnPhishCheck,
  kLimitOnScorvan,
  kLimitOnGreylist,
  kLimitOnRules = 16,  // in the rules report
};

constexpr text::OleDate kNoEndDate = 2958465;  // the last day that there is

struct ReportParams {
  std::u16string _bsFilename = {};  // to write; further pages get a number in front of the extension
  UINT uiSortBy = kNotSorted;
  UINT uiOutput = kReportAsHtml;
  std::u16string _bsFilter = {};  // a LIKE pattern for the user, or for the domain; empty for all
  text::OleDate StartDate = 0;    // both 0 for all records
  text::OleDate EndDate = 0;      // the last second that counts
  LONGLONG i64LimitLevel = 0;     // values above it are marked
  UINT uiLimitOn = kNoLimit;
  UINT uiListnRecords = 0;    // 0 for all rows
  UINT uiRecordsPerPage = 0;  // 0 for one page
  UINT uiSplitForced = 0;     // out: 1 when the data were so large that a page got 50 rows
};

// Called on the thread of the report. The steps of one report add up to 100.
using ReportProgress = void(const char16_t* text, LONG* step);

struct IORVELMerge : IUnknown {
  static constexpr IID kId = sys::Guid("{1C36EF9D-E1E0-4AFB-AA86-5CDBA77A6279}");
  virtual HRESULT InitEngine(VARIANT* vtDBPath, VARIANT* vtProdID) = 0;  // the first is not used
  virtual HRESULT UnInitEngine() = 0;
  virtual HRESULT SetProgressCallbackFunc(VARIANT* vtProgressFunc) = 0;  // VT_UI4, the handle of a ReportProgress
  virtual HRESULT DataAvailable(VARIANT* vtIsDataAvailable) = 0;         // VT_BOOL, which becomes 1 or 0
};

// `vtParams` is VT_UI4, the handle of a ReportParams. A report without records writes no file and leaves
// reports::kNothingToReport as the error information: with E_FAIL in IORVELQLASReports, else with S_OK. DailySpam says
// reports::kNoSpam when there was mail.
struct IORVELQLReports : IUnknown {
  static constexpr IID kId = sys::Guid("{41A57C7D-1FBA-44E1-8FD2-D2841B9BDBED}");
  virtual HRESULT CompositeUserUsageStats(VARIANT* vtParams) = 0;
  virtual HRESULT CompositeDailyUsageStats(VARIANT* vtParams) = 0;
  virtual HRESULT CompositeDomainUsageStats(VARIANT* vtParams) = 0;
  virtual HRESULT CompositeCommunications(VARIANT* vtParams) = 0;
};

struct IORVELQLInReports : IUnknown {
  static constexpr IID kId = sys::Guid("{8D699258-C60D-4230-B03B-0DFAA9FCC0CE}");
  virtual HRESULT InUserUsageStats(VARIANT* vtParams) = 0;
  virtual HRESULT InCommunications(VARIANT* vtParams) = 0;
};

struct IORVELQLOutReports : IUnknown {
  static constexpr IID kId = sys::Guid("{8780DC50-8822-421D-BA6A-6D29B199B20E}");
  virtual HRESULT OutUserUsageStats(VARIANT* vtParams) = 0;
  virtual HRESULT OutCommunications(VARIANT* vtParams) = 0;
};

struct IORVELQLASReports : IUnknown {
  static constexpr IID kId = sys::Guid("{4C6037DD-C206-40E5-B082-2FEB2B41717A}");
  virtual HRESULT DailySpam(VARIANT* vtParams) = 0;
  virtual HRESULT RulesReport(VARIANT* vtParams) = 0;
};

struct DigestOptions {
  text::OleDate StartDate = 0;  // both 0 for all records
  text::OleDate EndDate = 0;
  bool bPrintSpamList = false;
  bool bIncludeUsers = false;  // has no effect
  bool bPrintSpamDist = false;
  bool bPrintTotals = false;
};

// `xmlData` is one RECIPIENT element for each recipient, without anything around them.
struct AdminDigestData {
  char16_t* xmlData = nullptr;
};
struct UserDigestData {
  const char16_t* recipient = nullptr;  // one, or several parted by ";"
  char16_t* xmlData = nullptr;
};

enum DigestRecipient : LONG { kAdminDigest = 1, kUserDigest = 2 };

// Each text that these hand out is given back through its own Free function.
extern "C" {

// Of all records. A logging database that cannot be opened gives zeros and success.
PLATFORM_API HRESULT GetStatistics(LONG* processed, LONG* spam);

PLATFORM_API HRESULT GetAdminDigestXML(const DigestOptions* options, AdminDigestData* data);
PLATFORM_API HRESULT GetUserDigestXML(const DigestOptions* options, UserDigestData* data);
PLATFORM_API LONG FreeAdminDigestData(AdminDigestData* data);
PLATFORM_API LONG FreeUserDigestData(UserDigestData* data);
// What the two above are made of; 0 for success. The path is not used.
PLATFORM_API LONG CreateDigestData(LONG iRecipientType, text::OleDate StartDate, text::OleDate EndDate,
                                   const char16_t* path, bool bPrintTotals, bool bPrintSpamDist, bool bPrintSpamList,
                                   bool bIncludeUsers, const char16_t* recipients, std::u16string* xml);

// Addresses, each followed by ";": those of `addresses`, or all that were ever logged except them. An empty `addresses`
// means all in both cases. Users that don't exist are left out. Null for none, and after a failure.
PLATFORM_API char16_t* GetUserList(bool onlyInclude, const char16_t* addresses);
// In the same form, all who have ever sent a mail to others.
PLATFORM_API char16_t* GetWriterList();
PLATFORM_API void FreeUserList(char16_t* list);
}

namespace reports {

constexpr char16_t kNothingToReport[] = u"There is nothing to report.";
constexpr char16_t kNoSpam[] =
    u"There is no spam. Received mails: ";  // and their number: the other answer of DailySpam

// In the installation.
constexpr char kTemplatesFolder[] = "reporter/templates";
constexpr char kOutputFolder[] = "reporter/output";
constexpr char kTemporaryFolder[] = "reporter/tmp";  // the data of a report that has failed stays there

}  // namespace reports
