// New senders: a content module that acts on mail for which the modules before it have neither vouched nor found fault.
// It goes by the marks that they left.
#include "modules/lists/address_list.h"
#include "platform/ado/look_up.h"
#include "platform/ado/odd_addresses.h"

namespace firstsender {
namespace {

constexpr DWORD kReason = 90001;  // for the data log
constexpr LONG kSenderList = 5;
constexpr char16_t kExceptions[] = u"firstsender_mimeexceptionlist";
// With more recipients than this, an entry that matches only a later one exempts nothing.
constexpr size_t kMostRecipients = 100;  // that are looked up among the exceptions

// A property that earlier modules write, with the lines of the log for one that cannot be read and one that is absent.
struct MarkName {
  const char16_t* property;
  const char16_t* unreadable;
  const char16_t* absent;
};
constexpr MarkName kWhitelisted = {ORVEL_ASEMSGPROPS_WHITELISTED,
                                   u"Cannot read Property ORVEL_ASEMSGPROPS_WHITELISTED [%#x]",
                                   u"Property ORVEL_ASEMSGPROPS_WHITELISTED not found [%#x]"};
constexpr MarkName kSpam = {ORVEL_ASEMSGPROPS_SPAM, u"Cannot read Property ORVEL_ASEMSGPROPS_SPAM [%#x]",
                            u"Property ORVEL_ASEMSGPROPS_SPAM not found [%#x]"};

// What came of reading one property. A read that fails is either absent or unreadable, and one
// that succeeds is set or not, so a mark that was read as false answers no to all three questions.
struct Mark {
  bool is_absent() const { return result == E_INVALIDARG; }
  bool is_unreadable() const { return FAILED(result) && !is_absent(); }
  // The 16 bits are compared with VARIANT_TRUE, which is -1, without a look at the variant's type.
  // A VT_BOOL of true and a VT_I2 of -1 both count as set, a VT_I2 of 1 does not.
  bool is_set() const { return SUCCEEDED(result) && value.iVal == VARIANT_TRUE; }

  HRESULT result = S_OK;
  com::Variant value;
};

// RefreshConfig fills the switches and the list of odd exceptions, and ProcessMessage reads them
// for each message. The verdict is reached by elimination: IsIncoming, IsExempt and IsNewSender
// can each end the work.
class Context final : public framework::CModuleContext {
 public:
  using CModuleContext::CModuleContext;

  bool RefreshConfig() override;
  void BindMessage(IPropertyBag* bag) override;
  bool ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict* verdict) override;

 private:
  bool IsIncoming(IPropertyBag* bag) const;
  bool IsExempt();
  std::vector<text::Address> ReadOddExceptions();
  bool HasException(lists::Addresses recipients);
  bool IsNewSender(IPropertyBag* bag) const;
  Mark ReadMark(IPropertyBag* bag, const MarkName& name) const;
  std::vector<std::u16string> NeutralList();
  // The comma operator logs the line and then yields false, so that a caller can log and decline
  // in one return.
  bool Decline(const char16_t* line) const { return LogInfo(*this, line), false; }

  bool is_enabled_ = false;
  bool has_exceptions_ = false;
  std::vector<text::Address> odd_exceptions_;  // those that no look-up finds
  bool judges_reports_ = false;                // also while the module is off
};

bool Context::RefreshConfig() {
  is_enabled_ = db_config().IsModuleEnabled(u"firstsender", u"edt");
  has_exceptions_ = db_config().IsModuleEnabled(u"firstsender_mimeexceptions", u"edt");
  // While the exceptions are off an older list may stay here, but IsExempt returns before it would
  // be used.
  if (has_exceptions_) odd_exceptions_ = ReadOddExceptions();
  // The number is taken as signed: 0xFFFFFFFF becomes -1 and switches the rule off, as 0 does.
  if (const auto value = reg_config().ReadNumber(u"NDRSpamFirstsender")) judges_reports_ = LONG(*value) > 0;
  return true;
}

// Without them all others are judged nevertheless.
std::vector<text::Address> Context::ReadOddExceptions() {
  std::vector<text::Address> addresses;
  // The rows go straight into `addresses`, so a failure halfway through still leaves those that
  // were read before it.
  const HRESULT result = com::Guard([&] {
    // An entry such as `Jobs <jobs@localhost>` never equals the bare address that HasException
    // puts into its query. Such entries are therefore parsed here and compared in memory.
    const auto rows = db_config().Query(u"SELECT entry FROM %s WHERE %s", kExceptions, ado::IsWrittenOddly(u"entry"));
    for (; !rows->Eof(); rows->MoveNext()) addresses.emplace_back(rows->Field(u"entry").Text());
    return S_OK;
  });
  if (FAILED(result)) LogWarning(*this, u"The exceptions from New senders cannot be read [%#X]", result);
  return addresses;
}

void Context::BindMessage(IPropertyBag* bag) {
  CModuleContext::BindMessage(bag);
  // The ID serves the log alone. With the log off it is not read, and so cannot raise the
  // exception below.
  if (!module().logger().is_enabled()) return;
  com::Variant id;
  const HRESULT result = bag->Read(ORVEL_MTAMSGPROPS_MESSAGE_ID, &id, nullptr);
  if (FAILED(result)) throw framework::HResultException(u"Failed to retrieve MessageID", result, u"MTAM_InitMessage3");
  LogInfo(*this, u"Unique MessageID: [%s]", id.Text());
}

// Answers true, with the verdict filled in, for a new sender. On false the verdict is left
// untouched.
bool Context::ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict* verdict) {
  // Either switch is enough to go on, since it is not known yet whether the mail is a delivery
  // report.
  if ((!is_enabled_ && !judges_reports_) || !IsIncoming(bag)) return false;
  const bool is_report = message().IsDeliveryStatusReport();
  // Each kind of mail has its own switch, and reports are not compared with the exceptions. With
  // the module off and NDRSpamFirstsender at 1, a report goes on to IsNewSender while any other
  // mail stops here. The marks come last for both kinds.
  if (!(is_report ? judges_reports_ : is_enabled_ && !IsExempt()) || !IsNewSender(bag)) return false;
  *verdict = {
      .block_report = ReportString(u"m_firstsender", is_report ? u"ids_firstsender_ndr" : u"ids_firstsender", u""),
      .reason_id = kReason,
      .neutral_list_type = kSenderList,
      .neutral_list = NeutralList()};
  return true;
}

bool Context::IsIncoming(IPropertyBag* bag) const {
  com::Variant kinds;
  // When the property cannot be read the mail counts as not incoming, so this module leaves it
  // alone.
  if (const HRESULT result = bag->Read(ORVEL_MTASMTP_MC_Recipients, &kinds, nullptr); FAILED(result)) {
    LogError(*this, u"Failed to extract ORVEL_MTASMTP_MC_Recipients [%#X]", result);
    return false;
  }
  // Only a mail without any local recipient is passed over; one local recipient among remote ones
  // is enough to go on.
  if (kinds.Number() != kNoLocalRecipients) return true;
  LogInfo(*this, u"Message recipients are remote - skipping processing; ORVEL_MTASMTP_MC_Recipients - [%d]",
          kinds.Number());
  return false;
}

// A mail that names no recipient may have been meant for an exempt one.
bool Context::IsExempt() {
  if (!has_exceptions_) return false;
  const std::vector<text::Address> recipients = message().MimeRecipients();
  if (recipients.empty()) {
    LogError(*this, u"Failed to retrieve MIME recipients");
    return true;
  }
  try {
    // The braces make a view into `recipients`, not a copy, so the vector has to outlive the call.
    if (!HasException({recipients.data(), std::min(recipients.size(), kMostRecipients)})) return false;
    LogInfo(*this, u"Whitelisted (new senders exceptions)");
    return true;
  } catch (const _com_error& error) {
    LogWarning(*this, u"Query for New senders exceptions failed, continue processing message");
    LogWarning(*this, u"EXCEPTION: %s [%#X]", error.ErrorMessage(), error.Error());
    return false;
  }
}

// Needs at least one recipient, because the list of names starts with @1 in any case. IsExempt has
// returned before this for an empty list.
bool Context::HasException(lists::Addresses recipients) {
  // Three recipients give `@1,@2,@3`. The addresses travel as parameters and never become part of
  // the query's text.
  std::u16string names = u"@1";
  for (size_t i = 2; i <= recipients.size(); ++i) names += text::Format(u",@%d", i);
  const std::u16string query = text::Format(u"SELECT entry FROM %s WHERE entry IN(%s)", kExceptions, names);
  LogInfo(*this, u"Query string: %s", query);
  // Filled in the order of the names above: the first recipient belongs to @1. Since the size is
  // logged after the value was added, it is the number of that parameter.
  std::vector<com::Variant> values;
  for (const text::Address& recipient : recipients) {
    values.emplace_back(recipient.text());
    LogInfo(*this, u"Command Name: @%d", values.size());
    LogInfo(*this, u"Mime Recipient: %s", recipient.text());
  }
  const auto is_odd = [&](const text::Address& recipient) {
    return std::ranges::count(odd_exceptions_, recipient) > 0;
  };
  // The list in memory is asked first, and a match there spares the query. Otherwise a single row
  // is proof enough, so only the end of the result is tested.
  return std::ranges::any_of(recipients, is_odd) || !ado::LookUp(db_config().GetConnection(), query, values)->Eof();
}

// Needs at least one mark that was read as false and none that is set or unreadable. One absent
// mark is tolerated: whitelisted absent and spam false still makes a new sender.
bool Context::IsNewSender(IPropertyBag* bag) const {
  const Mark whitelisted = ReadMark(bag, kWhitelisted);
  // No line is logged here, because ReadMark has already logged the failure.
  if (whitelisted.is_unreadable()) return false;
  if (whitelisted.is_set()) return Decline(u"ORVEL_ASEMSGPROPS_WHITELISTED present & set to true");

  const Mark spam = ReadMark(bag, kSpam);
  if (spam.is_unreadable()) return false;
  if (spam.is_set()) return Decline(u"ORVEL_ASEMSGPROPS_SPAM present & set to true");

  // By now each mark is either absent or false. If both are absent, nothing shows that the earlier
  // modules judged this mail, so it is not called new.
  if (whitelisted.is_absent() && spam.is_absent()) {
    LogError(*this, u"Both properties were not found, set to false");
    return false;
  }
  LogInfo(*this, u"Both properties set to false, ie Firstsender");
  return true;
}

Mark Context::ReadMark(IPropertyBag* bag, const MarkName& name) const {
  Mark mark;
  mark.result = bag->Read(name.property, &mark.value, nullptr);
  if (mark.is_absent()) LogInfo(*this, name.absent, mark.result);
  if (mark.is_unreadable()) LogError(*this, name.unreadable, mark.result);
  return mark;
}

// The sender for the data log. If it cannot be had the list stays empty, and the verdict is given
// all the same.
std::vector<std::u16string> Context::NeutralList() {
  try {
    return {lists::SenderOf(message()).text()};
  } catch (const framework::HResultException&) {
    LogInfo(*this, u"Cannot get SMTP Sender");
    return {};
  }
}

}  // namespace
}  // namespace firstsender

// The framework declares this constant and NewModuleContext below; the module supplies the
// definition of both.
const framework::ModuleForm framework::kModule = WithDashes({
    .log_name = "firstsender",
    .display_name = u"firstsender",
    .module_id = u"firstsender",
    .plugin_id = 9,
    .takes_trials = true,
    .result = kModuleAct,
    .mark = {.for_hits_only = true},
    .record = {VT_I4, VT_I4, VT_I4, VT_I4},
    .message_id = u">> Message Initialization",
    .no_message_id = u">> Message Initialization",
});

// Context sits in an unnamed namespace, so other files can get one only through this function.
std::unique_ptr<framework::CModuleContext> framework::NewModuleContext(CModuleObject& module) {
  return std::make_unique<firstsender::Context>(module);
}
