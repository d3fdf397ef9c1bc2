/*
 * Sorts the rows of one table by their type into a list of connecting IPs and two groups of mail
 * addresses, and matches the current message against them. The constructor does the loading, so a
 * new object is needed to see changed rows. The check of mail addresses takes sender and
 * recipients from the context, which must have a message by then.
 */
#include "modules/greylisting/exclusions.h"

#include "modules/greylisting/settings_failure.h"
#include "platform/text/convert.h"

namespace greylisting {
namespace {

constexpr char16_t kTable[] = u"GREYLISTING_EXCLUSIONS";
constexpr lists::ListWording kExcluded = {u"[%s] '%s' is excluded", u"[%s] Wildcards did not excluded any entries ..."};
constexpr LONG kIPEntry = 0;
// Differs from the types 0, 1 and 2 that Add knows, so a row that gets this value is put nowhere.
constexpr LONG kNoType = 255;

}  // namespace

CExclusions::CExclusions(framework::CModuleContext& context) : context_(context) {
  LogInfo(context, u"Greylist Exclusions RefreshConfig >>");
  const com::Ptr<_Recordset> records = context.db_config().Query(u"SELECT String,Type FROM %s", kTable);
  const LONG count = records->RecordCount();
  LogInfo(
      context,
      count == 0 ? u"No domain entries found in greylist exclusions" : u"Wildcard entries in greylist exclusions: [%d]",
      count);
  Require(lists::ReadRows(context, *records, u"CExclusions::RefreshConfig", [&](_Recordset& record) {
    Add(record.Field(u"String").Text(), record.Field(u"Type").Number(kNoType));
  }));
}

// Type 0 goes to the IP list, 1 to the senders and 2 to the recipients, as the groups' own numbers
// say. A row of another type is passed over.
void CExclusions::Add(const std::u16string& entry, LONG type) {
  if (type == kIPEntry) AddIPEntry(text::ToAnsi(entry), &ips_);
  for (ExclusionGroup* const group : {&senders_, &recipients_}) {
    if (group->type == type) lists::AddEntry(context_, PlainEntry(entry), group);
  }
}

bool CExclusions::IsIPExcluded(const std::string& ip) const {
  if (!MatchIPList(ip, ips_)) return false;
  LogInfo(context_, u"Address [%S] is in exclusion list", ip);
  return true;
}

bool CExclusions::IsEmailExcluded() const {
  return IsListed(senders_, std::vector{lists::SenderOf(context_.message())}) ||
         IsListed(recipients_, context_.message().SmtpRecipients());
}

bool CExclusions::IsListed(const ExclusionGroup& group, lists::Addresses addresses) const {
  const lists::EntryQuery query = {text::Format(u"SELECT id FROM %s WHERE Type=%d AND String", kTable, group.type)};
  return lists::IsListed(context_, group, &query, kExcluded, addresses);
}

}  // namespace greylisting
