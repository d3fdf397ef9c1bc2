/*
 * Takes a message through SPF in two passes of ProcessMessage, with the DNS work between them. The
 * first pass reads the query from the property bag, drops excluded mail and leaves an Evaluation
 * in the bag as a question. Once its Ask has run, the next pass finds it there, turns its result
 * into a verdict and writes the spam flag and the action's properties. InitMessage has to come
 * first, since it refreshes the context and decides whether the module is on. The reading methods
 * work on bag_, which ProcessMessage sets.
 */
#include "modules/spf/message.h"

#include "contentservers/infofetch/infofetch.h"
#include "modules/framework/findings.h"
#include "mta/bag.h"
#include "mta/envelope.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/com/error.h"
#include "platform/text/convert.h"

namespace spf {
namespace {

constexpr LONG kPluginId = 6;
constexpr char kTested[] = "SPF tested. [%s]";
constexpr char kSeparator[] = "---------------------------------------------------------";

// Owns its query and settings, so it doesn't need the CSPFMessage that made it; the log is only
// referred to and has to outlive it. The result is empty until Ask has run, and stays so when
// Evaluate can't read the IP.
struct Evaluation final : framework::Questions {
  Evaluation(Query its_query, LookupSettings its_settings, const Log& its_log)
      : query(std::move(its_query)), settings(std::move(its_settings)), log(its_log) {}
  void Ask() override { result = Evaluate(query, settings, log); }

  const Query query;
  const LookupSettings settings;
  const Log& log;
  std::optional<Result> result;
};

}  // namespace

HRESULT CSPFMessage::InitMessage(const VARIANT* channels, DWORD flags, IPropertyBag* bag) {
  log_.Info("InitMessage (0x%X)", this);
  const std::u16string id = bag ? ::ReadText(bag, ORVEL_MTAMSGPROPS_MESSAGE_ID) : u"";
  log_.Info(kSeparator);
  log_.Info("Message ID: %S", id.empty() ? u"N\\A" : id.c_str());
  log_.Info(kSeparator);
  if (flags & kModuleRefresh || context_.needs_refresh()) {
    log_.Info("Refresh Context");
    if (const HRESULT result = context_.RefreshContext(channels); FAILED(result)) return result;
  }
  // Comes after the refresh, so that new settings count for this message. The later steps call
  // settings() without asking has_settings() again and rely on is_on_ for that.
  is_on_ = context_.core().has_settings() && context_.core().settings().rejection_level != 0;
  if (!is_on_) log_.Info("Rejection level set to NEVER - switching processing off");
  return S_OK;
}

DWORD CSPFMessage::ProcessMessage(IPropertyBag* bag) {
  log_.Info("ProcessMessage (0x%X)", this);
  if (!is_on_ || !bag) {
    is_on_ ? log_.Error("NULL property bag.") : log_.Info("ProcessMessage Exiting, rejection level set to never ");
    return 0;
  }
  bag_ = bag;
  std::optional<Result> verdict;
  try {
    if (const auto* const evaluation = framework::FindingsIn<Evaluation>(bag)) {
      // The verdict is set before its properties are written. If WriteVerdict throws, the error is
      // logged and the mail is still flagged and stopped.
      verdict = VerdictOf(evaluation->result);
      if (verdict) WriteVerdict(*verdict);
    } else {
      std::optional<Query> query = ReadQuery();
      if (!query) return 0;
      if (!IsExcluded(&*query)) {
        const LookupSettings& settings = context_.core().settings().lookups;
        // Returns 0 without writing the spam flag, as nothing is decided yet. Excluded mail skips
        // this and gets the flag as false below.
        return framework::LeaveQuestions(bag, com::Make<Evaluation>(std::move(*query), settings, log_)), 0;
      }
    }
  } catch (const _com_error& error) {
    log_.Error("processMessage COM exception 0x%X [%S]", error.Error(), error.Description());
  } catch (const std::exception&) {
    log_.Error("processMessage general exception %d", sys::LastError());
  }
  log_.Info("writing SpamFlag: %d", verdict ? VARIANT_TRUE : VARIANT_FALSE);
  WriteProperty(bag_, ORVEL_ASEMSGPROPS_SPAM, com::Variant(verdict.has_value()));
  return verdict ? DWORD(kModuleStop) : 0;
}

std::optional<Query> CSPFMessage::ReadQuery() const {
  Query query;
  // AddHelo compares the IP and looks at the sender, so both have to be read before it. The first
  // part that can't be read ends the check, and ProcessMessage then leaves the spam flag
  // unwritten.
  if (!GetSMTPRecips(&query) || !ReadClient(&query) || !ReadSender(&query)) return std::nullopt;
  AddHelo(&query);
  return query;
}

bool CSPFMessage::GetSMTPRecips(Query* query) const {
  log_.Info("Getting SMTP recipients");
  com::Variant list;
  HRESULT result = bag_->Read(ORVEL_MTASMTP_RecipientList, &list, nullptr);
  if (FAILED(result)) {
    log_.Error("GetSMTPRecips FAILED pBag->Read( ORVEL_MTASMTP_RecipientList) (0x%x)", result);
  } else {
    result = ReadRecipients(list, &query->recipients);
    if (FAILED(result)) log_.Error("GetSMTPRecips GENERAL EXCEPTION");
    // Empty entries are dropped after the list was read, so a list with nothing else in it still
    // succeeds, with 0 recipients.
    std::erase(query->recipients, text::Address());
  }
  FAILED(result) ? log_.Error("Failed to get SMTP recipients")
                 : log_.Info("SMTP Recipients [%ld]", query->recipients.size());
  return SUCCEEDED(result);
}

bool CSPFMessage::ReadClient(Query* query) const {
  // The retriever's IP comes first. No retriever, a failed call and an empty text all lead to the
  // connection's own IP below, and on that path a HELO property that can't be read fails the whole
  // read.
  query->ip = AskRetriever().value_or("");
  if (!query->ip.empty()) return true;
  log_.Info("Getting IP from ASE");
  if (!ReadText(ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, "CONNECTION_SERVER_IP_ADDRESS", &query->ip))
    return false;
  log_.Info("Getting HELO");
  return ReadText(ORVEL_MTAMSGPROPS_HELO_DOMAIN, "HELO_DOMAIN", &query->helo);
}

// Records can ask for the HELO name. It is that of the connection, and so says nothing about another server that the
// Received lines name. A bounce would be judged by it.
void CSPFMessage::AddHelo(Query* query) const {
  const auto read = [this](const char16_t* property) { return text::ToAnsi(::ReadText(bag_, property)); };
  if (query->sender.empty() || read(ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS) != query->ip) return;
  query->helo = read(ORVEL_MTAMSGPROPS_HELO_DOMAIN);
}

// Replaces *text even when the read fails, so callers have to go by the return value. The name is
// for the log alone.
bool CSPFMessage::ReadText(const char16_t* property, const char* name, std::string* text) const {
  com::Variant value;
  const HRESULT result = bag_->Read(property, &value, nullptr);
  if (FAILED(result)) log_.Info("ORVEL_MTAMSGPROPS_%s is not available (0x%X)", name, result);
  *text = text::ToAnsi(value.Text());
  return SUCCEEDED(result);
}

std::optional<std::string> CSPFMessage::AskRetriever() const {
  com::Variant value;
  if (const HRESULT result = bag_->Read(ORVEL_MTA_InfoRetriever, &value, nullptr); FAILED(result)) {
    log_.Error("Failed to Email InfoRetriever from Propertybag (%#x)", result);
    return std::nullopt;
  }
  log_.Info("Successfully retrieved Email InfoRetriever from Propertybag");
  const com::Ptr<IInfoRetriever> retriever = value.Object<IInfoRetriever>();
  if (!retriever) {
    log_.Error("Failed QI IID_IInfoRetriever (%#x)", E_NOINTERFACE);
    return std::nullopt;
  }
  log_.Info("Getting connecting IP from InfoRetiever");
  // Anything but S_OK counts as no IP, even another success code such as S_FALSE.
  if (retriever->GetProp(infofetch::kGetConnectingIp, value.Out()) != S_OK) {
    log_.Info("Failed while Getting connecting IP from InfoRetriever");
    return std::nullopt;
  }
  log_.Info("Non-gateway machine: %S", value.Text());
  return text::ToAnsi(value.Text());
}

bool CSPFMessage::ReadSender(Query* query) const {
  log_.Info("Getting Sender email ...");
  com::Variant pair;
  if (const HRESULT result = bag_->Read(ORVEL_MTASMTP_SenderEmailAddress, &pair, nullptr); FAILED(result)) {
    log_.Info("ORVEL_MTASMTP_SenderEmailAddress is not available (0x%X)", result);
    return false;
  }
  text::Address sender;
  // The :: picks the free function, which this method's name would hide. A sender that is there
  // but can't be read becomes "postmaster", without a domain, and the check goes on; a missing
  // property ended it above.
  if (const HRESULT result = ::ReadSender(pair, &sender); FAILED(result)) {
    log_.Error("Failed to extract ORVEL_MTASMTP_SenderEmailAddress from variant using postmaster. (0x%X)", result);
    sender = text::Address(u"postmaster");
  }
  query->sender = sender.utf8();
  log_.Info("Getting Sender email ... ok [%s]", query->sender);
  return true;
}

bool CSPFMessage::IsSenderExcluded(const std::string& sender) const {
  if (!context_.core().settings().excludes_addresses) return false;
  log_.Info("Checking sender against whitelist ...");
  if (!context_.IsSenderExcluded(text::Address(sender))) return false;
  log_.Info("Sender is whitelisted, setting SpamFlag and exiting [%d]", VARIANT_FALSE);
  return true;
}

bool CSPFMessage::IsExcluded(Query* query) const {
  if (IsSenderExcluded(query->sender)) return true;
  // The sender's own exclusion is tested on the real address, before test values can replace it.
  // The core's exclusions and the evaluation afterwards both see the changed query, which is why
  // it comes in by pointer.
  context_.ApplyTestValues(query);
  log_.Info("Processing SPF. IP:%s, Helo:%s, MailFrom:%s", query->ip, query->helo, query->sender);
  if (!context_.core().IsExcluded(*query)) return false;
  log_.Info(kTested, "Not performing action");
  return true;
}

// Nothing stands both for an evaluation that failed and for a result that the settings don't act
// on; ProcessMessage treats the two alike and flags the mail as no spam.
std::optional<Result> CSPFMessage::VerdictOf(const std::optional<Result>& result) const {
  if (!result) {
    log_.Info("SPF processing failed.");
    return std::nullopt;
  }
  const bool is_verdict = context_.core().IsVerdict(*result);
  if (is_verdict) log_.Info("performing action");
  log_.Info(kTested, is_verdict ? "Performing action" : "Not performing action");
  return is_verdict ? result : std::nullopt;
}

void CSPFMessage::WriteVerdict(Result verdict) const {
  // A failed write throws and ends WriteVerdict, so the properties after it are not written.
  // ProcessMessage catches and logs it.
  const auto write = [&](const char16_t* name, com::Variant value) { com::Check(bag_->Write(name, &value)); };
  const Reason& reason = context_.ReasonOf(verdict);
  log_.Info("Setting actions data ...");
  log_.Info("Informing ASE of spam [%d]...", kModuleStop);
  write(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, com::Variant(u"spf"));
  write(QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, com::Variant(kPluginId).As(VT_INT));
  write(QLS_ACTIONS_PROP_DATALOG_REASON_ID, com::Variant(reason.id));
  log_.Info("Setting block report to: '%S'", reason.block_report);
  write(QLS_ACTIONS_PROP_BLOCK_REPORT, com::Variant(reason.block_report));
}

}  // namespace spf
