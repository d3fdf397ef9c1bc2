#include "outside/scanfw/quarantine_copy.h"

#include <endian.h>

#include <thread>

#include "platform/com/error.h"

namespace scanfw::store {
namespace {

constexpr LONGLONG kMailsOfStep = 256;
constexpr size_t kBytesOfStep = 2 << 20;

// An older store gives the id of a released mail to the next one, so a mail is known by its label: all but its text.
constexpr char kLabels[] =
    "SELECT id, quote(emailid) || quote(processtime) || quote(pluginid) || quote(moduleid) || quote(blockreport) ||"
    " quote(messageid) || quote(sender) || quote(recipients) || quote(subject) || quote(length(content))"
    " FROM mails WHERE id > ? AND id <= ? ORDER BY id LIMIT ?";
constexpr char kRead[] = "SELECT * FROM mails WHERE id = ?";
constexpr char kWrite[] = "INSERT INTO mails VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)";

// Busy writers leave only short gaps, so it looks often; for a minute.
int WaitForAGap(void*, int tries) {
  std::this_thread::sleep_for(std::chrono::microseconds(200));
  return tries < 300'000;
}

// The store stands still while it exists.
class Reading {
 public:
  explicit Reading(const Database& store) : store_(store) { sqlite::Execute(store, "BEGIN"); }
  ~Reading() { sqlite3_exec(store_, "ROLLBACK", nullptr, nullptr, nullptr); }

 private:
  const Database& store_;
};

template <class... Values>
LONGLONG NumberOf(sqlite3* database, std::string_view query, const Values&... values) {
  const sqlite::Statement statement(database, query);
  sqlite::Rows row(statement, values...);
  return row.Next() ? row.Number(0) : 0;
}

// The "file change counter" of SQLite's file format. A descriptor of our own would free SQLite's locks when it closes.
DWORD CommitsOf(sqlite3* database) {
  constexpr int kPlaceInHeader = 24;
  sqlite3_file* file = nullptr;
  uint32_t counter = 0;
  if (sqlite3_file_control(database, "main", SQLITE_FCNTL_FILE_POINTER, &file) != SQLITE_OK ||
      file->pMethods->xRead(file, &counter, sizeof counter, kPlaceInHeader) != SQLITE_OK)
    throw _com_error(E_FAIL, u"The store cannot be read.");
  return be32toh(counter);
}

std::map<LONGLONG, std::string> LabelsOf(sqlite3* database, LONGLONG after, LONGLONG last, LONGLONG limit = -1) {
  const sqlite::Statement statement(database, kLabels);
  std::map<LONGLONG, std::string> labels;
  for (sqlite::Rows rows(statement, after, last, limit); rows.Next();) labels.emplace(rows.Number(0), rows.Text(1));
  return labels;
}

[[noreturn]] void RaiseDamage() {
  throw _com_error(E_FAIL, u"The copy does not agree with the store.");
}

}  // namespace

struct Copy::Mail {
  Mail(const sqlite::Statement& read, LONGLONG id) {
    sqlite::Rows row(read, id);
    if (!row.Next()) RaiseDamage();
    for (int column = 0; column < sqlite3_column_count(read.handle()); ++column) {
      values.emplace_back(sqlite3_value_dup(sqlite3_column_value(read.handle(), column)), sqlite3_value_free);
      if (!values.back()) throw std::bad_alloc();
    }
  }
  size_t size() const { return size_t(sqlite3_value_bytes(values.back().get())); }

  std::vector<std::unique_ptr<sqlite3_value, void (*)(sqlite3_value*)>> values;
};

Copy::Copy(const std::string& from, const std::string& to) : store_(from), copy_(to) {
  sqlite3_busy_handler(store_, WaitForAGap, nullptr);
  sqlite::Execute(copy_, "PRAGMA synchronous = OFF; PRAGMA journal_mode = MEMORY");
  sqlite::Execute(copy_, kReturnRoom);
  sqlite::Execute(copy_, kTables);
}

void Copy::CatchUp(const std::function<void()>& after_step) {
  Mark now;
  EvenOut(StartOfChanges(&now), after_step);
  mark_ = now;
}

void Copy::Complete() {
  const LONGLONG after = StartOfChanges(nullptr);
  if (EvenOut(after, {}) > 0 && EvenOut(after, {}) > 0) RaiseDamage();
  KeepIdsUsed();
}

void Copy::CheckFile() const {
  if (!sqlite::IsWhole(copy_)) RaiseDamage();
}

// The id behind which the store may differ from the copy. With as many new mails as commits, no commit removed one.
LONGLONG Copy::StartOfChanges(Mark* now) {
  const Reading reading(store_);
  if (!store_.HasTable("mails")) return kBeforeAll;
  const DWORD commits = CommitsOf(store_);
  if (now) *now = {commits, NumberOf(store_, "SELECT max(id) FROM mails")};
  if (mark_.last_id == kBeforeAll) return kBeforeAll;
  const LONGLONG came = NumberOf(store_, "SELECT count(*) FROM mails WHERE id > ?", mark_.last_id);
  return commits - mark_.commits == came ? mark_.last_id : kBeforeAll;
}

// How many mails it has removed or added.
size_t Copy::EvenOut(LONGLONG after, const std::function<void()>& after_step) {
  size_t changes = 0;
  for (bool more = true; more;) {
    Labels gone;
    std::vector<Mail> missing;
    more = ReadStep(&after, &gone, &missing);
    WriteStep(gone, missing);
    changes += gone.size() + missing.size();
    if (after_step) after_step();
  }
  return changes;
}

// Compares the next mails and moves `after` on. False when it has reached the end.
bool Copy::ReadStep(LONGLONG* after, Labels* gone, std::vector<Mail>* missing) {
  const Reading reading(store_);
  if (!store_.HasTable("mails")) return false;
  const Labels stored = LabelsOf(store_, *after, INT64_MAX, kMailsOfStep);
  LONGLONG last = std::ssize(stored) < kMailsOfStep ? INT64_MAX : stored.rbegin()->first;
  *gone = LabelsOf(copy_, *after, last);
  const sqlite::Statement read(store_, kRead);
  size_t bytes = 0;
  for (const auto& [id, label] : stored) {
    if (const auto copied = gone->find(id); copied != gone->end() && copied->second == label) {
      gone->erase(copied);
    } else if ((bytes += missing->emplace_back(read, id).size()) >= kBytesOfStep) {
      last = id;
      break;
    }
  }
  gone->erase(gone->upper_bound(last), gone->end());
  *after = last;
  return last != INT64_MAX;
}

void Copy::WriteStep(const Labels& gone, const std::vector<Mail>& missing) {
  sqlite::Transaction transaction(copy_);
  const sqlite::Statement remove(copy_, "DELETE FROM mails WHERE id = ?"), write(copy_, kWrite);
  for (const auto& [id, label] : gone) sqlite::Rows(remove, id).Next();
  for (const Mail& mail : missing) {
    int parameter = 0;
    for (const auto& value : mail.values)
      if (sqlite3_bind_value(write.handle(), ++parameter, value.get()) != SQLITE_OK) throw sqlite::Error(copy_);
    sqlite::Rows(write).Next();
  }
  transaction.Commit();
}

// The ids of released mails are not given out again.
void Copy::KeepIdsUsed() {
  if (!store_.HasTable("sqlite_sequence")) return;
  const LONGLONG last = NumberOf(store_, "SELECT seq FROM sqlite_sequence WHERE name = 'mails'");
  sqlite::Execute(
      copy_, "DELETE FROM sqlite_sequence; INSERT INTO sqlite_sequence VALUES ('mails', " + std::to_string(last) + ")");
}

}  // namespace scanfw::store
