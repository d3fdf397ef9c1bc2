/*
 * Turns the numbers from CGetTotals into digest XML. Both public methods first open the string
 * table for the labels, then ask for the totals of the period in options_ and build text under
 * helper_.Guard, which turns exceptions into HRESULTs. The administrator's element is the common
 * body alone. A user's element puts the address before it and, if asked for, the list of spam
 * mails after it. In a user run, one failing user does not stop the others.
 */
#include "reports/digest/digest.h"

#include "outside/scanfw/actions.h"
#include "platform/com/described.h"
#include "platform/system/clock.h"
#include "platform/xml/escape.h"
#include "reports/digest/addresses.h"

namespace reports {
namespace {

constexpr size_t kLongestAddress = 254;
constexpr DWORD kPauseBetweenUsers = 100;
// Written for a mail whose module number IsModule rejects.
constexpr int kCategoryOfOthers = 3;
// The order of the FILTER elements. The labels in HEADERS follow kModules instead.
constexpr ModuleId kOrderOfFilters[] = {kKc,         kHc,    kBlwl,        kBm,         kDnsbl,   kSpf,
                                        kCheckUsers, kSurbl, kFirstSender, kPhishCheck, kScorvan, kGreylist};

// What became of a mail, for its recipient. Of several the first counts.
constexpr struct {
  // A row may hold several bits, and one of them in common with the mail's action is enough.
  DWORD actions;
  const char* outcome;
} kOutcomes[] = {
    {QLS_ACTION_MOVE_TO_QUARANTINE, "quarantined"},
    {QLS_ACTION_DELETE, "not delivered"},
    {QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER | QLS_ACTION_MOVE_TO_JUNK, "moved"},
    {QLS_ACTION_FORWARD_EMAIL, "forwarded"},
    {QLS_ACTION_SAVE_TO_FOLDER, "saved"},
    {QLS_ACTION_TAG_SUBJECT | QLS_ACTION_ADD_BLOCK_REPORT, "tagged"},
};

// The order of the rows decides: an action with both the delete and the quarantine bit gives
// "quarantined". An action with no listed bit, such as 0, gives "delivered".
const char* OutcomeOf(LONGLONG action) {
  const auto found = std::ranges::find_if(kOutcomes, [&](const auto& row) { return (action & row.actions) != 0; });
  return found == std::end(kOutcomes) ? "delivered" : found->outcome;
}

}  // namespace

CDigest::CDigest(const DigestOptions& options) : options_(options) {
  helper_.Info(u"----- CDigest constructor -----");
}

// Without the string table the labels stay empty.
void CDigest::LoadVeskLibrary() {
  helper_.Info(u"CDigest::LoadVeskLibrary called.");
  // Guard keeps a failure from reaching the caller, so the digest goes on.
  const HRESULT result = helper_.Guard([&] { helper_.OpenSection(CHelper::kReportStrings); });
  if (SUCCEEDED(result)) helper_.Info(u"CDigest::LoadVeskLibrary succeeded.");
}

// The string is assigned only after the whole body has been built, so on failure it keeps its old
// content.
HRESULT CDigest::GetAdminInfo(std::u16string* xml) {
  LoadVeskLibrary();
  const HRESULT result = helper_.Guard([&] {
    const DayTotals totals = CGetTotals().GetDigestTotals(options_.StartDate, options_.EndDate, u"", nullptr);
    *xml = u"<RECIPIENT type=\"admin\">" + CommonBody(totals) + u"\n</RECIPIENT>";
  });
  if (FAILED(result)) helper_.Info(u"GetDigestTotals failed (1)...");
  return result;
}

HRESULT CDigest::GetUserInfo(std::u16string_view recipients, std::u16string* xml) {
  xml->clear();
  helper_.Info(u"GetUserInfo()...");
  // Failing inside Guard gives the caller a reason as well as a code.
  if (recipients.empty()) return helper_.Guard([&] { helper_.Fail(u"Users list is empty ..."); });
  helper_.Info(u"Extracting user list ...");
  std::vector<std::u16string_view> users = SplitAddresses(recipients);
  // A list of semicolons alone has no parts, so its whole text counts as one address. This comes
  // before the quoted names are dropped: a list of only those leaves no users, and the call
  // succeeds with empty XML.
  if (users.empty()) users = {recipients};
  std::erase_if(users, BeginsWithQuote);
  helper_.Info(u"Total of <%d> users need to be processed.", users.size());

  LoadVeskLibrary();
  CGetTotals totals;
  std::optional<Failure> failure;
  for (size_t i = 0; i < users.size(); ++i) {
    if (i > 0) sys::Sleep(kPauseBetweenUsers);
    const std::u16string_view address = users[i].substr(0, kLongestAddress);
    helper_.Info(u"Processing user %d: <%s>...", i + 1, address);
    // The element is appended only once complete, so a failing user adds nothing.
    if (SUCCEEDED(helper_.Guard([&] { *xml += UserElement(&totals, address); }))) continue;
    // Taken at once, because the next Guard clears the error information. If several users fail,
    // the last reason is kept.
    failure = {com::TakeDescription()};
    helper_.Info(u"GetDigestTotals failed ...");
  }
  helper_.Info(u"User digest data complete [%d] ...", failure ? 1 : 0);
  // Reports the kept failure after all users have had their turn. The elements of the others stay
  // in the string.
  return helper_.Guard([&] {
    if (failure) throw *failure;
  });
}

// Without bPrintSpamList a null pointer goes to GetDigestTotals, so no mails are collected.
std::u16string CDigest::UserElement(CGetTotals* totals, std::u16string_view address) const {
  std::vector<SpamItem> spam;
  const DayTotals sum =
      totals->GetDigestTotals(options_.StartDate, options_.EndDate, address, options_.bPrintSpamList ? &spam : nullptr);
  std::u16string element =
      u"<RECIPIENT type=\"user\">\n<ADDRESS>" + xml::CData(address) + u"</ADDRESS>\n" + CommonBody(sum);
  if (!options_.bPrintSpamList) {
    helper_.Info(u"Skipping spam message listing");
  } else if (spam.empty()) {
    helper_.Info(u"GetSpamList() returned an empty spam message list");
  } else {
    helper_.Info(u"SpamList array size=<%d>", spam.size());
    element += SpamList(spam);
  }
  return element + u"\n</RECIPIENT>";
}

// The labels are written in any case; totals and filters depend on their options.
std::u16string CDigest::CommonBody(const DayTotals& totals) const {
  helper_.Info(u"Writing the common body...");
  const auto label = [&](const char* tag, const char16_t* id) {
    return text::Format(u"\n\t\t<%S>%s</%S>", tag, xml::Escape(helper_.Label(id)), tag);
  };
  std::u16string body = u"\t<HEADERS>" + label("PROCESSED", u"total_processed") + label("SPAM", u"total_spam");
  for (const Module& module : kModules) body += label(module.tag, module.label);
  body += u"\n\t</HEADERS>\n";

  if (options_.bPrintTotals) {
    body += text::Format(
        u"<TOTALS>\t<PROCESSED>%I64d</PROCESSED>\n<SPAM>%I64d</SPAM>\n<SPAMPRCNT>%.2f</SPAMPRCNT>\n</TOTALS>\n",
        totals.processed, totals.spam, totals.Percentage());
  }
  if (options_.bPrintSpamDist) {
    helper_.Info(u"Writing the spam distribution per module...");
    body += u"<FILTERS>\n";
    for (const ModuleId id : kOrderOfFilters) {
      body += text::Format(u"\t<FILTER name=\"%S\" category=\"%d\">%I64d</FILTER>\n", ModuleOf(id).tag,
                           ModuleOf(id).category, totals.Of(id));
    }
    body += u"</FILTERS>";
  }
  return body;
}

std::u16string CDigest::SpamList(const std::vector<SpamItem>& items) const {
  helper_.Info(u"Writing the spam list...");
  std::u16string list = u"\t<SPAMLIST>\n";
  for (const SpamItem& item : items) {
    // An item without a date gets no MAIL element.
    if (item.date == 0) continue;
    // The date stands in an attribute and is escaped; sender and subject are element text and go
    // into CDATA. ModuleOf is asked only about numbers that IsModule accepts.
    list += text::Format(
        u"\t\t<MAIL date=\"%s\" category=\"%d\" outcome=\"%S\">\n<SENDER>%s</SENDER>\n"
        u"<SUBJECT>%s</SUBJECT>\n</MAIL>\n",
        xml::Escape(CHelper::FormatMoment(item.date)),
        IsModule(item.module) ? ModuleOf(item.module).category : kCategoryOfOthers, OutcomeOf(item.action),
        xml::CData(item.sender), xml::CData(item.subject));
  }
  return list + u"\t</SPAMLIST>\n";
}

}  // namespace reports
