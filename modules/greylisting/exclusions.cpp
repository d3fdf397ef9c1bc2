#include "modules/greylisting/exclusions.h"

#include "platform/text/convert.h"

namespace greylisting {
namespace {

constexpr AddressTable kTable = {u"GREYLISTING_EXCLUSIONS", u"Type", u"String", u"[%s] '%s' is excluded",
                                 u"[%s] Wildcards did not excluded any entries ..."};
constexpr LONG kIPEntry = 0;
constexpr LONG kNoType = 255;

}  // namespace

CExclusions::CExclusions(framework::CModuleContext& context) : context_(context) {
  LogInfo(context, u"Greylist Exclusions RefreshConfig >>");
  const com::Ptr<_Recordset> records =
      context.db_config().Query(u"SELECT %s,%s FROM %s", kTable.entry, kTable.type, kTable.name);
  const LONG count = records->RecordCount();
  LogInfo(
      context,
      count == 0 ? u"No domain entries found in greylist exclusions" : u"Wildcard entries in greylist exclusions: [%d]",
      count);
  ReadRows(context, records, u"CExclusions::RefreshConfig", [&](_Recordset& record) {
    Add(record.Field(kTable.entry).Text(), record.Field(kTable.type).Number(kNoType));
  });
}

void CExclusions::Add(const std::u16string& entry, LONG type) {
  if (type == kIPEntry) AddIPEntry(text::ToAnsi(entry), &ips_);
  for (ExclusionGroup* const group : {&senders_, &recipients_}) {
    if (group->type == type) AddEntry(context_, entry, group);
  }
}

bool CExclusions::IsIPExcluded(const std::string& ip) const {
  if (!MatchIPList(ip, ips_)) return false;
  LogInfo(context_, u"Address [%S] is in exclusion list", ip);
  return true;
}

bool CExclusions::IsEmailExcluded() const {
  return IsListed(context_, kTable, senders_, {SenderOf(context_)}) ||
         IsListed(context_, kTable, recipients_, context_.message().SmtpRecipients());
}

}  // namespace greylisting
