// The databases' part of the seeds. SQLite itself reads each file, into an empty database in memory. What the files say
// is joined in a second one, and the installation's database then gets what it lacks of that.
//
// A table with a PRIMARY KEY holds settings: its rows are found again by their key; missing ones are added, and those
// that are there get the values of new columns. Any other table is a list of the user's, also one whose key is
// AUTOINCREMENT: its first entries come only with the new table, so one that was deleted does not return.
#include "platform/ado/collation.h"
#include "platform/ado/sql.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/sqlite.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/join.h"
#include "setup/setup.h"

namespace setup {
namespace {

// The connection's databases: of the file being read, of all files, and the installation's.
const std::string kFile = "main";
const std::string kJoined = "joined";
const std::string kInstalled = "installed";

constexpr int kBusyMilliseconds = 5000;

struct Column {
  std::string name;  // quoted
  std::string declaration;
  bool is_key = false;
  bool is_counter = false;  // AUTOINCREMENT
};
using Columns = std::vector<Column>;

template <class Condition>
Columns Only(Columns columns, Condition condition) {
  std::erase_if(columns, [&](const Column& column) { return !condition(column); });
  return columns;
}

std::string Names(const Columns& columns) {
  return text::Join(columns, ", ", &Column::name);
}

// What would go wrong only later: at a comparison, or in an installation that has the table already.
void CheckRules(const std::string& column, std::string_view type, std::string_view collation, bool needs_value) {
  if (text::ToLowerAscii(type).find("text") != type.npos && collation != "NOCASE") {
    throw std::runtime_error(column + " is text and needs COLLATE NOCASE");
  }
  if (needs_value) throw std::runtime_error(column + " is NOT NULL and needs a DEFAULT for rows that are there");
}

class JoinedSeeds {
 public:
  JoinedSeeds() {
    if (sqlite3_open(":memory:", &database_) != SQLITE_OK) throw std::bad_alloc();
    sqlite3_busy_timeout(database_, kBusyMilliseconds);
    ado::AddTextRules(database_);
    Execute("ATTACH ':memory:' AS " + kJoined);
  }
  ~JoinedSeeds() { sqlite3_close(database_); }
  JoinedSeeds(const JoinedSeeds&) = delete;
  JoinedSeeds& operator=(const JoinedSeeds&) = delete;

  void Read(const std::string& sql) {
    Execute(sql);
    AddMissing(kFile, kJoined);
    for (const Entry& table : Entries(kFile, "table")) Execute("DROP TABLE " + ado::Quote(table.name));
  }

  void AddTo(const std::string& path) {
    sqlite::Rows(sqlite::Statement(database_, "ATTACH ? AS " + kInstalled), path).Next();
    sqlite::Transaction transaction(database_);
    AddMissing(kJoined, kInstalled);
    transaction.Commit();
  }

 private:
  struct Entry {
    std::string name;
    std::string sql;  // "CREATE TABLE name ...": SQLite keeps it in this form
  };

  void Execute(const std::string& sql) { sqlite::Execute(database_, sql); }
  std::vector<Entry> Entries(const std::string& in, std::string_view type);
  Columns ColumnsOf(const std::string& in, const std::string& table);

  void AddMissing(const std::string& from, const std::string& to);
  void AddTable(const std::string& from, const std::string& to, const Entry& table);
  void AddSettings(const std::string& source, const std::string& target, const Columns& columns, const Columns& fresh);

  sqlite3* database_ = nullptr;
};

std::vector<JoinedSeeds::Entry> JoinedSeeds::Entries(const std::string& in, std::string_view type) {
  std::vector<Entry> entries;
  const sqlite::Statement statement(
      database_, "SELECT name, sql FROM " + in + ".sqlite_schema WHERE type = ? AND name NOT GLOB 'sqlite_*'");
  sqlite::Rows rows(statement, type);
  while (rows.Next()) entries.push_back({std::string(rows.Text(0)), std::string(rows.Text(1))});
  return entries;
}

// None for a missing table.
Columns JoinedSeeds::ColumnsOf(const std::string& in, const std::string& table) {
  Columns columns;
  const sqlite::Statement statement(database_,
                                    "SELECT name, type || iif(\"notnull\", ' NOT NULL', '') || "
                                    "ifnull(' DEFAULT ' || dflt_value, ''), dflt_value FROM pragma_table_info(?, ?)");
  sqlite::Rows rows(statement, table, in);
  while (rows.Next()) {
    const std::string name(rows.Text(0));
    const char *type = nullptr, *collation = nullptr;
    int not_null = 0, is_key = 0, is_counter = 0;
    sqlite3_table_column_metadata(database_, in.c_str(), table.c_str(), name.c_str(), &type, &collation, &not_null,
                                  &is_key, &is_counter);
    if (in == kFile)
      CheckRules(table + "." + name, text::View(type), collation, not_null && !is_key && rows.Text(2).empty());
    const std::string quoted = ado::Quote(name);
    columns.push_back(
        {quoted, text::Format("%s %s COLLATE %s", quoted, rows.Text(1), collation), is_key != 0, is_counter != 0});
  }
  return columns;
}

void JoinedSeeds::AddMissing(const std::string& from, const std::string& to) {
  for (const Entry& table : Entries(from, "table")) AddTable(from, to, table);
  constexpr std::pair<const char*, std::string_view> kBesideTables[] = {{"index", "INDEX "}, {"trigger", "TRIGGER "}};
  for (const auto& [type, word] : kBesideTables) {
    const std::vector<Entry> there = Entries(to, type);
    for (Entry& entry : Entries(from, type)) {
      const auto is_same = [&](const Entry& other) { return text::EqualNoCaseAscii(other.name, entry.name); };
      if (std::any_of(there.begin(), there.end(), is_same)) continue;
      Execute(entry.sql.insert(entry.sql.find(word) + word.size(), to + "."));
    }
  }
}

void JoinedSeeds::AddTable(const std::string& from, const std::string& to, const Entry& table) {
  const Columns columns = ColumnsOf(from, table.name);
  const Columns there = ColumnsOf(to, table.name);
  const std::string source = from + "." + ado::Quote(table.name);
  const std::string target = to + "." + ado::Quote(table.name);
  const Columns missing = Only(columns, [&](const Column& column) {
    return std::none_of(there.begin(), there.end(),
                        [&](const Column& other) { return text::EqualNoCaseAscii(other.name, column.name); });
  });
  if (there.empty()) {
    Execute(std::string(table.sql).insert(std::string_view("CREATE TABLE ").size(), to + "."));
  } else {
    for (const Column& column : missing) Execute("ALTER TABLE " + target + " ADD COLUMN " + column.declaration);
  }

  // All that is joined is new, whichever file brought it.
  const bool is_joined = to == kJoined;
  const bool is_list =
      std::none_of(columns.begin(), columns.end(), [](const Column& c) { return c.is_key && !c.is_counter; });
  if (!is_list) {
    AddSettings(source, target, columns, is_joined ? columns : missing);
  } else if (is_joined || there.empty()) {
    const std::string names = Names(Only(columns, [](const Column& column) { return !column.is_counter; }));
    Execute(text::Format("INSERT INTO %s (%s) SELECT %s FROM %s", target, names, names, source));
  }
}

// Rows that are there get the values of the `fresh` columns.
void JoinedSeeds::AddSettings(const std::string& source, const std::string& target, const Columns& columns,
                              const Columns& fresh) {
  std::string same_key;
  for (const Column& column : columns) {
    if (column.is_key) same_key += text::Format(" AND old.%s = seed.%s", column.name, column.name);
  }
  for (const Column& column : fresh) {
    if (column.is_key) continue;
    Execute(text::Format("UPDATE %s AS old SET %s = seed.%s FROM %s AS seed WHERE seed.%s IS NOT NULL%s", target,
                         column.name, column.name, source, column.name, same_key));
  }
  const std::string names = Names(columns);
  Execute(
      text::Format("INSERT INTO %s (%s) SELECT %s FROM %s AS seed "
                   "WHERE NOT EXISTS (SELECT 1 FROM %s AS old WHERE 1%s)",
                   target, names, names, source, target, same_key));
}

// A failure names the file it is about.
template <class Step>
void With(std::string_view file, Step step) {
  try {
    step();
  } catch (const std::runtime_error& error) {
    throw std::runtime_error(std::string(file) + ": " + error.what());
  }
}

void Check(bool done) {
  if (!done) throw std::runtime_error(text::ToUtf8(sys::ErrorText(sys::LastError())));
}

}  // namespace

void AddTables(const std::string& database, std::span<const Seed> seeds, const std::string& folder) {
  const std::string in_sql = ReplaceAll(folder, "'", "''");  // the placeholder stands inside a text
  const bool is_new = !sys::FileExists(database);
  const std::string path = is_new ? database + ".new" : database;
  {
    JoinedSeeds joined;
    for (const Seed& seed : seeds) With(seed.file, [&] { joined.Read(ReplaceAll(seed.text, kFolder, in_sql)); });
    With(path, [&] {
      sys::File file;
      if (is_new) Check(file.Open(path, {.disposition = sys::Disposition::kCreateAlways, .write = true}));
      file.Close();
      joined.AddTo(path);
    });
  }
  if (is_new) With(database, [&] { Check(sys::MoveFile(path, database, false)); });
}

}  // namespace setup
