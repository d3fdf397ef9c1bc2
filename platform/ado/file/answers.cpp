#include "platform/ado/file/answers.h"

#include <sqlite3.h>

namespace ado {
namespace {

constexpr size_t kMostAnswers = 4096;
constexpr size_t kLongestValues = 256;
constexpr size_t kMostRows = 4;
constexpr int kPlaceOfVersion = 18;
constexpr char kRollbackJournal = 1;  // with a write-ahead log a commit leaves the header as it is

// Nothing for a request whose answer is not kept.
std::optional<std::u16string> ValuesOf(const Request& request) {
  std::u16string values;
  for (const com::Variant& value : request.values) {
    if (value.vt != VT_BSTR) return std::nullopt;
    const std::u16string_view text = com::View(value.bstrVal);
    if (values.size() + text.size() >= kLongestValues) return std::nullopt;
    values.append(1, char16_t(text.size())).append(text);
  }
  return values;
}

}  // namespace

std::shared_ptr<Rows> Answers::Get(sqlite3* database, const Request& request,
                                   const std::function<std::shared_ptr<Rows>()>& ask) {
  std::optional<std::u16string> values = ValuesOf(request);
  if (!values || !sqlite3_get_autocommit(database)) return ask();
  std::shared_ptr<Rows> rows = Find(request.text, *values);
  if (rows && IsUnchanged(database)) return rows;
  try {
    rows = ask();
  } catch (...) {
    Forget();  // or the next answer would pretend that the trouble is over
    throw;
  }
  // Unchanged since before the question, so the answer is that of this version.
  if (IsUnchanged(database) && rows && rows->size() <= kMostRows) Keep(request.text, std::move(*values), rows);
  return rows;
}

std::shared_ptr<Rows> Answers::Find(const std::string& statement, const std::u16string& values) const {
  const auto answers = by_statement_.find(statement);
  if (answers == by_statement_.end()) return nullptr;
  const auto answer = answers->second.by_values.find(values);
  return answer == answers->second.by_values.end() ? nullptr : answer->second;
}

void Answers::Keep(const std::string& statement, std::u16string values, std::shared_ptr<Rows> rows) {
  if (count_ == kMostAnswers) Forget();
  OfStatement& answers = by_statement_[statement];
  if (rows->size() == 0) rows = answers.none ? answers.none : answers.none = rows;
  count_ += answers.by_values.emplace(std::move(values), std::move(rows)).second;
}

void Answers::Forget() {
  by_statement_.clear();
  count_ = 0;
}

// Through SQLite's own descriptor: to close another one would drop the locks that this process has on the file.
bool Answers::IsUnchanged(sqlite3* database) {
  sqlite3_file* file = nullptr;
  Version now = {};
  const bool is_read = sqlite3_file_control(database, "main", SQLITE_FCNTL_FILE_POINTER, &file) == SQLITE_OK &&
                       file->pMethods->xRead(file, now.data(), int(now.size()), kPlaceOfVersion) == SQLITE_OK;
  if (std::exchange(version_, now) == now && is_read && now[0] == kRollbackJournal) return true;
  Forget();
  return false;
}

}  // namespace ado
