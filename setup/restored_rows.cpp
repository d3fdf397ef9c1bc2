// Databases that grow by themselves aren't replaced when a backup is restored: what has come since stays in them, and
// they get what they lack.
#include <filesystem>

#include "platform/ado/open_file.h"
#include "platform/text/format.h"
#include "setup/setup.h"

namespace setup {
namespace {

struct Growing {
  const char* table;
  const char* row;  // tells it from the others
  const char* what;
};
constexpr Growing kGrowing[] = {
    {"mails", "ifnull(emailid, '') || ' ' || ifnull(processtime, '') || ' ' || ifnull(recipients, '')",
     "mails of the quarantine"},
    {"log_in", "id", "records of incoming mail"},
    {"log_in_att", "id", "records of attachments that came"},
    {"log_out", "id", "records of outgoing mail"},
    {"log_out_att", "id", "records of attachments that left"},
    {"log_as", "id", "records of verdicts"},
    {"log_as_neutral", "id", "records of what was found"},
    {"Perm_Triplets", "IP || ' ' || Sender || ' ' || Recipient", "senders that greylisting knows"},
    {"autoallow", "entry", "learnt addresses"},
};

// The rows are found first: a statement that reads its own table would keep all that it brings in memory.
constexpr char kTakeMissingRows[] =
    "CREATE TEMP TABLE missing AS SELECT rowid AS place FROM restored.%s WHERE %s NOT IN (SELECT %s FROM main.%s);"
    "INSERT INTO main.%s (%S) SELECT %S FROM restored.%s WHERE rowid IN (SELECT place FROM missing)";

// Without a key that the table gives by itself. An older version may have had fewer columns.
std::u16string CommonColumns(const com::Ptr<_Connection>& database, const char* table) {
  return database
      ->Execute(text::Format(u"SELECT group_concat('\"' || name || '\"') AS names FROM pragma_table_info('%S', 'main') "
                             u"WHERE NOT pk AND name IN (SELECT name FROM pragma_table_info('%S', 'restored'))",
                             table, table))
      ->Field(u"names")
      .Text();
}

LONG TakeMissingRows(const com::Ptr<_Connection>& database, const Growing& growing) {
  const auto& [table, row, what] = growing;
  const std::u16string columns = CommonColumns(database, table);
  if (columns.empty()) return 0;
  ado::Transaction transaction(database);
  database->ExecuteNative(text::Format(kTakeMissingRows, table, row, row, table, table, columns, columns, table));
  const LONG count = database->Execute(u"SELECT count(*) AS count FROM missing")->Field(u"count").Number();
  database->ExecuteNative("DROP TABLE missing");
  transaction.Commit();
  return count;
}

}  // namespace

std::vector<std::string> TakeRestoredRows(const std::string& folder) {
  std::vector<std::string> taken;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
    if (!entry.is_regular_file()) continue;
    const std::string place = std::filesystem::relative(entry.path(), folder);
    const com::Ptr<_Connection> database = ado::OpenFile(sys::JoinPath(sys::InstallationFolder(), place));
    ado::NewCommand(database, u"ATTACH ? AS restored")->Execute({com::Variant(text::FromUtf8(entry.path().string()))});
    for (const Growing& growing : kGrowing) {
      const LONG count = TakeMissingRows(database, growing);
      if (count > 0) taken.push_back(text::Format("%s: %d", growing.what, count));
    }
  }
  return taken;
}

}  // namespace setup
