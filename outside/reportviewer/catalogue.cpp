/*
 * Ties the names of the command line to the engine: tables of columns with their sort keys and
 * limits, and a table of reports, each with its columns and the engine method that writes it. A
 * caller picks a Report, starts an engine and hands both to Write along with the request. Write
 * passes the request on by handle and turns the engine's answer into an Outcome or an exception.
 */
#include "outside/reportviewer/catalogue.h"

#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/com/handles.h"

namespace viewer {
namespace {

constexpr Column kAddress = {"address", kSortByEmail, kNoLimit};
constexpr Column kDate = {"date", kSortByDate, kNoLimit};
constexpr Column kReceived = {"received", kSortByInAmount, kLimitOnInAmount};
constexpr Column kReceivedSize = {"received-size", kSortByInSize, kLimitOnInSize};
constexpr Column kSent = {"sent", kSortByOutAmount, kLimitOnOutAmount};
constexpr Column kSentSize = {"sent-size", kSortByOutSize, kLimitOnOutSize};

constexpr Column kOfUsers[] = {kAddress, kReceived, kReceivedSize, kSent, kSentSize};
constexpr Column kOfDays[] = {kDate, kReceived, kReceivedSize, kSent, kSentSize};
constexpr Column kOfDomains[] = {{"domain", kSortByEmail, kNoLimit}, kReceived, kReceivedSize, kSent, kSentSize};
constexpr Column kOfReceived[] = {
    kAddress, {"mails", kSortByInAmount, kLimitOnInAmount}, {"size", kSortByInSize, kLimitOnInSize}};
// The same names as in kOfReceived, but here they lead to the keys and limits of outgoing mail.
constexpr Column kOfSent[] = {
    kAddress, {"mails", kSortByOutAmount, kLimitOnOutAmount}, {"size", kSortByOutSize, kLimitOnOutSize}};
constexpr Column kOfSpam[] = {
    kDate,
    {"processed", kSortByProcessed, kLimitOnProcessed},
    {"spam", kSortBySpam, kLimitOnSpam},
    {"percent", kSortByPercent, kLimitOnPercent},
    {"keywords", kSortByKc, kLimitOnKc},
    {"headers", kSortByHc, kLimitOnHc},
    {"blacklist", kSortByBlwl, kLimitOnBlwl},
    {"bayesian", kSortByBm, kLimitOnBm},
    {"dns-lists", kSortByDnsbl, kLimitOnDnsbl},
    {"spf", kSortBySpf, kLimitOnSpf},
    {"recipients", kSortByCheckUsers, kLimitOnCheckUsers},
    {"url-lists", kSortBySurbl, kLimitOnSurbl},
    {"phishing", kSortByPhishCheck, kLimitOnPhishCheck},
    {"scoring", kSortByScorvan, kLimitOnScorvan},
    {"greylisting", kSortByGreylist, kLimitOnGreylist},
    {"new-senders", kSortByFirstSender, kLimitOnFirstSender},
};
// The only column has no sort key, so --sort is refused for this report, while --mark works.
constexpr Column kOfRules[] = {{"mails", kNotSorted, kLimitOnRules}};

template <class Interface>
HRESULT CallOn(IORVELMerge& engine, HRESULT (Interface::*method)(VARIANT*), VARIANT* request) {
  // The methods are spread over several interfaces of the engine object, so it is asked for the
  // one that declares this method. The temporary pointer holds that interface until the call is
  // over.
  return ((*com::Ptr<IORVELMerge>(&engine).As<Interface>()).*method)(request);
}
// Makes a plain function of a method known at compile time, so that methods of different
// interfaces fit the one pointer type of Report::method.
template <auto method>
HRESULT Call(IORVELMerge& engine, VARIANT* request) {
  return CallOn(engine, method, request);
}

constexpr Report kReports[] = {
    {"spam", "day by day, how much mail came and which filter caught what", kOfSpam,
     Call<&IORVELQLASReports::DailySpam>},
    {"rules", "how often each rule of each filter hit", kOfRules, Call<&IORVELQLASReports::RulesReport>},
    {"users", "received and sent mail of each user", kOfUsers, Call<&IORVELQLReports::CompositeUserUsageStats>},
    {"days", "received and sent mail of each day", kOfDays, Call<&IORVELQLReports::CompositeDailyUsageStats>},
    {"domains", "mail from and to each other domain", kOfDomains, Call<&IORVELQLReports::CompositeDomainUsageStats>},
    {"conversations", "each user's mail, by subject", kOfUsers, Call<&IORVELQLReports::CompositeCommunications>},
    {"received", "received mail of each user", kOfReceived, Call<&IORVELQLInReports::InUserUsageStats>},
    {"received-conversations", "the same, by subject", kOfReceived, Call<&IORVELQLInReports::InCommunications>},
    {"sent", "sent mail of each user", kOfSent, Call<&IORVELQLOutReports::OutUserUsageStats>},
    {"sent-conversations", "the same, by subject", kOfSent, Call<&IORVELQLOutReports::OutCommunications>},
};

}  // namespace

std::span<const Report> Reports() {
  return kReports;
}

const Report* FindReport(std::string_view name) {
  const Report* const found = std::ranges::find(kReports, name, &Report::name);
  return found == std::end(kReports) ? nullptr : found;
}

com::Ptr<IORVELMerge> StartEngine() {
  HRESULT result = S_OK;
  com::Ptr<IORVELMerge> engine = com::Create<IORVELMerge>(CLSID_ORVELMerge, &result);
  com::Check(result);
  com::Variant product = com::Variant(kReportProduct).As(VT_UINT);
  // The engine is initialised before it is handed out, so a caller gets either a ready one or an
  // exception.
  com::CheckDescribed(engine->InitEngine(nullptr, &product));
  return engine;
}

Outcome Write(const Report& report, IORVELMerge& engine, ReportParams* request) {
  com::Variant handle(com::PutHandle(request));
  const HRESULT result = com::Guard([&] { return report.method(engine, &handle); });
  // The handle stands for the request during this one call, and goes before any of the returns and
  // the throw below.
  com::RemoveHandle(handle.ulVal);
  const std::u16string reason = com::TakeDescription();
  constexpr std::u16string_view kNoSpam = reports::kNoSpam;
  // The reason is looked at before the result, so these two answers do not throw even if the call
  // failed. If "12" follows kNoSpam in the reason, mails_without_spam becomes "12"; with nothing
  // to report it stays empty, and that is how the caller tells the two apart.
  if (reason == reports::kNothingToReport) return {};
  if (reason.starts_with(kNoSpam)) return {false, reason.substr(kNoSpam.size())};
  if (FAILED(result)) throw _com_error(result, reason);
  return {true, {}};
}

}  // namespace viewer
