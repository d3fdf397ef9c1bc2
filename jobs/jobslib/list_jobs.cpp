#include "jobs/jobslib/list_jobs.h"

#include <ranges>
#include <span>
#include <unordered_map>

#include "jobs/jobslib/files.h"
#include "jobs/jobslib/log.h"
#include "jobs/jobslib/settings.h"
#include "modules/lists/decision_time.h"
#include "modules/lists/list_type.h"
#include "modules/teaching/learnt_addresses.h"
#include "platform/com/described.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace jobs {
namespace {

// The filters wait while a transaction is written, and others who write get their turn in the pause behind it.
constexpr size_t kRowsOfATransaction = 800;
constexpr DWORD kPauseMilliseconds = 1;

// In memory, of one server's list and of the merged one: some 400,000 rows. Small archives can hold any number.
constexpr size_t kMostMergedBytes = 64'000'000;

// A list's table, as it takes merged rows.
class Table {
 public:
  Table(const List& list, const com::Ptr<_Connection>& database)
      : list_(list),
        database_(database),
        find_(Command(list.is_counted ? u"SELECT id, ccounter FROM %s WHERE entry = ?"
                                      : u"SELECT id, decided FROM %s WHERE entry = ? AND type = ?",
                      list.table)),
        raise_(Command(
            list.is_counted ? u"UPDATE %s SET ccounter = ? WHERE id = ?" : u"UPDATE %s SET decided = ? WHERE id = ?",
            list.table)),
        appender_(list, ForAppending()) {
    if (list.opposite) {
      find_opposite_ = Command(u"SELECT id, decided FROM %s WHERE entry = ? AND type IN (?, ?, ?)", list.opposite);
      remove_opposite_ = Command(u"DELETE FROM %s WHERE id = ?", list.opposite);
    }
    // A transaction whose pages do not fit into the cache shuts readers out long before its end.
    database_->ExecuteNative("PRAGMA cache_size = -32768");
  }

  // Whether they have changed anything.
  bool Take(std::span<const Row> rows) const {
    ado::Transaction transaction(database_);
    bool is_changed = false;
    for (const Row& row : rows) {
      if (!IsOverruled(row)) is_changed |= Take(row);
    }
    transaction.Commit();
    return is_changed;
  }

 private:
  com::Ptr<_Command> Command(const char16_t* statement, const char16_t* table) const {
    return ado::NewCommand(database_, text::Format(statement, table));
  }

  com::Ptr<_Recordset> ForAppending() const {
    com::Ptr<_Recordset> records = ado::NewRecordset();
    records->Open(SchemaQuery(list_), database_, ado::Lock::kAppendOnly);
    return records;
  }

  // Of an address that one server allows and another one blocks, the later decision stays. Where nobody knows which
  // that is, both do.
  bool IsOverruled(const Row& row) const {
    if (!list_.opposite) return false;
    std::vector values = {com::Variant(row.entry)};
    for (const LONG type : lists::TypesOfSameRole(row.number)) values.emplace_back(type);
    for (const com::Ptr<_Recordset> other = find_opposite_->Execute(values); !other->Eof(); other->MoveNext()) {
      const std::u16string decided = other->Field(u"decided").Text();
      if (decided > row.decided) return true;
      if (decided < row.decided) remove_opposite_->Execute({other->Field(u"id").Value()});
    }
    return false;
  }

  bool Take(const Row& row) const {
    std::vector values = {com::Variant(row.entry)};
    if (!list_.is_counted) values.emplace_back(row.number);
    const com::Ptr<_Recordset> local = find_->Execute(values);
    if (local->Eof()) {
      appender_.Append(row);
    } else if (list_.is_counted && local->Field(u"ccounter").Number(0) < row.number) {
      raise_->Execute({com::Variant(row.number), local->Field(u"id").Value()});
    } else if (!list_.is_counted && local->Field(u"decided").Text() < row.decided) {
      raise_->Execute({com::Variant(row.decided), local->Field(u"id").Value()});
    } else {
      return false;
    }
    return true;
  }

  const List& list_;
  const com::Ptr<_Connection> database_;
  const com::Ptr<_Command> find_, raise_;
  com::Ptr<_Command> find_opposite_, remove_opposite_;  // where there is an opposite list
  const RowAppender appender_;
};

class MergedRows {
 public:
  // Rows that repeat within the base stay.
  MergedRows(const List& list, std::vector<Row> base) : list_(list), rows_(std::move(base)) {
    for (size_t i = 0; i < rows_.size(); ++i) places_.try_emplace(KeyOf(rows_[i]), i);
    for (const Row& row : rows_) bytes_ += SizeOf(row);
  }

  // Gives how many new ones there was no room for.
  size_t Add(std::vector<Row> rows) {
    size_t left_out = 0;
    for (Row& row : rows) {
      std::u16string key = KeyOf(row);
      if (const auto place = places_.find(key); place != places_.end()) {
        Row& merged = rows_[place->second];
        if (list_.is_counted) merged.number = std::max(merged.number, row.number);
        merged.decided = std::max(merged.decided, row.decided);
      } else if (bytes_ + SizeOf(row) > kMostMergedBytes) {
        ++left_out;
      } else {
        bytes_ += SizeOf(row);
        places_.emplace(std::move(key), rows_.size());
        rows_.push_back(std::move(row));
      }
    }
    return left_out;
  }

  const std::vector<Row>& rows() const { return rows_; }

 private:
  static size_t SizeOf(const Row& row) {
    return sizeof row +
           (row.entry.size() + row.description.value_or(u"").size() + row.decided.size()) * sizeof(char16_t);
  }

  std::u16string KeyOf(const Row& row) const {
    std::u16string key = text::FoldCase(row.entry);
    if (!list_.is_counted) key += {char16_t(row.number), char16_t(row.number >> 16)};
    return key;
  }

  const List& list_;
  std::vector<Row> rows_;
  size_t bytes_ = 0;
  std::unordered_map<std::u16string, size_t> places_;  // of the first row with each key
};

}  // namespace

CListJob::CListJob(const char* kind, std::string name, const List& list)
    : CAbstractJob(text::Format("%s%s", list.title, kind), std::move(name)), list_(list) {}

bool CListJob::IsStopped(const CJobParameters& parameters) const {
  if (!parameters.IsStopEventSignalled()) return false;
  LogInfo("%s::Execute [%s] - stop event signalled! Exiting", kind(), GetName());
  return true;
}

bool CListExportJob::Run(CJobParameters& parameters) {
  const std::string path = sys::JoinPath(parameters.work_dir, WithHostName(parameters.*list_.file_name));
  LogInfo("%s::Execute [%s] - export filename [%s]", kind(), GetName(), path);
  const com::Ptr<_Connection>& database = parameters.*list_.database;
  if (list_.opposite) {  // a clock was wrong: nobody knows when that was, but the next decision is later
    ado::NewCommand(database, text::Format(u"UPDATE %s SET decided = '' WHERE decided > ?", list_.table))
        ->Execute({com::Variant(lists::DecisionTimeOfNow())});
  }
  const com::Ptr<_Recordset> records =
      database->Execute(text::Format(u"SELECT %s FROM %s", list_.file_columns, list_.table));
  const std::vector<Row> rows = ReadRows(list_, *records.get(), text::ToUtf8(list_.table));
  if (IsStopped(parameters)) return false;
  if (rows.empty()) LogError("%s::Execute [%s] - failed move_first (no records to export)", kind(), GetName());
  WriteExchangeFile(list_, rows, path, parameters);
  LogInfo("%s::Execute [%s] - data exported", kind(), GetName());
  return true;
}

bool CListImportJob::Run(CJobParameters& parameters) {
  const std::string path = sys::JoinPath(parameters.work_dir, parameters.*list_.file_name);
  LogInfo("%s::Execute [%s] - importing from %s", kind(), GetName(), path);
  const std::vector<Row> rows = ReadExchangeFile(list_, path);
  if (rows.empty()) {
    LogWarning("%s::Execute [%s] - failed to move to first entry (%s)", kind(), GetName(), list_.without_rows);
    return true;
  }
  LogInfo("%s::Execute [%s] - start importing!", kind(), GetName());
  const Table table(list_, parameters.*list_.database);
  for (size_t first = 0; first < rows.size(); first += kRowsOfATransaction) {
    if (IsStopped(parameters)) return false;
    if (table.Take(std::span(rows).subspan(first, std::min(kRowsOfATransaction, rows.size() - first)))) {
      sys::WaitFor(parameters.GetStopEvent(), kPauseMilliseconds);
    }
  }
  // Another server may have learnt whom this one blocks, or the other way round.
  if (&list_ != &kWhitelist) teaching::Forget(parameters.autoallow, teaching::BlockedSenders(parameters.config));
  LogInfo("%s::Execute [%s] - import done", kind(), GetName());
  return true;
}

bool CListMergeJob::Run(CJobParameters& parameters) {
  const std::string& folder = parameters.PublishedFolder();
  LogInfo("%s::Execute - listing files in directory", kind());
  const std::vector<sys::FoundFile> files = ListFiles(folder, list_.pattern);
  if (files.empty()) return LogError("%s::Execute - no files found!", kind());
  LogInfo("%s::Execute - found %d files", kind(), files.size());

  std::optional<MergedRows> merged;
  for (const sys::FoundFile& file : files | std::views::reverse) {
    if (IsStopped(parameters)) return false;
    std::optional<std::vector<Row>> rows = TakeFile(sys::JoinPath(folder, file.name));
    if (!rows) continue;
    const size_t left_out = merged ? merged->Add(std::move(*rows)) : 0;
    if (!merged) merged.emplace(list_, std::move(*rows));
    if (left_out > 0) {
      LogError("%s::MergeFiles [%s] - %d rows are left out, for the list is full", kind(), file.name, left_out);
    }
  }
  if (!merged) return LogError("%s::Execute - merge operation failed!", kind());

  const std::string path = sys::JoinPath(folder, parameters.*list_.file_name);
  WriteExchangeFile(list_, merged->rows(), path, parameters);
  LogInfo("%s::MergeFiles - final recordset saved as [%s]", kind(), path);
  LogInfo("%s::Execute - merge operation succeeded", kind());
  return true;
}

std::optional<std::vector<Row>> CListMergeJob::TakeFile(const std::string& path) const {
  LogInfo("%s::MergeFiles - processing [%s]", kind(), path);
  std::optional<std::vector<Row>> rows;
  try {
    rows = ReadExchangeFile(list_, path, kMostMergedBytes);
    if (rows->empty()) LogError("%s::MergeFiles [%s] - failed move_first (no records to merge)", kind(), path);
  } catch (const _com_error& error) {
    LogError("%s::MergeFiles [%s] - skipped, for it cannot be read: %S", kind(), path, com::ReasonOf(error));
  }
  sys::DeleteFile(path);
  return rows;
}

}  // namespace jobs
