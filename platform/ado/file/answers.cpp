/*
 * Keeps small query results and sorted column hashes in memory, shared by the connections of this
 * process to one file, and drops them when the file's header changes. Get and HashesOf read the
 * header before and after they ask the database, and keep what came only if both readings agree.
 * Inside a transaction both pass the memory by. `lock_` guards the maps but isn't held while the
 * database is asked, so that a slow query doesn't stop other threads.
 */
#include "platform/ado/file/answers.h"

#include <sqlite3.h>
#include <sys/stat.h>

namespace ado {
namespace {

constexpr size_t kMostAnswers = 4096;
constexpr size_t kLongestValues = 256;
constexpr size_t kMostRows = 4;
constexpr size_t kRowsPerQuestion = 64;  // that are read in the same time
constexpr int kPlaceOfVersion = 18;
constexpr char kRollbackJournal = 1;  // with a write-ahead log a commit leaves the header as it is

// Nothing for a request whose answer is not kept.
std::optional<std::u16string> ValuesOf(const Request& request) {
  std::u16string values;
  for (const com::Variant& value : request.values) {
    if (value.vt != VT_BSTR) return std::nullopt;
    const std::u16string_view text = com::View(value.bstrVal);
    if (values.size() + text.size() >= kLongestValues) return std::nullopt;
    // The length before each text keeps the lists apart: "ab", "c" gives 2ab1c, and "a", "bc"
    // gives 1a2bc. The limit above makes it fit into a char16_t.
    values.append(1, char16_t(text.size())).append(text);
  }
  return values;
}

}  // namespace

std::shared_ptr<Answers> Answers::Of(const std::string& path) {
  static std::mutex files_lock;
  // Never destroyed: databases are still read while the process ends.
  static auto& files = *new std::map<std::pair<dev_t, ino_t>, std::weak_ptr<Answers>>;
  struct stat file = {};
  // The file can't be identified, so these answers are entered nowhere and no later call finds
  // them.
  if (stat(path.c_str(), &file) != 0) return std::make_shared<Answers>();
  const std::lock_guard hold(files_lock);
  std::erase_if(files, [](const auto& entry) { return entry.second.expired(); });
  // Device and inode name the file, so that two paths to it lead to the same answers. The pointers
  // are weak: the answers go with their last user.
  std::weak_ptr<Answers>& known = files[{file.st_dev, file.st_ino}];
  std::shared_ptr<Answers> answers = known.lock();
  if (!answers) known = answers = std::make_shared<Answers>();
  return answers;
}

std::shared_ptr<Rows> Answers::Get(sqlite3* database, const Request& request,
                                   const std::function<std::shared_ptr<Rows>()>& ask) {
  std::optional<std::u16string> values = ValuesOf(request);
  // In a transaction the connection sees its own uncommitted changes, which others must not get.
  if (!values || !sqlite3_get_autocommit(database)) return ask();
  const std::optional<Version> version = VersionOf(database);
  if (!version) return ask();
  std::shared_ptr<Rows> rows = Find(*version, request.text, *values);
  // The same object goes to every caller with this request, so a change to it would show to the
  // others.
  if (rows) return rows;
  try {
    rows = ask();
  } catch (...) {
    const std::lock_guard hold(lock_);
    Forget();  // or the next answer would pretend that the trouble is over
    throw;
  }
  // A commit between the two readings could tie the rows to the wrong version.
  if (rows && rows->size() <= kMostRows && VersionOf(database) == version)
    Keep(*version, request.text, std::move(*values), rows);
  return rows;
}

std::shared_ptr<const Answers::Hashes> Answers::HashesOf(sqlite3* database, const std::string& column,
                                                         const std::function<Hashes()>& read) {
  const std::optional<Version> version = sqlite3_get_autocommit(database) ? VersionOf(database) : std::nullopt;
  if (!version) return nullptr;
  {
    const std::lock_guard hold(lock_);
    OfColumn& known = by_column_[column];
    // The size outlives a change, as the estimate of what reading anew will cost.
    if (known.version != *version) known = {.version = *version, .size = known.size};
    // If 6400 texts were read last, 6400 / 64 = 100: 99 questions get null and the hundredth
    // reads. Below 128 texts, or before the first reading, the first question does.
    if (known.hashes || ++known.questions < known.size / kRowsPerQuestion) return known.hashes;
    known.questions = 0;  // one thread reads them, and the others ask
  }
  const auto hashes = std::make_shared<const Hashes>(read());
  if (VersionOf(database) != version) return nullptr;
  const std::lock_guard hold(lock_);
  return (by_column_[column] = {*version, hashes, hashes->size()}).hashes;
}

// Through SQLite's own descriptor: to close another one would drop the locks that this process has on the file.
std::optional<Answers::Version> Answers::VersionOf(sqlite3* database) {
  sqlite3_file* file = nullptr;
  Version version = {};
  const bool is_read = sqlite3_file_control(database, "main", SQLITE_FCNTL_FILE_POINTER, &file) == SQLITE_OK &&
                       file->pMethods->xRead(file, version.data(), int(version.size()), kPlaceOfVersion) == SQLITE_OK;
  return is_read && version[0] == kRollbackJournal ? std::optional(version) : std::nullopt;
}

std::shared_ptr<Rows> Answers::Find(const Version& version, const std::string& statement,
                                    const std::u16string& values) {
  const std::lock_guard hold(lock_);
  ForgetOthers(version);
  const auto answers = by_statement_.find(statement);
  if (answers == by_statement_.end()) return nullptr;
  const auto answer = answers->second.by_values.find(values);
  return answer == answers->second.by_values.end() ? nullptr : answer->second;
}

void Answers::Keep(const Version& version, const std::string& statement, std::u16string values,
                   std::shared_ptr<Rows> rows) {
  const std::lock_guard hold(lock_);
  ForgetOthers(version);
  // Done before the reference below is taken, since clearing the map would leave it dangling.
  if (count_ == kMostAnswers) Forget();
  OfStatement& answers = by_statement_[statement];
  if (rows->size() == 0) rows = answers.none ? answers.none : answers.none = rows;
  count_ += answers.by_values.emplace(std::move(values), std::move(rows)).second;
}

// Called with `lock_` held, which can't be locked twice. The column hashes stay, as their entries
// carry versions of their own.
void Answers::ForgetOthers(const Version& version) {
  if (std::exchange(version_, version) != version) Forget();
}

void Answers::Forget() {
  by_statement_.clear();
  count_ = 0;
}

}  // namespace ado
