#include "platform/ado/file/file_provider.h"

#include <thread>

#include "platform/ado/collation.h"
#include "platform/ado/file/dialect.h"
#include "platform/ado/file/vain_waits.h"
#include "platform/ado/file/values.h"
#include "platform/ado/locked_error.h"
#include "platform/ado/native_error.h"
#include "platform/ado/sql.h"
#include "platform/com/error.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace ado {
namespace {

constexpr int kInstructionsAtATime = 1000;
constexpr int kLongestPauseMilliseconds = 10;

std::u16string CouldNotOpen(const std::string& path, std::u16string_view why) {
  return u"Could not open the database '" + text::FromUtf8(path) + u"': " + std::u16string(why) + u".";
}

[[noreturn]] void FailToOpen(const std::string& path, std::u16string_view why) {
  throw _com_error(E_FAIL, CouldNotOpen(path, why));
}

// The same for texts that the database takes for equal.
uint32_t HashOf(std::string_view text) {
  uint32_t hash = 0x811C9DC5;  // FNV-1a
  const auto add = [&](char16_t c) { hash = (hash ^ c) * 0x01000193; };
  if (text::IsAscii(text)) {
    for (const char c : text) add(char16_t(text::ToLowerAscii(c)));
  } else {
    for (const char16_t c : text::FoldCase(text::FromUtf8(text))) add(c);
  }
  return hash;
}

void TypeIndicator(sqlite3_context* context, int, sqlite3_value** arguments) noexcept {
  const char* const declaration = reinterpret_cast<const char*>(sqlite3_value_text(arguments[0]));
  sqlite3_result_int(context, IndicatorOfColumn(text::View(declaration)));
}

// The columns of a query whose LONGBINARY values are to stay in the file, with the sizes in their place. "" when one of
// them is computed.
std::string ColumnsWithSizes(const std::vector<Column>& columns) {
  std::string list;
  for (const Column& column : columns) {
    if (column.table.empty()) return {};
    AddToList(&list, column.type == kBytesType ? "length(" + Quote(column.in_table) + ")" : Quote(column.in_table));
  }
  return list;
}

// `columns` are given for a statement that yields sizes in the place of their bytes.
std::unique_ptr<Rows> ReadRows(sqlite3_stmt* statement, bool row_ids, std::vector<Column> columns = {}) {
  // The first step comes first: it prepares the statement anew, with other columns, when a table has changed.
  bool has_row = Step(statement);
  const int width = sqlite3_column_count(statement);
  if (width == 0) return nullptr;
  const bool has_sizes = !columns.empty();
  if (!has_sizes) columns = ColumnsOf(statement);
  columns.resize(width - row_ids);

  auto rows = std::make_unique<Rows>(std::move(columns), row_ids);
  for (; has_row; has_row = Step(statement)) {
    for (int i = 0; i < width; ++i) {
      const Value value = Keep(statement, i, rows.get());
      const bool is_size =
          has_sizes && i < width - 1 && rows->columns()[i].type == kBytesType && value.kind == Value::kInteger;
      rows->Add(is_size ? Value{.integer = 0, .size = ULONG(value.integer), .kind = Value::kLeftOut} : value);
    }
  }
  return rows;
}

}  // namespace

// Readers share their waits. Writers do not, for they also wait for locks that keep no reader out.
template <class Query>
auto FileProvider::AsReader(Query query) {
  const auto leave = [](bool* is_reader) { *is_reader = false; };
  const std::unique_ptr<bool, decltype(leave)> reading(&is_reader_);
  is_reader_ = true;
  auto result = query();
  vain_waits::Forget(sqlite3_db_filename(database(), "main"));
  return result;
}

FileProvider::FileProvider(const std::string& path, Options options) : options_(std::move(options)), use_(path) {
  AwaitUse(path);
  OpenFile(path);
  try {
    // Reads the schema, so that a damaged file shows here.
    const bool has_pages = AsReader([this] {
      const StatementInUse pages = Prepared("PRAGMA page_count");
      return Step(pages.get()) && sqlite3_column_int64(pages.get(), 0) != 0;
    });
    if (!has_pages) throw _com_error(E_FAIL, u"the file is empty");
  } catch (const LockedError& error) {
    throw LockedError(CouldNotOpen(path, error.Description()));
  } catch (const _com_error& error) {
    FailToOpen(path, error.Description());
  }
}

void FileProvider::AwaitUse(const std::string& path) {
  for (int pauses = 0; !(options_.is_exclusive ? use_.TryExclusive() : use_.TryShared()); ++pauses) {
    if (options_.is_exclusive || !PauseForOthers(pauses)) throw LockedError(CouldNotOpen(path, u"it is in use"));
  }
}

// The check comes first because SQLite has names that stand for a database without a file.
void FileProvider::OpenFile(const std::string& path) {
  if (!sys::FileExists(path)) throw NativeError(kNativeMissingFile, CouldNotOpen(path, u"there is no such file"));
  sqlite3* handle = nullptr;
  const int result = sqlite3_open_v2(path.c_str(), &handle, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
  database_.reset(handle);
  if (result != SQLITE_OK) FailToOpen(path, text::FromUtf8(sqlite3_errstr(result)));
  place_.emplace(sqlite3_db_filename(handle, "main"));
  answers_ = Answers::Of(path);

  const auto pause = [](void* self, int pauses) -> int {
    return static_cast<FileProvider*>(self)->PauseForOthers(pauses);
  };
  const auto is_cancelled = [](void* self) -> int { return static_cast<FileProvider*>(self)->IsCancelled(); };
  sqlite3_busy_handler(handle, pause, this);
  if (options_.is_cancelled) sqlite3_progress_handler(handle, kInstructionsAtATime, is_cancelled, this);
  AddTextRules(handle);
  sqlite3_create_function(handle, "type_indicator", 1, SQLITE_UTF8, nullptr, TypeIndicator, nullptr, nullptr);
}

// False when it is time to give up.
bool FileProvider::PauseForOthers(int pauses_so_far) {
  const auto now = std::chrono::steady_clock::now();
  if (pauses_so_far == 0) waiting_since_ = now;
  if (IsCancelled()) return false;
  const char* const read_file = is_reader_ ? sqlite3_db_filename(database(), "main") : nullptr;
  if (read_file && vain_waits::IsKnown(read_file, options_.command_timeout)) return false;
  if (now - waiting_since_ >= options_.command_timeout) {
    if (read_file) vain_waits::Note(read_file, options_.command_timeout);
    return false;
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(std::min(pauses_so_far + 1, kLongestPauseMilliseconds)));
  return true;
}

// A value that is open for reading would keep its lock, and a transaction from ending.
StatementInUse FileProvider::Prepared(const std::string& sql) const {
  reading_.value.reset();
  return statements_.Get(database(), sql);
}

void FileProvider::Execute(const std::string& sql, const std::vector<com::Variant>& values) {
  const StatementInUse statement = Prepared(sql);
  BindParameters(statement.get(), values);
  Step(statement.get());
}

Outcome FileProvider::Run(const Request& request) {
  if (!request.is_look_up) return RunAnew(request);
  return {answers_->Get(database(), request, [&] { return RunAnew(request).rows; })};
}

bool FileProvider::MayHave(const std::string& table, const std::string& column,
                           const std::vector<std::u16string>& texts) {
  const auto read = [&] { return ReadHashes(table, column); };
  const std::shared_ptr<const Answers::Hashes> hashes = answers_->HashesOf(database(), table + '.' + column, read);
  return !hashes || std::ranges::any_of(texts, [&](const std::u16string& text) {
    return std::ranges::binary_search(*hashes, HashOf(text::ToUtf8(text)));
  });
}

Answers::Hashes FileProvider::ReadHashes(const std::string& table, const std::string& column) {
  return AsReader([&] {
    const StatementInUse texts = Prepared("SELECT " + Quote(column) + " FROM " + Quote(table));
    Answers::Hashes hashes;
    while (Step(texts.get())) {
      const auto* const text = reinterpret_cast<const char*>(sqlite3_column_text(texts.get(), 0));
      if (text) hashes.push_back(HashOf({text, size_t(sqlite3_column_bytes(texts.get(), 0))}));
    }
    std::ranges::sort(hashes);
    return hashes;
  });
}

Outcome FileProvider::RunAnew(const Request& request) {
  const std::string text = request.kind == Request::kProcedure ? QueryOfProcedure(request.text) : request.text;
  SqlText sql(text);
  if (sql.IsSetting()) return {};
  if (sql.Is(0, "CREATE") && sql.Is(1, "PROCEDURE")) return CreateProcedure(sql), Outcome();
  if (sql.Is(0, "DROP") && sql.Is(1, "PROCEDURE")) return DropProcedure(sql.NameAt(2)), Outcome();

  const sqlite3_int64 changes_before = sqlite3_total_changes64(database());
  const auto fetch = [&] { return Fetch(ToSqlite(std::move(sql)), request); };
  std::unique_ptr<Rows> rows = sql.Is(0, "SELECT") || sql.IsName() ? AsReader(fetch) : fetch();
  return {std::move(rows), LONG(sqlite3_total_changes64(database()) - changes_before)};
}

std::unique_ptr<Rows> FileProvider::Fetch(const std::string& sql, const Request& request) {
  if (request.lock == Lock::kOptimistic || request.lock == Lock::kPiecewise) {
    if (std::unique_ptr<Rows> rows = FetchForChanging(sql, request)) return rows;
  }
  const StatementInUse statement = Prepared(sql);
  BindParameters(statement.get(), request.values);
  return ReadRows(statement.get(), false);
}

// With the ids of the rows, by which they can be changed. Null when they have none.
std::unique_ptr<Rows> FileProvider::FetchForChanging(const std::string& sql, const Request& request) {
  if (WithRowId(sql).empty()) return nullptr;
  std::vector<Column> columns;
  if (request.lock == Lock::kPiecewise) {
    columns = ReadRows(Prepared("SELECT * FROM (" + sql + ") LIMIT 0").get(), false)->columns();
  }
  const std::string sizes = ColumnsWithSizes(columns);
  if (sizes.empty()) columns.clear();

  StatementInUse statement;
  try {
    statement = Prepared(WithRowId(sql, sizes));
  } catch (const _com_error& error) {
    if (error.Error() != kBadStatement) throw;
    return nullptr;  // a join or a view; any other fault shows again in the query as it was given
  }
  BindParameters(statement.get(), request.values);
  return ReadRows(statement.get(), true, std::move(columns));
}

void FileProvider::RunNative(const std::string& script) {
  reading_.value.reset();
  if (sqlite3_exec(database(), script.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK) Fail(database());
}

// SQLite may have done it already, after a full disk. If it cannot do so now, the journal does at the next read.
void FileProvider::Rollback() {
  reading_.value.reset();
  sqlite3_exec(database(), "ROLLBACK", nullptr, nullptr, nullptr);
}

}  // namespace ado
