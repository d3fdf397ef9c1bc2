#include "modules/greylisting/whitelists.h"

#include "platform/text/convert.h"

namespace greylisting {
namespace {

constexpr AddressTable kTable = {u"antispam2_whitelist", u"type", u"entry", u"[%s] '%s' is whitelisted",
                                 u"[%s] Wildcards did not whitelist any entries ..."};
enum ListType : LONG { kMimeTo, kMimeFrom, kSmtpTo, kSmtpFrom, kAllTo, kAllFrom };
constexpr const char16_t* kListNames[] = {u"MIMEToWhitelist",   u"MIMEFromWhitelist", u"SMTPToWhitelist",
                                          u"SMTPFromWhitelist", u"ALLToWhitelist",    u"ALLFromWhitelist"};

const char16_t* Enabled(bool is_on) {
  return is_on ? u"Enabled" : u"Disabled";
}

std::u16string TextOr(ado::Field& field, const char16_t* if_null) {
  return field.IsNull() ? if_null : field.Text();
}

}  // namespace

CDomainWhitelist::CDomainWhitelist(framework::CModuleContext& context, const framework::OrvelQlDbConfig& auto_allow)
    : context_(context), auto_allow_(auto_allow) {
  LogInfo(context, u"Domain Whitelist RefreshConfig >>");
  for (const char16_t* name : kListNames) lists_.push_back({name, LONG(lists_.size())});
  ReadSwitches();
  ReadWildcards();
}

void CDomainWhitelist::ReadSwitches() {
  is_enabled_ = context_.db_config().IsModuleEnabled(u"checkwhitelist", u"antispam2");
  LogInfo(context_, u"Whitelist Status: [%s]", Enabled(is_enabled_));
  const com::Ptr<_Recordset> plugin = context_.db_config().Query(u"select * from %s", u"autoallowplugin");
  is_auto_allow_enabled_ = plugin->Field(u"enable_autoallowfiltering").Number(1) == 1;
  LogInfo(context_, u"Autoallow Status: [%s]", Enabled(is_auto_allow_enabled_));
}

void CDomainWhitelist::ReadWildcards() {
  const com::Ptr<_Recordset> records =
      context_.db_config().Query(u"SELECT entry,type FROM antispam2_whitelist WHERE entry LIKE '%%[*?]%%'");
  if (records->Eof()) return LogInfo(context_, u"No entries found in domain whitelist");
  LogInfo(context_, u"Wildcard entries in whitelist: [%d]", records->RecordCount());
  ReadRows(context_, records, u"CDomainWhitelist::RefreshConfig", [&](_Recordset& record) {
    const ULONG type = record.Field(kTable.type).Number(-1);
    if (type < lists_.size()) AddEntry(context_, record.Field(kTable.entry).Text(), &lists_[type]);
  });
}

bool CDomainWhitelist::IsWhitelisted(bool smtp_only) const {
  if (!is_enabled_ && !is_auto_allow_enabled_) {
    LogWarning(context_, u"Autoallow & Whitelist are both disabled, cannot be checked for exclusions");
    return false;
  }
  const std::vector<std::u16string> sender = {SenderOf(context_)};
  if (!smtp_only && IsAutoAllowed(sender[0])) return true;
  LogInfo(context_, u"Checking against manual whitelists ...");
  const std::vector<std::u16string>& recipients = context_.message().SmtpRecipients();
  const auto is_in = [&](ListType type, const std::vector<std::u16string>& addresses) {
    return IsListed(context_, kTable, lists_[type], addresses);
  };
  if (!smtp_only && (is_in(kMimeTo, recipients) || is_in(kMimeFrom, sender))) return true;
  return is_in(kSmtpFrom, sender) || is_in(kSmtpTo, recipients) || is_in(kAllTo, recipients) || is_in(kAllFrom, sender);
}

bool CDomainWhitelist::IsAutoAllowed(const std::u16string& sender) const {
  LogInfo(context_, u"Checking [%s] against Autoallow ...", sender);
  if (sender.empty()) return false;
  const com::Variant address(sender);
  return auto_allow_.QueryValues(u"SELECT * FROM autoallow WHERE entry = ?", {address})->RecordCount() > 0;
}

CIPAllow::CIPAllow(framework::CModuleContext& context) : context_(context) {
  LogInfo(context, u"IP Whitelist RefreshConfig >>");
  LogInfo(context, u"IPAllow Status: [%s]", Enabled(context.db_config().IsModuleEnabled(u"ipallow", u"edt")));
  LogInfo(context, u"Refreshing whitelisted IPs from db ...");
  const com::Ptr<_Recordset> records = context.db_config().Query(u"SELECT * FROM %s", u"ipallow");
  ReadRows(context, records, u"CIPAllow::RefreshConfig", [&](_Recordset& record) {
    const std::string ip = text::ToAnsi(TextOr(record.Field(u"ip"), u"n/a"));
    const std::string mask = text::ToAnsi(TextOr(record.Field(u"mask"), u"n/a"));
    AddIPEntry(ip.find('/') == ip.npos ? ip + "\\" + mask : ip, &entries_);
    LogInfo(context, u"Added entry: %S [%S]", ip, mask);
  });
  LogInfo(context, u"Loaded %d entries from db ...", records->RecordCount());
}

bool CIPAllow::Execute(const std::string& ip) const {
  LogInfo(context_, u"CIPAllow::Execute()");
  LogInfo(context_, u"Checking address [%S]", ip);
  const bool is_allowed = MatchIPList(ip, entries_);
  LogInfo(context_, is_allowed ? u"Address [%S] is whitelisted" : u"Address [%S] is not whitelisted", ip);
  return is_allowed;
}

}  // namespace greylisting
