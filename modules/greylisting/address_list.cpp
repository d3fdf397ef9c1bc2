/*
 * Decides whether addresses are on a list, first by one query for plain entries and then by the
 * wildcard patterns kept in the group. AddEntry fills those patterns, and SenderOf turns a missing
 * sender into an empty text.
 */
#include "modules/greylisting/address_list.h"

namespace greylisting {
namespace {

constexpr char16_t kQuery[] = u"SELECT id FROM %s WHERE %s=%d AND %s IN (%s)";

bool FindInDatabase(framework::CModuleContext& context, const AddressTable& table, LONG type,
                    const std::vector<std::u16string>& addresses) {
  // Two forms of the same list: for two addresses shown becomes 'a','b' for the log and marks
  // becomes ?,? for the query, whose values are bound in the same order.
  std::u16string shown, marks;
  std::vector<com::Variant> values;
  for (const std::u16string& address : addresses) {
    if (address.empty()) continue;
    const char16_t* const separator = values.empty() ? u"" : u",";
    shown.append(separator).append(u"'").append(EscapeSqlText(address)).append(u"'");
    marks.append(separator).append(u"?");
    values.emplace_back(address);
  }
  // Empty addresses were left out, so nothing may remain to put between the parentheses of IN.
  if (values.empty()) return false;
  LogInfo(context, u"SQL: %s", text::Format(kQuery, table.name, table.type, type, table.entry, shown));
  const std::u16string query = text::Format(kQuery, table.name, table.type, type, table.entry, marks);
  return context.db_config().QueryValues(query, values)->RecordCount() > 0;
}

}  // namespace

std::u16string SenderOf(framework::CModuleContext& context) {
  const std::u16string* const sender = context.message().SmtpSender();
  return sender ? *sender : std::u16string();
}

void AddEntry(const framework::CModuleContext& context, const std::u16string& entry, ExclusionGroup* group) {
  try {
    group->patterns.AddPattern(entry);
  } catch (const std::exception&) {
    // Only this entry is lost; the caller can go on with the next.
    LogWarning(context, u"Failed to add entry [%s] [%d]", entry, group->type);
  }
}

bool IsListed(framework::CModuleContext& context, const AddressTable& table, const ExclusionGroup& group,
              const std::vector<std::u16string>& addresses) {
  LogInfo(context, u"[%s] Processing [%d] items", group.name, addresses.size());
  if (FindInDatabase(context, table, group.type, addresses)) {
    LogInfo(context, u"[%s] Found match in db ...", group.name);
    return true;
  }
  LogInfo(context, u"[%s] Executing Wildcard check [%d]...", group.name, addresses.size());
  // Empty addresses, which the query leaves out, are tried here too.
  for (const std::u16string& address : addresses) {
    if (!group.patterns.IsMatch(address)) continue;
    LogInfo(context, table.found, group.name, address);
    return true;
  }
  LogInfo(context, table.not_found, group.name);
  return false;
}

}  // namespace greylisting
