// The custom blacklist: a content module that takes a mail for spam when the administrator has listed its sender or one
// of its recipients.
#include "modules/lists/address_list.h"
#include "platform/text/escape.h"

namespace blacklist {
namespace {

using namespace lists;

struct Reason {
  DWORD id;  // for the data log
  const char16_t* key;
  const char16_t* fallback;
};
constexpr Reason kSender = {10001, u"ids_checkmimefromblacklist", u"Message sender is in blacklist"};
constexpr Reason kRecipient = {10002, u"ids_checkmimetoblacklist", u"Message recipient is in blacklist"};

// One kind of a message's addresses, with its lines of the log.
struct Stage {
  ListType type;
  const char16_t* tag;
  const char16_t* checking;
  const char16_t* missing;
  const char16_t* skipped;

  bool is_of_sender() const { return type == kMimeFrom || type == kSmtpFrom; }
};
constexpr Stage kStages[] = {
    {kMimeTo, u"MIMERcpt", u"Checking MIME Recipients (%d)", u"MIME Recipients were not retrieved", u""},
    {kMimeFrom, u"MIMEFrom", u"Checking MIME Sender [%s]", u"MIME From header not found in message",
     u"MIME Sender check skipped (blacklisted set)"},
    {kSmtpFrom, u"SMTPFrom", u"Checking SMTP Sender [%s]", u"SMTP From header not found in message",
     u"SMTP FROM check skipped (blacklisted set)"},
    {kSmtpTo, u"SMTPRcpt", u"Checking SMTP Recipients (%d)", u"SMTP Recipients not found in message",
     u"SMTP Recipients check skipped (blacklisted set)"},
};

std::u16string DoubleQuotes(std::u16string_view address) {
  return text::Doubled(address, u"\"'");
}

class Context final : public framework::CModuleContext {
 public:
  using CModuleContext::CModuleContext;

  bool RefreshConfig() override;
  bool ProcessMessage(IPropertyBag*, VARIANT*, framework::ModuleVerdict* verdict) override;
  void ResetMessage() override { may_have_entry_.reset(); }

 private:
  void LogEntryCount();
  bool HasListed(const Stage& stage);
  bool IsSenderListed(const Stage& stage, const text::Address& sender);
  bool AreRecipientsListed(const Stage& stage, Addresses recipients);
  bool MatchWildcards(const Stage& stage, Addresses addresses) const;
  bool FindInDatabase(const Stage& stage, Addresses addresses);

  bool is_enabled_ = false;
  // For one of the message's addresses, of whatever type. Nothing until it is needed.
  std::optional<bool> may_have_entry_;
  std::vector<CPatternMatcher> wildcards_;  // by type
};

bool Context::RefreshConfig() {
  LogInfo(*this, u"Loading configuration ...");
  const bool is_enabled = db_config().IsModuleEnabled(u"checkblacklist", u"antispam2");
  LogEntryCount();
  std::vector<CPatternMatcher> wildcards(kListTypes, CPatternMatcher(CPatternMatcher::Tracing::kOn));
  const bool is_whole = ReadWildcards(*this, *QueryWildcards(*this, kBlacklist), u"CModuleContext::RefreshConfig",
                                      [&](const std::u16string& entry, ListType type) {
                                        wildcards[type].AddPattern(entry);
                                        LogInfo(*this, u"Wildcard Blacklist Entry: %s", entry);
                                      });
  if (is_whole || wildcards_.empty()) wildcards_ = std::move(wildcards);  // at the start a part is better than none
  is_enabled_ = is_enabled;
  LogInfo(*this, u"Loading configuration ...ok");
  return true;
}

void Context::LogEntryCount() {
  if (!module().logger().is_enabled()) return;
  try {
    const auto count =
        db_config().GetConnection()->Execute(text::Format(u"select count(id) as total from %s", kBlacklist));
    LogInfo(*this, u"Blacklisted Entries: %d", count->Field(u"total").Number());
  } catch (const _com_error&) {  // what is wrong with the table shows when its entries are read
  }
}

bool Context::ProcessMessage(IPropertyBag*, VARIANT*, framework::ModuleVerdict* verdict) {
  if (!is_enabled_) {
    LogWarning(*this, u"Custom Blacklist is disabled ...");
    return false;
  }
  const Reason* reason = nullptr;
  for (const Stage& stage : kStages) {
    if (reason) {
      LogInfo(*this, stage.skipped);
    } else if (HasListed(stage)) {
      reason = stage.is_of_sender() ? &kSender : &kRecipient;
    }
  }
  if (reason) *verdict = {ReportString(u"m_bwlist", reason->key, reason->fallback), reason->id};
  return reason != nullptr;
}

bool Context::HasListed(const Stage& stage) {
  switch (stage.type) {
    case kMimeTo:
      return AreRecipientsListed(stage, message().MimeRecipients());
    case kMimeFrom:
      return IsSenderListed(stage, MimeSenderOf(message()));
    case kSmtpFrom:
      return IsSenderListed(stage, SenderOf(message()));
    default:
      return AreRecipientsListed(stage, message().SmtpRecipients());
  }
}

bool Context::IsSenderListed(const Stage& stage, const text::Address& sender) {
  LogInfo(*this, stage.checking, sender.text());
  if (sender.empty()) {
    LogWarning(*this, stage.missing);
    return false;
  }
  if (MatchWildcards(stage, {&sender, 1})) return true;
  const bool is_found = FindInDatabase(stage, {&sender, 1});
  LogInfo(*this, is_found ? u"(%s) Address [%s] found in blacklist db" : u"(%s) Address [%s] not found in blacklist db",
          stage.tag, sender.text());
  return is_found;
}

bool Context::AreRecipientsListed(const Stage& stage, Addresses recipients) {
  if (recipients.empty()) {
    stage.type == kMimeTo ? LogInfo(*this, stage.missing) : LogWarning(*this, stage.missing);
    return false;
  }
  LogInfo(*this, stage.checking, recipients.size());
  if (MatchWildcards(stage, recipients)) return true;
  const bool is_found = FindInDatabase(stage, recipients);
  LogInfo(
      *this,
      is_found ? u"(%s) Recipient address found in blacklist db" : u"(%s) Recipient address not found in blacklist db",
      stage.tag);
  return is_found;
}

bool Context::MatchWildcards(const Stage& stage, Addresses addresses) const {
  const CPatternMatcher& of_both = wildcards_[stage.is_of_sender() ? kAllFrom : kAllTo];
  for (const text::Address& address : addresses) {
    if (wildcards_[stage.type].IsMatch(address.text()) || of_both.IsMatch(address.text())) {
      LogInfo(*this, u"(%s) '%s' is blacklisted by wildcard", stage.tag, address.text());
      return true;
    }
    LogInfo(*this, u"(%s) '%s' is not blacklisted by wildcards", stage.tag, address.text());
  }
  return false;
}

bool Context::FindInDatabase(const Stage& stage, Addresses addresses) {
  LogInfo(*this, u"(%s) Checking directly in db ...", stage.tag);
  if (!may_have_entry_) may_have_entry_ = MayHaveEntry(db_config(), kBlacklist, AddressesOf(message()));
  if (!*may_have_entry_) return false;
  EntryQuery query = QueryOfType(kBlacklist, stage.type);
  query.escape = DoubleQuotes;
  return HasAnyOf(db_config(), query, addresses);
}

}  // namespace
}  // namespace blacklist

const framework::ModuleForm framework::kModule = WithDashes({
    .log_name = "ase_blacklist",
    .display_name = u"Custom Blacklist Module",
    .module_id = u"blacklist",
    .plugin_id = 1,
    .takes_trials = true,
    .record = {.reason_id = VT_INT, .reason_details = VT_EMPTY},
    .message_id = u">> Message Initialization",
    .no_message_id = u">> Message Initialization",
    .informing = u"Informing ASE of SPAM [%d]...",
});

std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<blacklist::Context>(module);
}
