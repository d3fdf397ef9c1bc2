/*
 * Reads the switches and rows of the allow lists from the configuration database and checks an IP
 * address against ranges. Nothing is kept between calls: wildcards go to the caller's callback,
 * and the ranges for IsAllowedIP come from the caller, with IPAllowRow giving the text of a row.
 */
#include "modules/lists/allow_lists.h"

#include "modules/framework/text.h"
#include "platform/text/convert.h"

namespace lists {
namespace {

// A null ip becomes "n/a", whose "/" makes `entry` return it without the mask.
std::string TextOf(ado::Field& field) {
  return field.IsNull() ? "n/a" : text::ToAnsi(field.Text());
}

}  // namespace

bool IsWhitelistOn(framework::CModuleContext& context) {
  const bool is_on = context.db_config().IsModuleEnabled(u"checkwhitelist", u"antispam2");
  LogInfo(context, u"Whitelist Status: [%s]", framework::Enabled(is_on));
  return is_on;
}

bool IsAutoAllowOn(framework::CModuleContext& context) {
  const com::Ptr<_Recordset> plugin = context.db_config().Query(u"select * from %s", u"autoallowplugin");
  // The argument is the value for a field that has none, so that counts as on. Numbers other than
  // 1 mean off.
  return plugin->Field(u"enable_autoallowfiltering").Number(1) == 1;
}

bool ReadWhitelistWildcards(framework::CModuleContext& context, const UseEntry& use) {
  const com::Ptr<_Recordset> records = QueryWildcards(context, kWhitelist);
  const LONG count = records->RecordCount();
  LogInfo(context, count == 0 ? u"No entries found in domain whitelist" : u"Wildcard entries in whitelist: [%d]",
          count);
  return ReadWildcards(context, *records, u"CDomainWhitelist::RefreshConfig", use);
}

IPAllowRow::IPAllowRow(_Recordset& record) : ip(TextOf(record.Field(u"ip"))), mask(TextOf(record.Field(u"mask"))) {}

bool IsAllowedIP(const framework::CModuleContext& context, const IPList& ranges, const std::string& ip) {
  LogInfo(context, u"CIPAllow::Execute()");
  LogInfo(context, u"Checking address [%S]", ip);
  const bool is_allowed = MatchIPList(ip, ranges);
  LogInfo(context, is_allowed ? u"Address [%S] is whitelisted" : u"Address [%S] is not whitelisted", ip);
  return is_allowed;
}

}  // namespace lists
