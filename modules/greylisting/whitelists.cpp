/*
 * Decides whether a message or an IP address is exempt from greylisting by whitelist. Both classes
 * load entries into memory in their constructors and throw a SettingsFailure if that fails. For
 * addresses, the lists in memory are only a part: IsWhitelisted also has the database queried for
 * entries, while CIPAllow answers from memory alone.
 */
#include "modules/greylisting/whitelists.h"

#include "modules/framework/text.h"
#include "modules/greylisting/settings_failure.h"

namespace greylisting {
namespace {

using namespace lists;

// The position of a name is the number of its list, used both as index into lists_ and as type in
// the SQL query. The order must therefore match ListType.
constexpr const char16_t* kListNames[] = {u"MIMEToWhitelist",   u"MIMEFromWhitelist", u"SMTPToWhitelist",
                                          u"SMTPFromWhitelist", u"ALLToWhitelist",    u"ALLFromWhitelist"};

}  // namespace

CDomainWhitelist::CDomainWhitelist(framework::CModuleContext& context, AutoAllowDatabase& auto_allow)
    : context_(context), auto_allow_(auto_allow) {
  LogInfo(context, u"Domain Whitelist RefreshConfig >>");
  for (const char16_t* name : kListNames) lists_.push_back({name, LONG(lists_.size())});
  is_enabled_ = IsWhitelistOn(context);
  is_auto_allow_enabled_ = IsAutoAllowOn(context);
  LogInfo(context, u"Autoallow Status: [%s]", framework::Enabled(is_auto_allow_enabled_));
  // The callback indexes lists_ by type, so the loop above must have made all six lists first.
  Require(ReadWhitelistWildcards(
      context, [&](const std::u16string& entry, ListType type) { AddEntry(context, entry, &lists_[type]); }));
}

bool CDomainWhitelist::IsWhitelisted(bool smtp_only,
                                     const std::function<bool(const text::Address& sender)>& may_write_as) const {
  if (!is_enabled_ && !is_auto_allow_enabled_) {
    LogWarning(context_, u"Autoallow & Whitelist are both disabled, cannot be checked for exclusions");
    return false;
  }
  // A vector of one, so that the sender can go through the same check as the recipients.
  const std::vector<text::Address> sender = {SenderOf(context_.message())};
  // A sender found in Autoallow passes only if may_write_as agrees; otherwise the manual lists
  // still decide. That callback is not called for senders who are not found.
  if (!smtp_only && IsAutoAllowed(sender[0]) && may_write_as(sender[0])) return true;
  LogInfo(context_, u"Checking against manual whitelists ...");
  const std::vector<text::Address>& recipients = context_.message().SmtpRecipients();
  std::vector<text::Address> all = recipients;
  all.push_back(sender[0]);
  // One query for all addresses together can spare one for each list. If it finds nothing, is_in
  // passes no query and only the entries in memory are compared.
  const bool may_have_entry = MayHaveEntry(context_.db_config(), kWhitelist, all);
  const auto is_in = [&](ListType type, const std::vector<text::Address>& addresses) {
    const EntryQuery query = {text::Format(u"SELECT id FROM %s WHERE type=%d AND entry", kWhitelist, type)};
    return IsListed(context_, lists_[type], may_have_entry ? &query : nullptr, kWhitelisted, addresses);
  };
  // With smtp_only set, the MIME lists are skipped just as Autoallow was, which leaves the SMTP
  // and ALL lists.
  if (!smtp_only && (is_in(kMimeTo, recipients) || is_in(kMimeFrom, sender))) return true;
  return is_in(kSmtpFrom, sender) || is_in(kSmtpTo, recipients) || is_in(kAllTo, recipients) || is_in(kAllFrom, sender);
}

bool CDomainWhitelist::IsAutoAllowed(const text::Address& sender) const {
  LogInfo(context_, u"Checking [%s] against Autoallow ...", sender.text());
  return auto_allow_.Has(sender);
}

CIPAllow::CIPAllow(framework::CModuleContext& context) : context_(context) {
  LogInfo(context, u"IP Whitelist RefreshConfig >>");
  // The status is only logged here; the rows below are loaded whatever it is.
  LogInfo(context, u"IPAllow Status: [%s]",
          framework::Enabled(context.db_config().IsModuleEnabled(u"ipallow", u"edt")));
  LogInfo(context, u"Refreshing whitelisted IPs from db ...");
  const com::Ptr<_Recordset> records = context.db_config().Query(u"SELECT * FROM %s", u"ipallow");
  // ReadRows calls back with a record for each entry to add; if it returns false, Require ends the
  // construction.
  Require(ReadRows(context, *records, u"CIPAllow::RefreshConfig", [&](_Recordset& record) {
    const IPAllowRow row(record);
    AddIPEntry(row.entry(), &entries_);
    LogInfo(context, u"Added entry: %S [%S]", row.ip, row.mask);
  }));
  LogInfo(context, u"Loaded %d entries from db ...", records->RecordCount());
}

bool CIPAllow::Execute(const std::string& ip) const {
  return IsAllowedIP(context_, entries_, ip);
}

}  // namespace greylisting
