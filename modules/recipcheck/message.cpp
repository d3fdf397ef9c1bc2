/*
 * Judges each mail by how many of its local recipients are unknown, and writes the outcome into
 * the property bag. ProcessMessage counts the mail server's refusals if one is configured and no
 * test file is named; otherwise it collects the local recipients, takes out mailing lists and puts
 * the rest to a Lookups object. Questions for a directory are left in the bag, and a later
 * ProcessMessage call on the same bag finds the findings there. A verdict goes to Judge, which
 * writes the spam flag; a failed look-up goes to Fail, which records the reason and leaves the
 * flag unwritten.
 */
#include "modules/recipcheck/message.h"

#include <ranges>
#include <sstream>

#include "datalog/refused_names.h"
#include "modules/framework/admin_notice.h"
#include "modules/framework/findings.h"
#include "modules/recipcheck/outage.h"
#include "mta/bag.h"
#include "mta/deeds.h"
#include "mta/envelope.h"
#include "mta/module.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "mta/trial.h"
#include "outside/scanfw/actions.h"
#include "platform/com/described.h"
#include "platform/system/file.h"
#include "platform/text/mail_address.h"

namespace recipcheck {
namespace {

constexpr char kHyphens[] = "---------------------------------------------------------";
constexpr char16_t kProduct[] = u"Quillon";
constexpr LONG kPluginId = 7;

// Holds what the look-up needs, so that it can run apart from the ProcessMessage call that made
// it. Members are initialised in the order of declaration, so users must stay before core, which
// is built from *users.
struct Lookups final : framework::Questions {
  Lookups(const CRecipientCheckContext& context, com::Ptr<IUserLookups> its_users, Recipients its_recipients,
          bool has_known)
      : users(std::move(its_users)),
        core{context.log(), *users, context.settings().threshold, !context.settings().test_file.empty(), has_known},
        recipients(std::move(its_recipients)) {}
  // A _com_error ends here as text and leaves verdict empty; ProcessMessage tells success from
  // failure by that alone.
  void Ask() override {
    try {
      verdict = core.CheckRecipients(recipients);
    } catch (const _com_error& error) {
      failure = com::ReasonOf(error);
    }
  }

  const com::Ptr<IUserLookups> users;
  const CRecipientCheckCore core;
  const Recipients recipients;
  std::optional<Verdict> verdict;
  std::u16string failure;  // why there is none
};

}  // namespace

HRESULT CRecipientCheckMessage::InitMessage(const VARIANT* channels, DWORD flags, IPropertyBag* bag) {
  log_.Info("InitMessage (0x%X)", this);
  if (!channels || channels[QLCHAN_ENGINE_ID].vt == VT_EMPTY) {
    log_.Error(channels ? "QLCHAN_ENGINE_ID is empty" : "Initmessage: Channel is empty! Fail.");
    return E_FAIL;
  }
  const DWORD engine = channels[QLCHAN_ENGINE_ID].ulVal;
  log_.Info("Engine id [%d]", engine);
  if (engine != kSourceEndOfData && bag) LogMessageId(bag);
  // A context that is not current is refreshed with each message, so settings that could not be
  // read are tried again without a signal. The result is S_OK even if that fails, because
  // ProcessMessage checks is_current() once more.
  if (flags & kModuleRefresh || !context_.is_current()) {
    log_.Info("Refresh Context");
    context_.RefreshContext(channels);
  }
  return S_OK;
}

void CRecipientCheckMessage::LogMessageId(IPropertyBag* bag) const {
  com::Variant id;
  const HRESULT read = bag->Read(ORVEL_MTAMSGPROPS_MESSAGE_ID, &id, nullptr);
  if (FAILED(read)) return log_.Error("No message ID is available(0x%X)", read);
  log_.Info(kHyphens);
  log_.Info("Message ID: %S", id.Text());
  log_.Info(kHyphens);
}

HRESULT CRecipientCheckMessage::ProcessMessage(DWORD* result, const VARIANT* channels, IPropertyBag* bag) {
  log_.Info("ProcessMessage (0x%X)", this);
  *result = 0;
  if (!bag) {
    log_.Error("NULL property bag.");
    return E_FAIL;
  }
  if (!context_.settings().is_enabled) {
    log_.Info("ProcessMessage Exiting, plug-in is disabled from the configuration");
    return S_OK;
  }
  // Findings in the bag come from the questions of an earlier call. This must precede the reading
  // of the recipients, or the same questions would be left again.
  if (const auto* const asked = framework::FindingsIn<Lookups>(bag)) {
    asked->verdict ? Judge(*asked->verdict, result, bag) : Fail(asked->failure, channels, bag);
    return S_OK;
  }
  com::Variant kinds;
  if (const HRESULT read = bag->Read(ORVEL_MTASMTP_MC_Recipients, &kinds, nullptr); FAILED(read)) {
    log_.Error("Failed to get ORVEL_MTASMTP_MC_Recipients (0x%X)", read);
    return read;
  }
  // Neither Judge nor Fail runs for such a mail, so its bag gets no spam flag.
  if (DWORD(kinds.Number()) == kNoLocalRecipients) {
    log_.Info("Message has remote recipients only, ignoring");
    return S_OK;
  }
  if (!context_.is_current()) return Fail(u"The settings cannot be read", channels, bag), S_OK;
  // A named test file takes precedence over the mail server.
  if (context_.settings().has_mail_server && context_.settings().test_file.empty()) {
    // Without the local domains IsOwn cannot tell own recipients from foreign ones, so the mail
    // then passes without a verdict.
    if (ReadLocalDomains(channels)) Judge(VerdictOfServer(bag), result, bag);
    return S_OK;
  }
  const com::Ptr<IUserLookups>& users = context_.users().lookups();
  if (!users) Fail(context_.users().failure(), channels, bag);
  if (!users || !ReadLocalDomains(channels)) return S_OK;

  log_.Info("Getting SMTP recipients");
  std::optional<Recipients> recipients = GetSmtpRecipients(bag);
  if (!recipients) {
    log_.Error("Failed to get SMTP recipients");
    return E_FAIL;
  }
  log_.Info("SMTP Recipients [%ld]", recipients->size());
  // The file is loaded after the filter for local domains, so its addresses count whatever their
  // domain.
  if (!context_.settings().test_file.empty()) LoadTestRecipients(&*recipients);
  const auto is_list = [&](const text::Address& address) { return context_.IsMailingList(address); };
  // Lists are not looked up, but the core must hear that somebody was known. With threshold 3 and
  // the recipients news (a list), x and y, two unknown ones remain; without has_lists they would
  // look like a mail in which nobody is known, and that is refused at the first.
  const bool has_lists = std::erase_if(*recipients, is_list) > 0;
  log_.Info("A.Processing Recipcheck");
  const auto lookups = com::Make<Lookups>(context_, users, std::move(*recipients), has_lists);
  // A directory may be slow to answer, so its questions wait in the bag and the verdict follows in
  // a later call. Other look-ups are made at once.
  if (users->IsDirectory()) {
    framework::LeaveQuestions(bag, lookups);
  } else {
    lookups->Ask();
    lookups->verdict ? Judge(*lookups->verdict, result, bag) : Fail(lookups->failure, channels, bag);
  }
  return S_OK;
}

// A missing recordset and a failed read are both only logged; the caller learns of them by the
// false from the last check.
bool CRecipientCheckMessage::ReadLocalDomains(const VARIANT* channels) const {
  if (context_.local_domains().are_current()) return true;
  const auto records = com::Variant(channels[QLCHAN_DOMAINS_LOCALDOMAINS]).Object<_Recordset>();
  try {
    records ? context_.local_domains().Read(records) : log_.Error("Local domains channel is empty");
  } catch (const _com_error& error) {
    log_.Error("Failed to retrieve local domains[0x%X, %S]", error.Error(), com::ReasonOf(error));
  }
  return context_.local_domains().are_current();
}

// The server that has the mailboxes knows aliases and catch-all addresses, too. Whom it has not refused exists.
Verdict CRecipientCheckMessage::VerdictOfServer(IPropertyBag* bag) const {
  const Recipients missing = GetRefusedRecipients(bag);
  // A threshold below 1 counts as 1, which also keeps most - 1 from falling below zero.
  const size_t most = size_t(std::max(context_.settings().threshold, LONG(1)));
  // The verdict names the recipient that reaches the threshold: with threshold 3 and x, y and b
  // refused, it is missing[2], which is b.
  return missing.size() < most ? Verdict() : Verdict{true, missing[most - 1].text()};
}

// Whom the service has refused already counts like the others.
std::optional<Recipients> CRecipientCheckMessage::GetSmtpRecipients(IPropertyBag* bag) const {
  const std::optional<com::Variant> list = ReadProperty(bag, ORVEL_MTASMTP_RecipientList);
  Recipients recipients;
  // Only a missing or unreadable list gives nullopt; a list without local recipients gives an
  // empty result.
  if (!list || FAILED(ReadRecipients(*list, &recipients))) return std::nullopt;
  std::erase_if(recipients, [this](const text::Address& address) { return !IsOwn(address); });
  const Recipients refused = GetRefusedRecipients(bag);
  // The refused go last, so when nobody is known, a recipient still in the list is named before
  // them.
  recipients.insert(recipients.end(), refused.begin(), refused.end());
  return recipients;
}

Recipients CRecipientCheckMessage::GetRefusedRecipients(IPropertyBag* bag) const {
  Recipients recipients;
  const std::u16string refused = ReadText(bag, ORVEL_MTAMSGPROPS_REFUSED_RECIPIENTS);
  for (const auto address : std::views::split(refused, u'\n'))
    recipients.emplace_back(std::u16string_view(address.begin(), address.end()));
  // This also drops the empty entries that a trailing or doubled newline leaves.
  std::erase_if(recipients, [this](const text::Address& address) { return !IsOwn(address); });
  return recipients;
}

// Also without a domain.
bool CRecipientCheckMessage::IsOwn(const text::Address& address) const {
  return !address.empty() && (address.domain().empty() || context_.local_domains().Has(address));
}

void CRecipientCheckMessage::LoadTestRecipients(Recipients* recipients) const {
  log_.Error("TEST FACILITY: Loading recipient file %S", context_.settings().test_file);
  const std::optional<std::string> content = sys::ReadWholeFile(text::ToUtf8(context_.settings().test_file));
  if (!content) return log_.Error("TEST FACILITY: Failed to open recipient test file using standard recipients");
  // Cleared only after a successful read, so an unreadable file leaves the recipients of the mail
  // in place.
  recipients->clear();
  std::istringstream words(*content);
  // Any white space separates addresses, so spaces, tabs and line ends may be mixed.
  for (std::string word; words >> word;) recipients->emplace_back(word);
  log_.Error("TEST FACILITY: %ld SMTP recipients loaded", recipients->size());
}

// The mail passes, and the journal says why.
void CRecipientCheckMessage::Fail(const std::u16string& reason, const VARIANT* channels, IPropertyBag* bag) const {
  log_.Info("Recipcheck processing failed.");
  WriteProperty(bag, ORVEL_MTAMSGPROPS_NOT_JUDGED, com::Variant(reason));
  // The order matters: WantsNotice starts the clock of the outage and can use up its single
  // notice, which a trial mail must not do.
  if (IsTrial(bag) || !Outage::OfProcess().WantsNotice()) return;
  // The notice counts as given from here on. A failure to send it is logged and does not change
  // what happens to the mail.
  const HRESULT told = com::Guard([&] {
    const auto administrator = ado::NewRecordset();
    administrator->Open(u"administrator", com::Variant(channels[QLCHAN_CONFIGDB_CONN]).Object<_Connection>());
    framework::Send({.address = administrator->Field(u"Object_ID").Text(),
                     .subject = context_.strings().Text(u"ids_outagesubject", kProduct),
                     .body = context_.strings().Text(u"ids_outagebody", kProduct, reason)},
                    bag, channels);
    return S_OK;
  });
  if (FAILED(told)) log_.Error("Failed to tell the administrator[0x%X]", told);
}

void CRecipientCheckMessage::Judge(const Verdict& verdict, DWORD* result, IPropertyBag* bag) const {
  // A verdict shows that the check works again, so the next failure starts a new outage.
  Outage::OfProcess().End();
  log_.Info("B.Recipcheck Processed");
  log_.Info("Recipcheck tested. [%s]", verdict.is_spam ? "Performing action" : "Not performing action");
  // Written for both outcomes, so a bag without the flag means that there was no verdict.
  const HRESULT written = WriteProperty(bag, ORVEL_ASEMSGPROPS_SPAM, com::Variant(verdict.is_spam));
  if (FAILED(written)) log_.Error("Failed to write ASEMSGPROPS_SPAM flag to the property bag[0x%X]", written);
  if (!verdict.is_spam) return;
  *result |= kModuleStop;
  WriteVerdict(bag, verdict.recipient);
}

void CRecipientCheckMessage::WriteVerdict(IPropertyBag* bag, const std::u16string& recipient) const {
  WriteProperty(bag, QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, com::Variant(kRecipientCheckId));
  WriteProperty(bag, QLS_ACTIONS_PROP_BLOCK_REPORT, com::Variant(context_.strings().Text(u"ids_spamdetected")));
  WriteProperty(bag, QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, com::Variant(kPluginId));
  WriteProperty(bag, QLS_ACTIONS_PROP_DATALOG_REASON_ID, com::Variant(datalog::kUnknownRecipient));
  WriteProperty(bag, QLS_ACTIONS_PROP_DATALOG_REASON_DETAILS, com::Variant(LONG(0)));
  // The name comes from the verdict and can be empty, as it is for a mail refused by way of a test
  // file.
  WriteProperty(bag, QLS_ACTIONS_PROP_MAIL_ALTERNATE_RECIPIENT, com::Variant(recipient));
  bag->Write(QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST, nullptr);
  bag->Write(QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST_TYPE, nullptr);
}

}  // namespace recipcheck
