#include "platform/testing/new_settings.h"

#include <filesystem>

#include "platform/ado/collation.h"
#include "platform/ado/sql.h"
#include "platform/system/registry.h"
#include "platform/system/sqlite.h"
#include "platform/text/convert.h"

namespace fs = std::filesystem;

namespace testing_support {
namespace {

class Copy {
 public:
  explicit Copy(const fs::path& file) {
    if (sqlite3_open(file.c_str(), &database_) != SQLITE_OK) throw sqlite::Error(database_);
    ado::AddTextRules(database_);
    // Nobody needs it after a crash.
    sqlite::Execute(database_, "PRAGMA synchronous = OFF; PRAGMA journal_mode = MEMORY; BEGIN");
  }
  ~Copy() {
    sqlite3_exec(database_, "COMMIT", nullptr, nullptr, nullptr);
    sqlite3_close(database_);
  }

  void ReplaceInText(const std::string& from, const std::string& to) {
    std::vector<std::string> statements;
    {
      const sqlite::Statement columns(database_,
                                      "SELECT t.name, c.name FROM sqlite_schema t, pragma_table_info(t.name) c "
                                      "WHERE t.type = 'table' AND c.type LIKE '%TEXT%'");
      sqlite::Rows rows(columns);
      while (rows.Next()) {
        const std::string table = ado::Quote(rows.Text(0)), column = ado::Quote(rows.Text(1));
        statements.push_back("UPDATE " + table + " SET " + column + " = replace(" + column + ", ?1, ?2) WHERE instr(" +
                             column + ", ?1)");
      }
    }
    for (const std::string& sql : statements) sqlite::Rows(sqlite::Statement(database_, sql), from, to).Next();
  }

  // The registry's texts are bytes in UTF-16.
  void ReplaceInRegistry(const std::string& from, const std::string& to) {
    const std::u16string wide_from = text::FromUtf8(from), wide_to = text::FromUtf8(to);
    const sqlite::Statement statement(
        database_,
        "UPDATE entries SET data = CAST(replace(CAST(data AS TEXT), CAST(?1 AS TEXT), CAST(?2 AS TEXT)) AS BLOB) "
        "WHERE instr(data, ?1)");
    sqlite::Rows(statement, sqlite::Blob{wide_from.data(), wide_from.size() * 2},
                 sqlite::Blob{wide_to.data(), wide_to.size() * 2})
        .Next();
  }

 private:
  sqlite3* database_ = nullptr;
};

}  // namespace

void TakeNewSettings(const std::string& folder) {
  std::error_code missing;
  for (const fs::directory_entry& entry : fs::directory_iterator(QUILLON_NEW_INSTALLATION, missing)) {
    const fs::path file = folder / entry.path().filename();
    if (file.filename() == "spamscore" || file.filename() == "Data" || file.filename() == "reporter")
      fs::copy(entry.path(), file, fs::copy_options::recursive);
    if (!entry.is_regular_file() || entry.is_symlink()) continue;
    fs::copy_file(entry.path(), file);
    if (file.filename() == sys::kRegistryFile) Copy(file).ReplaceInRegistry(QUILLON_NEW_INSTALLATION, folder);
    if (file.extension() == ".mdb") Copy(file).ReplaceInText(QUILLON_NEW_INSTALLATION, folder);
  }
}

}  // namespace testing_support
