/*
 * Decides whether one of a mail's addresses is in a list, first by SQL among the plain entries and
 * then by patterns in memory. IsListed asks HasAnyOf with the statement that QueryOfType has
 * begun, and tries the group's patterns only when that finds nothing. The patterns have to be in
 * the group before that: QueryWildcards selects their rows, ReadWildcards hands them to a
 * callback, and AddEntry puts one into a group. Absent senders are empty addresses, which the
 * look-ups leave out.
 */
#include "modules/lists/address_list.h"

#include <algorithm>

#include "platform/ado/odd_addresses.h"

namespace lists {
namespace {

constexpr size_t kBatch = 500;  // addresses in one statement, far fewer than it may have parameters

// Builds two lists in step: `marks` goes to the database with the addresses as parameters, while
// `shown`, with the addresses written out, goes only to the log and is built only when that is on.
bool HasAnyOfBatch(const framework::OrvelQlDbConfig& database, const EntryQuery& query, Addresses addresses) {
  const bool is_shown = database.logger().is_enabled();
  std::u16string shown, marks;
  std::vector<com::Variant> values;
  for (const text::Address& address : addresses) {
    if (address.empty()) continue;
    // Goes by the values so far, not by the position, since empty addresses are skipped: "", a, b
    // must give "?,?" and not ",?,?".
    const char16_t* const separator = values.empty() ? u"" : u",";
    if (is_shown) shown.append(separator).append(u"'").append(query.escape(address.text())).append(u"'");
    marks.append(separator).append(u"?");
    values.emplace_back(address.text());
  }
  // Without this a batch of empty addresses would end in "IN ()".
  if (values.empty()) return false;
  const auto statement = [&](const std::u16string& list) { return query.start + u" IN (" + list + u")"; };
  if (is_shown) database.logger().WriteInfoF(query.line, statement(shown));
  return database.QueryValues(statement(marks), values)->RecordCount() > 0;
}

}  // namespace

text::Address SenderOf(framework::CMessageWrapper& message) {
  const text::Address* const sender = message.SmtpSender();
  return sender ? *sender : text::Address();
}

text::Address MimeSenderOf(framework::CMessageWrapper& message) {
  const text::Address* const sender = message.MimeFrom();
  return sender ? *sender : text::Address();
}

std::vector<text::Address> AddressesOf(framework::CMessageWrapper& message) {
  std::vector<text::Address> addresses = message.MimeRecipients();
  const std::vector<text::Address>& recipients = message.SmtpRecipients();
  addresses.insert(addresses.end(), recipients.begin(), recipients.end());
  addresses.push_back(MimeSenderOf(message));
  addresses.push_back(SenderOf(message));
  // Equal addresses must be neighbours for `unique`. If both senders are lacking, one empty
  // address remains.
  std::ranges::sort(addresses);
  const auto repeated = std::ranges::unique(addresses);
  addresses.erase(repeated.begin(), repeated.end());
  return addresses;
}

// For kMimeTo the statement accepts kMimeTo and kAllTo. Any type but the two recipient ones is
// paired with kAllFrom. The brackets are needed because AND binds tighter than OR: without them a
// row of the first type would match whatever its entry.
EntryQuery QueryOfType(const char16_t* table, ListType type) {
  const ListType both = type == kMimeTo || type == kSmtpTo ? kAllTo : kAllFrom;
  return {text::Format(u"SELECT TOP 1 id FROM %s WHERE (type=%d OR type=%d) AND entry", table, type, both)};
}

bool MayHaveEntry(const framework::OrvelQlDbConfig& database, const char16_t* table, Addresses addresses) {
  std::vector<std::u16string> texts;
  for (const text::Address& address : addresses) {
    if (!address.empty()) texts.push_back(address.text());
  }
  return !texts.empty() && database.MayHave(table, u"entry", texts);
}

bool HasAnyOf(const framework::OrvelQlDbConfig& database, const EntryQuery& query, Addresses addresses) {
  // 1,200 addresses go out as 500, 500 and 200, and the first batch with a match ends the search.
  for (size_t at = 0; at < addresses.size(); at += kBatch) {
    if (HasAnyOfBatch(database, query, addresses.subspan(at, std::min(kBatch, addresses.size() - at)))) return true;
  }
  return false;
}

bool IsListed(framework::CModuleContext& context, const ExclusionGroup& group, const EntryQuery* query,
              const ListWording& wording, Addresses addresses) {
  LogInfo(context, u"[%s] Processing [%d] items", group.name, addresses.size());
  if (!query) {
    LogInfo(context, u"[%s] Skipping db check ...", group.name);
  } else if (HasAnyOf(context.db_config(), *query, addresses)) {
    LogInfo(context, u"[%s] Found match in db ...", group.name);
    return true;
  }
  LogInfo(context, u"[%s] Executing Wildcard check [%d]...", group.name, addresses.size());
  for (const text::Address& address : addresses) {
    if (!group.patterns.IsMatch(address.text())) continue;
    LogInfo(context, wording.found, group.name, address.text());
    return true;
  }
  LogInfo(context, wording.not_found, group.name);
  return false;
}

void AddEntry(const framework::CModuleContext& context, const std::u16string& entry, ExclusionGroup* group) {
  try {
    group->patterns.AddPattern(entry);
  } catch (const std::exception&) {
    LogWarning(context, u"Failed to add entry [%s] [%d]", entry, group->type);
  }
}

com::Ptr<_Recordset> QueryWildcards(framework::CModuleContext& context, const char16_t* table) {
  // Query formats this text, so each "%%" reaches the database as a single "%".
  const std::u16string query = u"SELECT entry,type FROM %s WHERE entry LIKE '%%[*?]%%' OR %s";
  return context.db_config().Query(query, table, ado::IsWrittenOddly(u"entry"));
}

bool ReadWildcards(const framework::CModuleContext& context, _Recordset& records, const char16_t* function,
                   const UseEntry& use) {
  return ReadRows(context, records, function, [&](_Recordset& record) {
    // A row without a type gets kListTypes, the first number out of range, and is passed over. The
    // check has to come before the cast to ListType.
    const LONG type = record.Field(u"type").Number(kListTypes);
    if (type < 0 || type >= kListTypes) return;
    const std::u16string entry = record.Field(u"entry").Text();
    // Looks at the entry as it is stored, before PlainEntry changes it. Without "*" or "?" it is
    // here for its spelling alone and gets "^" in front.
    const bool is_pattern = entry.find_first_of(u"*?") != entry.npos;
    use((is_pattern ? u"" : u"^") + PlainEntry(entry), ListType(type));
  });
}

}  // namespace lists
