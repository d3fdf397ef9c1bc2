// Lists of addresses in a table that holds several kinds of them. Plain entries are looked up in the database, and so
// count at once; only those with wildcards and odd spellings are kept in memory.
#pragma once

#include <span>
#include <string>

#include "common/wildcards/wildcards.h"
#include "modules/framework/guard.h"
#include "modules/framework/module_context.h"
#include "modules/lists/list_type.h"

namespace lists {

constexpr char16_t kWhitelist[] = u"antispam2_whitelist";
constexpr char16_t kBlacklist[] = u"antispam2_blacklist";

using Addresses = std::span<const text::Address>;

// A message's senders; nobody for one that it lacks, as a bounce's envelope does.
text::Address SenderOf(framework::CMessageWrapper& message);
text::Address MimeSenderOf(framework::CMessageWrapper& message);
// These and all recipients, each once.
std::vector<text::Address> AddressesOf(framework::CMessageWrapper& message);

// A look-up of addresses among plain entries.
struct EntryQuery {
  std::u16string start;               // of the statement; " IN (...)" follows
  const char16_t* line = u"SQL: %s";  // shows the statement in the log, with the addresses as `escape` writes them
  std::u16string (*escape)(std::u16string_view) = EscapeSqlText;
};
// For the entries of a type from kMimeTo to kSmtpFrom, and those of the type that includes it.
EntryQuery QueryOfType(const char16_t* table, ListType type);

// Whether the table may have an entry for one of the addresses, of whatever type. Few mails have an address in a list,
// and "no" takes no look-up.
bool MayHaveEntry(const framework::OrvelQlDbConfig& database, const char16_t* table, Addresses addresses);
// Whether it finds one of the addresses, of which there may be any number. Nobody is never found.
bool HasAnyOf(const framework::OrvelQlDbConfig& database, const EntryQuery& query, Addresses addresses);

// The last lines of the log for a list's wildcards.
struct ListWording {
  const char16_t* found;
  const char16_t* not_found;
};
// Whether one of the addresses is in the list of that kind. Without a query only its wildcards count.
bool IsListed(framework::CModuleContext& context, const ExclusionGroup& group, const EntryQuery* query,
              const ListWording& wording, Addresses addresses);

// An entry that cannot be added is left out, with a warning.
void AddEntry(const framework::CModuleContext& context, const std::u16string& entry, ExclusionGroup* group);

// Reads all rows of a query. False when a database error has ended that, with the name of the function in the log.
template <class Use>
bool ReadRows(const framework::CModuleContext& context, _Recordset& records, const char16_t* function, Use use) {
  try {
    for (; !records.Eof(); records.MoveNext()) use(records);
    return true;
  } catch (const _com_error& error) {
    framework::LogComError(context.module().logger(), function, error);
    return false;
  }
}

// The rows of the whitelist or the blacklist that no look-up finds, and a walk through those of them that have a type:
// entries with wildcards, and addresses that somebody has stored in another form than mail has.
com::Ptr<_Recordset> QueryWildcards(framework::CModuleContext& context, const char16_t* table);
using UseEntry = std::function<void(const std::u16string& entry, ListType type)>;
bool ReadWildcards(const framework::CModuleContext& context, _Recordset& records, const char16_t* function,
                   const UseEntry& use);

}  // namespace lists
