// The COM class ORVELMerge. It checks a request, has a producer write the report's data, and hands them to the output
// stage.
#include "platform/com/activation.h"
#include "platform/com/error_info.h"
#include "platform/com/handles.h"
#include "reports/output/document.h"
#include "reports/output/output.h"
#include "reports/spam/producer.h"
#include "reports/traffic/producers.h"

namespace reports {
namespace {

constexpr char16_t kNotInitialized[] = u"Reporting Engine not initialized yet. Call InitEngine to initialize engine.";

// One object for each group of reports, all built on the same services. They are created and
// dropped together.
struct Producers {
  explicit Producers(const Services& services) : both(services), in(services), out(services), spam(services) {}

  const CProdQL both;
  const CProdQLIN in;
  const CProdQLOUT out;
  const CProdQLAS spam;
};

// A set of numbers below 32.
using Keys = DWORD;
// The key must be below 32, as a larger shift is undefined.
constexpr Keys Only(UINT key) {
  return 1u << key;
}
// Both ends are included: Range(2, 4) is 32 - 4 = 28, the bits 2, 3 and 4. Because of the shift by
// last + 1, `last` may be 30 at most.
constexpr Keys Range(UINT first, UINT last) {
  return Only(last + 1) - Only(first);
}
// The size is tested first because the key comes from the caller's request; 40 is simply not in
// the set and is never shifted.
constexpr bool Holds(Keys keys, UINT key) {
  return key < 32 && (keys & Only(key));
}

// All that sets one report apart from another. Run does the rest in the same way for each, so a
// new report needs a constant of this type and a method that passes it on.
struct Report {
  const char16_t* method;
  const char* template_name;
  // The values of uiSortBy that the report accepts.
  Keys sort_keys;
  // The values of uiLimitOn that it accepts besides kNoLimit, which CheckedRequest adds for every
  // report.
  Keys limits;
  XmlFile (*produce)(const Producers&, const Request&);
  // Decides how an empty result ends: as a failure for spam, as a success with a reason for
  // traffic.
  bool is_about_spam = false;
};

// Makes a plain function from a member of Producers and a method of its class. The constants below
// can thus hold one type of pointer, although the producers have different classes.
template <auto producer, auto operation>
XmlFile Produce(const Producers& producers, const Request& request) {
  return std::invoke(operation, producers.*producer, request);
}

// A traffic report's limits have the numbers of its sort keys.
constexpr Keys kInColumns = Range(kSortByInSize, kSortByInAmount);
constexpr Keys kOutColumns = Range(kSortByOutSize, kSortByOutAmount);
// The composite reports show both directions, so they accept the columns of either.
constexpr Keys kBothColumns = kInColumns | kOutColumns;
constexpr Keys kEmail = Only(kSortByEmail);

constexpr Report kUsers = {u"IORVELQLReports::CompositeUserUsageStats", "ql_comp_totemails", kEmail | kBothColumns,
                           kBothColumns, Produce<&Producers::both, &CProdQL::UserUsageStats>};
// Has a row for each day, so it is sorted by date where the other traffic reports offer the
// address.
constexpr Report kDays = {u"IORVELQLReports::CompositeDailyUsageStats", "ql_comp_dailystats",
                          Only(kSortByDate) | kBothColumns, kBothColumns,
                          Produce<&Producers::both, &CProdQL::DailyUsageStats>};
constexpr Report kDomains = {u"IORVELQLReports::CompositeDomainUsageStats", "ql_comp_totemails_dom",
                             kEmail | kBothColumns, kBothColumns,
                             Produce<&Producers::both, &CProdQL::DomainUsageStats>};
constexpr Report kConversations = {u"IORVELQLReports::CompositeCommunications", "ql_comp_comm", kEmail | kBothColumns,
                                   kBothColumns, Produce<&Producers::both, &CProdQL::Communications>};
constexpr Report kInUsers = {u"IORVELQLInReports::InUserUsageStats", "ql_in_totemails", kEmail | kInColumns, kInColumns,
                             Produce<&Producers::in, &CProdQLIN::UserUsageStats>};
constexpr Report kInConversations = {u"IORVELQLInReports::InCommunications", "ql_in_comm", kEmail | kInColumns,
                                     kInColumns, Produce<&Producers::in, &CProdQLIN::Communications>};
constexpr Report kOutUsers = {u"IORVELQLOutReports::OutUserUsageStats", "ql_out_totemails", kEmail | kOutColumns,
                              kOutColumns, Produce<&Producers::out, &CProdQLOUT::UserUsageStats>};
constexpr Report kOutConversations = {u"IORVELQLOutReports::OutCommunications", "ql_out_comm", kEmail | kOutColumns,
                                      kOutColumns, Produce<&Producers::out, &CProdQLOUT::Communications>};
// Here sort keys and limits are numbered separately, so each needs its own range.
constexpr Report kDailySpam = {u"IORVELQLASReports::DailySpam",
                               "ql_as_dailyspam",
                               Range(kSortByDate, kSortByGreylist),
                               Range(kLimitOnProcessed, kLimitOnGreylist),
                               Produce<&Producers::spam, &CProdQLAS::DailySpam>,
                               true};
// Cannot be sorted: kNotSorted is the only key it accepts.
constexpr Report kRules = {u"IORVELQLASReports::RulesReport",
                           "ql_as_rulesreport",
                           Only(kNotSorted),
                           Only(kLimitOnRules),
                           Produce<&Producers::spam, &CProdQLAS::RulesReport>,
                           true};

// A client calls InitEngine, then any number of reports, then UnInitEngine. The report methods
// differ only in the Report they hand to Run. No exception may leave a COM method, so each body
// runs inside Method, which turns it into an HRESULT.
class CORVELMerge final
    : public com::Object<IORVELMerge, IORVELQLReports, IORVELQLInReports, IORVELQLOutReports, IORVELQLASReports> {
 public:
  CORVELMerge();
  ~CORVELMerge() override;

  HRESULT InitEngine(VARIANT* vtDBPath, VARIANT* vtProdID) override;
  HRESULT UnInitEngine() override;
  HRESULT SetProgressCallbackFunc(VARIANT* vtProgressFunc) override;
  HRESULT DataAvailable(VARIANT* vtIsDataAvailable) override;

  HRESULT CompositeUserUsageStats(VARIANT* vtParams) override { return Run(kUsers, vtParams); }
  HRESULT CompositeDailyUsageStats(VARIANT* vtParams) override { return Run(kDays, vtParams); }
  HRESULT CompositeDomainUsageStats(VARIANT* vtParams) override { return Run(kDomains, vtParams); }
  HRESULT CompositeCommunications(VARIANT* vtParams) override { return Run(kConversations, vtParams); }
  HRESULT InUserUsageStats(VARIANT* vtParams) override { return Run(kInUsers, vtParams); }
  HRESULT InCommunications(VARIANT* vtParams) override { return Run(kInConversations, vtParams); }
  HRESULT OutUserUsageStats(VARIANT* vtParams) override { return Run(kOutUsers, vtParams); }
  HRESULT OutCommunications(VARIANT* vtParams) override { return Run(kOutConversations, vtParams); }
  HRESULT DailySpam(VARIANT* vtParams) override { return Run(kDailySpam, vtParams); }
  HRESULT RulesReport(VARIANT* vtParams) override { return Run(kRules, vtParams); }

 private:
  HRESULT Method(const char16_t* name, const std::function<void()>& body) const;
  void Require(const VARIANT* argument, VARTYPE type, const char16_t* name) const;
  ReportParams& CheckedRequest(const Report& report, const VARIANT* vtParams) const;
  HRESULT Run(const Report& report, const VARIANT* vtParams);

  // Declared first because the members below are built with it: it is constructed before them and
  // destroyed after them.
  CHelper m_CHelper;
  CGeneralDB config_{m_CHelper};
  CDomainsDB domains_{m_CHelper};
  // Stays true after UnInitEngine. It only chooses which message a report gives when there are no
  // producers.
  bool was_initialized_ = false;
  std::optional<Producers> producers_;  // from InitEngine to UnInitEngine
};

CORVELMerge::CORVELMerge() {
  m_CHelper.Info(u"%s", std::u16string(90, u'-'));
  m_CHelper.Info(u"CORVELMerge::CORVELMerge() -> [%u]", this);
  m_CHelper.ReadProductStrings();
}

// Covers a client that released the object without UnInitEngine. The producers go while the helper
// they work with still exists.
CORVELMerge::~CORVELMerge() {
  if (producers_) m_CHelper.Info(u"Call UnInitEngine from destructor");
  producers_.reset();
  m_CHelper.Info(u"CORVELMerge::~CORVELMerge() -> [%u]", this);
}

// The line about success is written only if the body returns; an exception passes over it to
// Guard.
HRESULT CORVELMerge::Method(const char16_t* name, const std::function<void()>& body) const {
  return m_CHelper.Guard([&] {
    m_CHelper.Info(u"%s called.", name);
    body();
    m_CHelper.Info(u"%s succeeded.", name);
  });
}

// The pointer is tested before the type is read through it. Null gives E_POINTER, another type
// E_INVALIDARG.
void CORVELMerge::Require(const VARIANT* argument, VARTYPE type, const char16_t* name) const {
  if (!argument) m_CHelper.Fail(text::Format(u"%s : invalid pointer.", name), E_POINTER);
  if (argument->vt != type) m_CHelper.Fail(text::Format(u"%s : invalid argument.", name), E_INVALIDARG);
}

// The database path is ignored; only the product number counts.
HRESULT CORVELMerge::InitEngine(VARIANT*, VARIANT* vtProdID) {
  return Method(u"IORVELMerge::InitEngine", [&] {
    // Opening a section again does nothing, so this may come before the test for a second
    // initialization. If a later check fails, the sections stay open and the next attempt uses
    // them.
    m_CHelper.OpenSection(CHelper::kReportStrings);
    m_CHelper.OpenSection(CHelper::kRuleNames);
    if (producers_) m_CHelper.Fail(u"Reporting Engine already initialized. Call UnInitEngine before reinitializing.");
    Require(vtProdID, VT_UINT, u"vtProdID");
    m_CHelper.Info(u"Initializing for Product ID : [%u]", vtProdID->uintVal);
    if (vtProdID->uintVal != kReportProduct) {
      m_CHelper.Fail(text::Format(u"Invalid product ID : [%u]", vtProdID->uintVal));
    }
    // Reached only after all checks, so a failed call leaves the engine uninitialized.
    producers_.emplace(Services{m_CHelper, config_, domains_});
    was_initialized_ = true;
  });
}

// A second call in a row fails. The string tables remain open until the object is destroyed.
HRESULT CORVELMerge::UnInitEngine() {
  return Method(u"IORVELMerge::UnInitEngine", [&] {
    if (!producers_) m_CHelper.Fail(kNotInitialized);
    producers_.reset();
  });
}

HRESULT CORVELMerge::SetProgressCallbackFunc(VARIANT* vtProgressFunc) {
  return Method(u"IORVELMerge::SetProgressCallbackFunc", [&] {
    Require(vtProgressFunc, VT_UI4, u"vtProgressFunc");
    // The argument holds a 32-bit number, not the pointer itself; GetHandle finds the pointer that
    // belongs to it. Null is refused, so a callback can be replaced but not removed here.
    void* const callback = com::GetHandle(vtProgressFunc->ulVal);
    if (!callback) m_CHelper.Fail(u"vtProgressFunc : Progress callback function pointer is null.", E_POINTER);
    m_CHelper.set_progress(reinterpret_cast<ReportProgress*>(callback));
    m_CHelper.Info(u"Progress callback function address = [%u]", vtProgressFunc->ulVal);
  });
}

HRESULT CORVELMerge::DataAvailable(VARIANT* vtIsDataAvailable) {
  constexpr std::pair<const char16_t*, const char16_t*> kTables[] = {
      {u"Inbound", u"log_in"}, {u"Outbound", u"log_out"}, {u"Anti-spam", u"log_as"}};
  return Method(u"IORVELMerge::DataAvailable", [&] {
    Require(vtIsDataAvailable, VT_BOOL, u"vtIsDataAvailable");
    if (!producers_) m_CHelper.Fail(kNotInitialized);
    // Set before the first query, so the caller reads false if one of them fails.
    vtIsDataAvailable->boolVal = 0;
    const Records records(m_CHelper, u"Cannot create IDatalogAcquire instance for inbound table.");
    bool has_data = false;
    for (const auto& [in_log, table] : kTables) {
      // One row is enough to know that a table has data. The loop does not stop at the first hit,
      // so all three tables are queried.
      if (records.QueryTable(in_log, text::Format(u"SELECT TOP 1 * FROM %s", table))) has_data = true;
    }
    if (!has_data) m_CHelper.Error(u"Inbound, Outbound and Antispam tables are all empty.");
    vtIsDataAvailable->boolVal = has_data;
  });
}

// Checks the engine first, then the argument, then each field, and stops at the first fault. The
// result refers to the caller's own structure, which must outlive the report because Run writes to
// it.
ReportParams& CORVELMerge::CheckedRequest(const Report& report, const VARIANT* vtParams) const {
  if (!was_initialized_) m_CHelper.Fail(u"Engine not initialized.");
  if (!producers_) m_CHelper.Fail(u"Engine not initialized for this product - Current Product ID = [0].");
  Require(vtParams, VT_UI4, u"vtParams");
  auto* const request = static_cast<ReportParams*>(com::GetHandle(vtParams->ulVal));
  if (!request) m_CHelper.Fail(u"vtParams : Parameter structure pointer is null.", E_POINTER);

  // The message is formatted only when the condition fails.
  const auto require = [&](bool holds, const char16_t* otherwise, auto... values) {
    if (!holds) m_CHelper.Fail(text::Format(otherwise, values...), E_INVALIDARG);
  };
  require(!request->_bsFilename.empty(), u"_bsFilename : invalid argument. Zero length.");
  require(Holds(report.sort_keys, request->uiSortBy), u"uiSortBy : invalid sorting specified. [%u]", request->uiSortBy);
  require(request->uiOutput == kReportAsHtml || request->uiOutput == kReportAsCsv,
          u"uiOutput : invalid output type %s.", report.is_about_spam ? u"specified" : u"specifed");
  // Equal dates are accepted.
  require(request->StartDate <= request->EndDate, u"StartDate : [%f]\nEndDate : [%f]\nInvalid date range.",
          request->StartDate, request->EndDate);
  require(Holds(report.limits | Only(kNoLimit), request->uiLimitOn), u"uiLimitOn : invalid uiLimitOn specified.");
  return *request;
}

// Checks the request, produces the data, then has FinishReport write the output, with progress
// messages between the stages. `data` lives outside the body because the last line must know
// whether there was any.
HRESULT CORVELMerge::Run(const Report& report, const VARIANT* vtParams) {
  XmlFile data;
  const HRESULT result = Method(report.method, [&] {
    m_CHelper.Progress(601);
    ReportParams& request = CheckedRequest(report, vtParams);
    m_CHelper.Progress(602, 5);
    m_CHelper.Progress(603);
    // The quotes in the filter are doubled here, once, so a producer must not double them again.
    const Selection selection = {CHelper::EscapeQuotes(request._bsFilter), request.StartDate, request.EndDate};
    data = report.produce(*producers_, {selection, request.i64LimitLevel, request.uiLimitOn});
    // Thrown directly rather than through Fail, so that an empty spam report is not logged as an
    // error. The caller gets E_FAIL with this reason.
    if (!data && report.is_about_spam) throw Failure{kNothingToReport};
    m_CHelper.Progress(604, 10);
    m_CHelper.Progress(605);
    // Clears a value left in the structure by an earlier report, even if there is no data this
    // time.
    request.uiSplitForced = 0;
    // Leaves the body normally, so Method counts it as a success; output and the last progress
    // message are skipped.
    if (!data) return m_CHelper.Error(u"XML file not found [%S]", TemporaryFolder());
    FinishReport(m_CHelper, *data, report.template_name, &request);
    m_CHelper.Progress(606, 5);
  });
  // A traffic report without data still returns S_OK, but with a reason as error information, by
  // which the caller can tell it from a finished report.
  return SUCCEEDED(result) && !data ? com::Fail(S_OK, kNothingToReport, report.method) : result;
}

// The three exported functions below all work from this table, so a new class needs only an entry
// here. "Apartment" means that COM calls an object only on the thread of the apartment it was
// created in, so the class keeps its state without locks.
const com::ClassEntry kClasses[] = {{CLSID_ORVELMerge, u"ORVELMerge Class", u"MERGE.ORVELMerge.1", u"MERGE.ORVELMerge",
                                     com::CreateUnknown<CORVELMerge>, nullptr, u"Apartment"}};

}  // namespace
}  // namespace reports

extern "C" PLATFORM_API HRESULT DllGetClassObject(const CLSID& id, const IID& interface_id, void** object) {
  return com::GetClassObject(reports::kClasses, id, interface_id, object);
}

extern "C" PLATFORM_API HRESULT DllRegisterServer() {
  return com::RegisterClasses(reports::kClasses, u"reports.dll");
}

extern "C" PLATFORM_API HRESULT DllUnregisterServer() {
  com::UnregisterClasses(reports::kClasses);
  return S_OK;
}
