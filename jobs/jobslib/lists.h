// The three lists that travel, and their rows in tables and in exchange files.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "jobs/jobslib/job_parameters.h"

namespace jobs {

struct List {
  const char* title;  // with which the log's names of its jobs begin
  com::Ptr<_Connection> RunState::*database;
  const char16_t* table;
  const char16_t* opposite;  // the table of those whom nobody wants on both; may be null
  const char16_t* file_columns;
  std::string RunState::*file_name;
  const char* pattern;  // of the slaves' files on the master
  // Rows are an entry and its count, and the highest count wins. Else they are an entry, its type, a description and
  // the time of the decision for it; entry and type tell them apart, and the first one stays, with the latest time.
  bool is_counted;
  const char* without_rows;  // what the import says then

  const char16_t* number_column() const { return is_counted ? u"ccounter" : u"type"; }
};

// clang-format off
inline constexpr List kBlacklist = {
    "CBlacklist", &RunState::config, u"antispam2_blacklist", u"antispam2_whitelist",
    u"entry, type, description, decided",
    &RunState::blacklistxmlfile, "blacklist*.xml", false, "or no entries to import"};
inline constexpr List kWhitelist = {
    "CWhitelist", &RunState::config, u"antispam2_whitelist", u"antispam2_blacklist", u"*",
    &RunState::whitelistxmlfile, "whitelist*.xml", false, "no entries to import"};
inline constexpr List kAutoallow = {
    "CAutoallow", &RunState::autoallow, u"autoallow", nullptr, u"entry, ccounter",
    &RunState::autoallowxmlfile, "autoallow*.xml", true, "or no entries exist"};
// clang-format on

struct Row {
  std::u16string entry;
  LONG number;  // the type or the count
  std::optional<std::u16string> description;
  std::u16string decided = {};  // see modules/lists/decision_time.h; servers of older builds don't tell it
};

// All of these fail with a _com_error.

// A row without an entry or a whole number is left out, with an error line that names `source`.
std::vector<Row> ReadRows(const List& list, _Recordset& records, const std::string& source);
std::vector<Row> ReadExchangeFile(const List& list, const std::string& path, size_t most_bytes = SIZE_MAX);

// Adds rows to a recordset that has the list's columns.
class RowAppender {
 public:
  RowAppender(const List& list, com::Ptr<_Recordset> records);
  void Append(const Row& row) const;

 private:
  const com::Ptr<_Recordset> records_;
  ado::Field& entry_;
  ado::Field& number_;
  ado::Field *const description_, *const decided_;  // null for a counted list
};

// The query for the columns of an exchange file, without rows.
std::u16string SchemaQuery(const List& list);
// The columns are those of this server's table.
void WriteExchangeFile(const List& list, const std::vector<Row>& rows, const std::string& path, const RunState& run);

}  // namespace jobs
