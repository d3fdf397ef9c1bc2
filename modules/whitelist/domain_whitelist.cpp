#include "modules/whitelist/domain_whitelist.h"

#include "modules/framework/text.h"
#include "modules/links/links.h"

#include <algorithm>

namespace whitelist {
namespace {

using namespace lists;

std::vector<text::Address> Merge(std::vector<text::Address> any, const std::vector<text::Address>& sorted) {
  std::ranges::sort(any);
  const auto added = any.insert(any.end(), sorted.begin(), sorted.end());
  std::inplace_merge(any.begin(), added, any.end());
  return any;
}

}  // namespace

// Without the learnt addresses the administrator's list still works.
void CDomainWhitelist::CustomInit(VARIANT* channels) {
  framework::Guard(module().logger(), u"CDomainWhitelist::Init", [&] { auto_allow_.Open(); });
  spf_.Open(channels);
}

bool CDomainWhitelist::RefreshConfig() {
  LogInfo(*this, u"RefreshConfig >>");
  own_domains_.Forget();
  is_enabled_ = IsWhitelistOn(*this);
  is_auto_allow_enabled_ = IsAutoAllowOn(*this);
  LogInfo(*this, u"AutoAllow Status: [%s]", framework::Enabled(is_auto_allow_enabled_));
  ReadKinds();
  spf_.Refresh();
  if (!out_of_office_.Refresh(reg_config())) LogWarning(*this, u"Failed to refresh Out-Of-Office strings");
  return true;
}

void CDomainWhitelist::ReadKinds() {
  std::vector<WhitelistKind> kinds = {
      {u"MIMEToWhitelist", kMimeTo},     {u"MIMEFromWhitelist", kMimeFrom}, {u"SMTPToWhitelist", kSmtpTo},
      {u"SMTPFromWhitelist", kSmtpFrom}, {u"SMPTMIMEToWhitelist", kAllTo},  {u"SMPTMIMEFromWhitelist", kAllFrom},
      {u"AllDomainWhitelists", -1},
  };
  const bool is_whole = ReadWhitelistWildcards(*this, [&](const std::u16string& entry, ListType type) {
    AddEntry(*this, entry, &kinds[type]);
    AddEntry(*this, entry, &kinds[kAllTypes]);
  });
  if (is_whole || kinds_.empty()) kinds_ = std::move(kinds);  // at the start a part is better than none
}

void CDomainWhitelist::LookAhead(IPropertyBag* bag) {
  if (is_enabled_) early_look_ups_.AskFor(bag, kWhitelist);
  if (is_auto_allow_enabled_) early_look_ups_.AskForLearnt(bag);
}

bool CDomainWhitelist::ProcessMessage(IPropertyBag* bag, VARIANT*, framework::ModuleVerdict* verdict) {
  if (!CheckMessage(bag)) return false;
  verdict->block_report = ReportString(u"m_whitelist", u"ids_domain_whitelist", u"Email address whitelisted");
  return true;
}

void CDomainWhitelist::MarkMessage(IPropertyBag* bag, bool is_hit) {
  CModuleContext::MarkMessage(bag, is_hit);
  if (!report_) return;
  Write(bag, ORVEL_ASEMSGPROPS_WHITELISTED_NDR, Number(VT_INT, *report_));
  LogInfo(*this, u"NDR flag set to [%d]", *report_);
}

bool CDomainWhitelist::CheckMessage(IPropertyBag* bag) {
  LogInfo(*this, u"Whitelist Check is [%s]", is_enabled_ ? u"enabled" : u"disabled");
  LogInfo(*this, u"AutoAllow Check is [%s]", is_auto_allow_enabled_ ? u"enabled" : u"disabled");
  if (!is_enabled_ && !is_auto_allow_enabled_) return false;

  if (message().IsDeliveryStatusReport() || out_of_office_.IsOutOfOffice(*message().Subject())) {
    report_ = kReportUnknown;  // which stays when the check fails
    report_ = CheckReport(bag);
    return report_ != kReportUnknown;
  }
  LogInfo(*this, u"Normal message detected ...");
  return (is_enabled_ && CheckManualLists()) || (is_auto_allow_enabled_ && CheckAutoAllow(bag));
}

bool CDomainWhitelist::CheckManualLists() {
  LogInfo(*this, u"Checking against manual whitelists ...");
  const std::vector<text::Address> mime_to = message().MimeRecipients(), mime_from = {MimeSenderOf(message())};
  const std::vector<text::Address> smtp_to = message().SmtpRecipients(), smtp_from = {SenderOf(message())};
  const bool may_have_entry = MayHaveEntry(db_config(), kWhitelist, AddressesOf(message()));
  return CheckAddresses(mime_to, kMimeTo, may_have_entry) || CheckAddresses(smtp_to, kSmtpTo, may_have_entry) ||
         CheckAddresses(smtp_from, kSmtpFrom, may_have_entry) || CheckAddresses(mime_from, kMimeFrom, may_have_entry) ||
         CheckAddresses(Merge(smtp_from, mime_from), kAllFrom, false) ||
         CheckAddresses(Merge(smtp_to, mime_to), kAllTo, false);
}

bool CDomainWhitelist::CheckAutoAllow(IPropertyBag* bag) {
  const text::Address sender = MimeSenderOf(message());
  LogInfo(*this, u"Checking [%s] against Autoallow ...", sender.text());
  if (!auto_allow_.Has(sender)) return false;
  LogInfo(*this, u"MIME From (%s) address is in AWL ...", sender.text());
  return IsFromItsSender(bag);
}

// Anybody can write a learnt address into a mail. So its envelope has to come from there, too, and SPF must not say
// that it doesn't.
bool CDomainWhitelist::IsFromItsSender(IPropertyBag* bag) {
  const text::Domain in_mail = MimeSenderOf(message()).domain(), in_envelope = SenderOf(message()).domain();
  std::vector<std::u16string_view> registered;
  if (in_envelope.text().find(u'.') != std::u16string::npos)
    links::AddDomainCandidates(in_envelope.text(), &registered);
  const bool is_one_organisation =
      in_envelope.IsWithin(in_mail) || (!registered.empty() && in_mail.IsWithin(in_envelope));
  if (!is_one_organisation) {
    LogInfo(*this, u"The envelope's sender is in another domain [%s], not welcome as a learnt address",
            in_envelope.text());
    return false;
  }
  const std::optional<bool> is_forged = spf_.IsForged(bag, MimeSenderOf(message()));
  if (is_forged == true) LogInfo(*this, u"SPF forbids the sending server, not welcome as a learnt address");
  return is_forged == false;
}

// The exact entries of the two combined kinds are found by the queries of the others.
bool CDomainWhitelist::CheckAddresses(Addresses addresses, size_t kind, bool asks_database) {
  if (!asks_database) return IsListed(*this, kinds_[kind], nullptr, kWhitelisted, addresses);
  const EntryQuery query = kind == kAllTypes
                               ? EntryQuery{text::Format(u"SELECT TOP 1 id FROM %s WHERE entry", kWhitelist)}
                               : QueryOfType(kWhitelist, ListType(kind));
  return IsListed(*this, kinds_[kind], &query, kWhitelisted, addresses);
}

}  // namespace whitelist
