#include "modules/whitelist/domain_whitelist.h"

#include "modules/framework/text.h"
#include "modules/links/links.h"

#include <algorithm>

namespace whitelist {

using namespace lists;

// Without the learnt addresses the administrator's list still works.
void CDomainWhitelist::CustomInit(VARIANT*) {
  framework::Guard(module().logger(), u"CDomainWhitelist::Init", [&] { auto_allow_.Open(); });
}

bool CDomainWhitelist::RefreshConfig() {
  LogInfo(*this, u"RefreshConfig >>");
  own_domains_.Forget();
  is_enabled_ = IsWhitelistOn(*this);
  is_blacklist_enabled_ = db_config().IsModuleEnabled(u"checkblacklist", u"antispam2");
  is_auto_allow_enabled_ = IsAutoAllowOn(*this);
  LogInfo(*this, u"AutoAllow Status: [%s]", framework::Enabled(is_auto_allow_enabled_));
  ReadKinds();
  vouching_.Refresh(db_config().GetConnection());
  return true;
}

void CDomainWhitelist::ReadKinds() {
  std::vector<WhitelistKind> kinds = {
      {u"MIMEToWhitelist", kMimeTo},     {u"MIMEFromWhitelist", kMimeFrom}, {u"SMTPToWhitelist", kSmtpTo},
      {u"SMTPFromWhitelist", kSmtpFrom}, {u"SMPTMIMEToWhitelist", kAllTo},  {u"SMPTMIMEFromWhitelist", kAllFrom},
  };
  const bool is_whole = ReadWhitelistWildcards(
      *this, [&](const std::u16string& entry, ListType type) { AddEntry(*this, entry, &kinds[type]); });
  if (is_whole || kinds_.empty()) kinds_ = std::move(kinds);  // at the start a part is better than none
}

bool CDomainWhitelist::ProcessMessage(IPropertyBag*, VARIANT*, framework::ModuleVerdict* verdict) {
  if (!CheckMessage()) return false;
  verdict->block_report = ReportString(u"m_whitelist", u"ids_domain_whitelist", u"Email address whitelisted");
  return true;
}

bool CDomainWhitelist::CheckMessage() {
  LogInfo(*this, u"Whitelist Check is [%s]", is_enabled_ ? u"enabled" : u"disabled");
  LogInfo(*this, u"AutoAllow Check is [%s]", is_auto_allow_enabled_ ? u"enabled" : u"disabled");
  return (is_enabled_ && CheckManualLists()) || (is_auto_allow_enabled_ && CheckAutoAllow());
}

bool CDomainWhitelist::CheckManualLists() {
  LogInfo(*this, u"Checking against manual whitelists ...");
  const bool may_have_entry = MayHaveEntry(db_config(), kWhitelist, AddressesOf(message()));
  return AreRecipientsListed(may_have_entry) || IsSenderListed(SenderOf(message()), kSmtpFrom, may_have_entry) ||
         IsSenderListed(MimeSenderOf(message()), kMimeFrom, may_have_entry);
}

// Whoever is blocked by his whole address is an exception to the patterns that allow him.
bool CDomainWhitelist::IsSenderListed(const text::Address& sender, ListType kind, bool may_have_entry) {
  const lists::Addresses him = {&sender, 1};
  if (!CheckAddresses(him, kind, may_have_entry) && !CheckAddresses(him, kAllFrom, false)) return false;
  const auto is_in = [&](const char16_t* table) {
    return MayHaveEntry(db_config(), table, him) && HasAnyOf(db_config(), QueryOfType(table, kind), him);
  };
  if (!is_blacklist_enabled_ || !is_in(kBlacklist) || is_in(kWhitelist)) return true;
  LogInfo(*this, u"[%s] is blocked by his whole address, not welcome by a pattern", sender.text());
  return false;
}

// Whoever writes a mail chooses whom it names, and who else gets it. So own users who are listed speak for themselves
// alone; others in the header, such as the address of a mailing list, for the whole mail.
bool CDomainWhitelist::AreRecipientsListed(bool may_have_entry) {
  if (!own_domains_.are_current()) own_domains_.Read(db_config().Query(u"SELECT entry FROM %s", u"domain_list"));
  const std::vector<text::Address> named = message().MimeRecipients();
  std::vector<text::Address> others = named;
  std::erase_if(others, [this](const text::Address& address) { return own_domains_.Has(address.domain()); });
  if (CheckAddresses(others, kMimeTo, may_have_entry) || CheckAddresses(others, kAllTo, false)) return true;

  const auto is_listed = [&](const text::Address& receiver) {
    const lists::Addresses him = {&receiver, 1};
    return CheckAddresses(him, kSmtpTo, may_have_entry) || CheckAddresses(him, kAllTo, false) ||
           (std::ranges::binary_search(named, receiver) && CheckAddresses(him, kMimeTo, may_have_entry));
  };
  const std::vector<text::Address>& receivers = message().SmtpRecipients();
  return !receivers.empty() && std::ranges::all_of(receivers, is_listed);
}

bool CDomainWhitelist::CheckAutoAllow() {
  const text::Address sender = MimeSenderOf(message());
  LogInfo(*this, u"Checking [%s] against Autoallow ...", sender.text());
  if (!auto_allow_.Has(sender)) return false;
  LogInfo(*this, u"MIME From (%s) address is in AWL ...", sender.text());
  return IsFromItsSender();
}

// Anybody can write a learnt address into a mail. So its envelope has to come from there, too, and SPF to vouch for it.
bool CDomainWhitelist::IsFromItsSender() {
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
  const std::optional<bool> is_vouched_for = vouching_.IsVouchedFor(message(), MimeSenderOf(message()));
  if (is_vouched_for == false)
    LogInfo(*this, u"SPF does not vouch for the sending server, not welcome as a learnt address");
  return is_vouched_for == true;
}

// The exact entries of the two combined kinds are found by the queries of the others.
bool CDomainWhitelist::CheckAddresses(Addresses addresses, ListType kind, bool asks_database) {
  const EntryQuery query = asks_database ? QueryOfType(kWhitelist, kind) : EntryQuery();
  return IsListed(*this, kinds_[kind], asks_database ? &query : nullptr, kWhitelisted, addresses);
}

}  // namespace whitelist
