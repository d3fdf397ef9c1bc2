/*
 * Turns the reporting engine's records of one period into mails and hands them to the pickup
 * submitter. SendToAdministrator and SendToUser fetch XML from the engine, Send transforms it with
 * the stylesheets into a MIME message, Addressed puts the address fields in front, and Submit
 * passes the result on. Failures leave as exceptions, and MustWait among them tells the caller
 * that the other recipients have to wait too. The free functions ask the same engine for lists of
 * users.
 */
#include "outside/attendant/digest_mail.h"

#include "mime/mimeobj/library.h"
#include "msgobjects/valuebag/valuebag.h"
#include "mta/bag.h"
#include "outside/scanfw/pickup.h"
#include "platform/com/activation.h"
#include "platform/com/described.h"
#include "platform/com/stream.h"
#include "platform/system/bare_guid.h"
#include "platform/system/clock.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/text/convert.h"
#include "platform/text/mail_date.h"
#include "reports/digest/addresses.h"
#include "reports/reports.h"

namespace attendant {
namespace {

constexpr double kSecond = 1.0 / 86400;

std::string StylesheetPath(const char* name) {
  return sys::JoinPath(sys::JoinPath(sys::InstallationFolder(), reports::kTemplatesFolder), name);
}

// Records have whole seconds, a query's dates are exact to 0.09 s, and its end gains 0.95 s. So no record is in two
// digests, or in none. The totals always come: they tell whether a user had spam.
DigestOptions OptionsFor(Period period, bool has_list, bool has_distribution) {
  // A period from 10:00:00 to 11:00:00 is asked for as 09:59:59.5 to 10:59:59, which the engine
  // extends to 10:59:59.95. A record of 10:59:59 is thus in this digest and one of 11:00:00 in the
  // next.
  return {.StartDate = ToOleDate(period.start) - kSecond / 2,
          .EndDate = ToOleDate(period.end) - kSecond,
          .bPrintSpamList = has_list,
          .bPrintSpamDist = has_distribution,
          .bPrintTotals = true};
}

// Lets the engine fill `data`, which comes by value so that a caller can preset fields such as the
// recipient. The added root element makes one document of whatever number of elements the engine
// returns, and the XPath in SendToUser starts from it.
template <class Data>
xml::Document Fetch(HRESULT (*get)(const DigestOptions*, Data*), LONG (*free)(Data*), const DigestOptions& options,
                    Data data) {
  com::CheckDescribed(get(&options, &data));
  // Created after the check, so that only what a successful call has filled is freed, and that
  // after the text has been copied.
  const std::unique_ptr<Data, LONG (*)(Data*)> owner(&data, free);
  return xml::Document::FromText("<DIGEST>" + text::ToUtf8(text::View(data.xmlData)) + "</DIGEST>");
}

std::u16string DayOf(Moment moment) {
  return text::FormatDateForUser(text::FromOleDate(ToOleDate(moment)));
}

std::u16string Shown(Moment moment) {
  return DayOf(moment) + u' ' + text::FormatTimeForUser(text::FromOleDate(ToOleDate(moment)));
}

void Fill(IMimeEntity& part, const char16_t* subtype, std::string_view content) {
  com::Check(part.SetHeader("Content-Type", text::Format(u"text/%s; charset=\"utf-8\"", subtype).c_str()));
  com::Check(part.SetHeader("Content-Transfer-Encoding", u"base64"));
  std::string lines;
  // Lines in a mail end in CR LF. The content must come with bare line feeds, since a CR already
  // in front of one would be doubled.
  for (const char c : content) {
    if (c == '\n') lines += '\r';
    lines += c;
  }
  com::Ptr<IUnknown> body;
  com::Check(part.GetData(body.Out()));
  com::Check(com::WriteAll(&*body.As<IStream>(), lines));
}

void AddAlternative(IMimeEntity& mail, const char16_t* subtype, std::string_view content) {
  com::Ptr<IMimeEntity> part;
  com::Check(mail.AddBodyPart(nullptr, part.Out()));
  Fill(*part, subtype, content);
}

std::u16string UniqueWord() {
  return sys::BareGuidText(sys::NewGuid());
}

// The fields with addresses are put in front as they are: the library would make encoded words of what is not ASCII.
com::Ptr<IStream> Addressed(IMimeMessage& message, const std::u16string& own_domain, const std::u16string& address) {
  const com::Ptr<IStream> saved = com::NewMemoryStream();
  com::Check(message.Save(saved.get(), VARIANT_FALSE));
  std::string rest;
  com::Check(com::ReadAll(saved.get(), &rest));
  // Send sets none of these three fields. The block ends with a single line break, so the saved
  // fields continue the same header; an empty line here would turn them into body text.
  const std::u16string fields = text::Format(u"From: postmaster@%s\r\nTo: %s\r\nMessage-ID: <%s@%s>\r\n", own_domain,
                                             address, UniqueWord(), own_domain);
  return com::NewMemoryStream(text::ToUtf8(fields) + rest);
}

// With the null sender, and unscanned: a list of spam subjects would be taken for spam.
void Submit(const com::Ptr<IStream>& mail, const std::u16string& address) {
  com::Ptr<IPropertyBag> bag;
  com::Check(CreatePropertyHolder(bag.Out()));
  com::Check(WriteProperty(bag.get(), PSM_PROP_CONFIG_REG_ROOT, com::Variant(sys::ProductKey())));
  com::Check(WriteProperty(bag.get(), PSM_PROP_RECIPIENTS_RECEIVERS, com::Variant(address)));
  com::Check(WriteProperty(bag.get(), PSM_PROP_OPERATIONS_ADD_SKIP_QL, com::Variant(1)));
  const com::Ptr<IPickupSubmitter> submitter = com::Create<IPickupSubmitter>(CLSID_PickupSubmitter);
  com::Check(submitter->Init(bag.get()));
  const HRESULT result = submitter->SubmitPickupStreamEx(bag.get(), mail.get());
  // MustWait ends the whole run in SendToUsers, while E_INVALIDARG goes on to the Check below and
  // costs only this address its mail.
  if (FAILED(result) && result != E_INVALIDARG) throw MustWait(result);  // else the address is refused
  com::Check(result);
}

std::vector<std::u16string> TakeList(char16_t* addresses) {
  const std::unique_ptr<char16_t, void (*)(char16_t*)> list(addresses, FreeUserList);
  // A null list alone means that there are no users; together with an error description it means
  // that the call failed.
  if (const std::u16string reason = com::TakeDescription(); !list && !reason.empty()) throw _com_error(E_FAIL, reason);
  // The pieces are views into the engine's memory, so the return copies them into strings before
  // the list is freed.
  const std::vector<std::u16string_view> users = reports::SplitAddresses(text::View(list.get()));
  return {users.begin(), users.end()};
}

}  // namespace

DigestMailer::DigestMailer(const DigestSettings& settings, Period period, const std::u16string& own_domain)
    : settings_(settings),
      period_(period),
      own_domain_(own_domain),
      text_(StylesheetPath("digest_text.xsl")),
      html_(StylesheetPath("digest_html.xsl")) {}

// There is no test for spam here, unlike in SendToUser: the administrator gets a mail for a quiet
// period too.
void DigestMailer::SendToAdministrator(const std::u16string& address) const {
  const DigestOptions options = OptionsFor(period_, false, settings_.has_distribution);
  Send(Fetch(GetAdminDigestXML, FreeAdminDigestData, options, {}), address, u"Spam digest for all recipients");
}

bool DigestMailer::SendToUser(const std::u16string& address) const {
  const DigestOptions options = OptionsFor(period_, settings_.has_list, settings_.has_distribution);
  const xml::Document digest = Fetch(GetUserDigestXML, FreeUserDigestData, options, {.recipient = address.c_str()});
  // In XPath a missing TOTALS compares as false, so a user without records gets no mail either.
  if (digest.Evaluate("/DIGEST/RECIPIENT/TOTALS/SPAM > 0") != "true") return false;
  Send(digest, address, u"Your spam digest");
  return true;
}

void DigestMailer::Send(const xml::Document& digest, const std::u16string& address, const char16_t* title) const {
  const MimeLibrary library;
  const com::Ptr<IMimeMessage> message = library.NewMessage();
  const com::Ptr<IMimeEntity> mail = message.As<IMimeEntity>();
  const std::pair<const char*, std::u16string> fields[] = {
      {"Subject", text::Format(u"%s, %s", title, DayOf(period_.end))},
      {"Date", text::FromUtf8(text::MailDate(sys::Now()))},
      {"Auto-Submitted", u"auto-generated"},
      {"MIME-Version", u"1.0"}};
  for (const auto& [name, value] : fields) com::Check(mail->SetHeader(name, value.c_str()));

  // OptionsFor requests the totals in any case, so has_totals matters to the stylesheets alone.
  const xml::Parameters parameters = {{"period", text::ToUtf8(Shown(period_.start) + u" to " + Shown(period_.end))},
                                      {"totals", settings_.has_totals ? "yes" : "no"}};
  if (settings_.format == DigestFormat::kPlainText) {
    Fill(*mail, u"plain", text_.Transform(digest, parameters));
  } else {
    // The parts of multipart/alternative go from the plainest to the best, and a reader shows the
    // last one it can handle. HTML must therefore come second.
    com::Check(mail->SetHeader("Content-Type", (u"multipart/alternative; boundary=\"" + UniqueWord() + u"\"").c_str()));
    AddAlternative(*mail, u"plain", text_.Transform(digest, parameters));
    AddAlternative(*mail, u"html", html_.Transform(digest, parameters));
  }
  Submit(Addressed(*message, own_domain_, address), address);
}

std::vector<std::u16string> UsersToAsk(DigestUsers choice, const std::u16string& listed) {
  const bool only_listed = choice == DigestUsers::kOnlyListed;
  if (only_listed && listed.empty()) return {};  // the engine would give everybody
  return TakeList(GetUserList(only_listed, listed.c_str()));
}

std::vector<std::u16string> Writers() {
  return TakeList(GetWriterList());
}

// Asks for the administrator's digest of a period without length and drops the answer. What counts
// is the exception of a failed call, by which SendToUsers tells a missing database from trouble
// with one user.
void RequireLoggingDatabase() {
  const Moment now = LocalNow();
  Fetch(GetAdminDigestXML, FreeAdminDigestData, OptionsFor({now, now}, false, false), {});
}

}  // namespace attendant
