// A database that is an SQLite file.
#pragma once

#include <chrono>

#include "platform/ado/file/answers.h"
#include "platform/ado/file/statements.h"
#include "platform/ado/file/use_lock.h"
#include "platform/ado/provider.h"
#include "platform/ado/sql_text.h"
#include "platform/system/file_place.h"

namespace ado {

// Run serves look-ups through `answers_` and sends other requests straight to RunAnew, which leads
// by Fetch to the rows. SQLite's handlers hold a pointer to this object, so it must stay at its
// address while the database is open.
class FileProvider final : public Provider, private Records {
 public:
  FileProvider(const std::string& path, Options options);

  sqlite3* database() const { return database_.get(); }

  bool IsReplaced() override { return place_->HasAnotherFile(); }
  Outcome Run(const Request& request) override;
  // True also while the hashes aren't available, or when two texts share a hash, so it proves
  // nothing; false means that the column has none of the texts.
  bool MayHave(const std::string& table, const std::string& column, const std::vector<std::u16string>& texts) override;
  void RunNative(const std::string& script) override;
  std::string_view QueryOf(Schema schema) const override;
  void Append(const Rows& shape, const Changes& changes) override;
  Records* records() override { return this; }
  // IMMEDIATE takes the write lock here, so that the wait for another writer falls at the start
  // and not amid the changes.
  void Begin() override { Execute("BEGIN IMMEDIATE"); }
  void Commit() override { Execute("COMMIT"); }
  void Rollback() override;
  bool IsTransactionOpen() const override { return !sqlite3_get_autocommit(database()); }

 private:
  struct Closer {
    void operator()(sqlite3* database) const { sqlite3_close(database); }
    void operator()(sqlite3_blob* value) const { sqlite3_blob_close(value); }
  };
  using LargeValue = std::unique_ptr<sqlite3_blob, Closer>;

  // file_provider.cpp
  void AwaitUse(const std::string& path);
  void OpenFile(const std::string& path);
  bool IsCancelled() const { return options_.is_cancelled && options_.is_cancelled(); }
  // Serves both AwaitUse and SQLite's busy handler. A count of 0 starts the clock; the sleeps then
  // grow from 1 to 10 milliseconds until the command timeout has passed or the caller cancels.
  bool PauseForOthers(int pauses_so_far);
  // The return type is deduced, so a caller must stand behind the definition in the same source
  // file.
  template <class Query>
  auto AsReader(Query query);
  StatementInUse Prepared(const std::string& sql) const;
  void Execute(const std::string& sql, const std::vector<com::Variant>& values = {});
  Outcome RunAnew(const Request& request);
  Answers::Hashes ReadHashes(const std::string& table, const std::string& column);
  std::unique_ptr<Rows> Fetch(const std::string& sql, const Request& request);
  // Null sends Fetch on to the plain query, whose rows carry no ids.
  std::unique_ptr<Rows> FetchForChanging(const std::string& sql, const Request& request);

  // procedures.cpp
  bool HasProcedures() const;
  void CreateProcedure(const SqlText& statement);
  void DropProcedure(const std::string& name);
  std::string QueryOfProcedure(const std::string& name);

  // records.cpp
  void Insert(Rows* rows, const Changes& changes) override;
  void Update(Rows* rows, size_t row, const Changes& changes) override;
  void Delete(const Rows& rows, size_t row) override;
  std::string Read(const Rows& rows, size_t row, size_t column, size_t offset, size_t size) override;
  void AppendRecord(const Rows& shape, const Changes& changes);
  LargeValue OpenValue(const Column& column, LONGLONG row_id, bool for_writing);

  const Options options_;
  // Declared before `database_` and so destroyed after it: the use lasts until the file is closed.
  UseLock use_;
  // The statements and the value in `reading_` are declared later and so go first; sqlite3_close
  // refuses to close while any are open.
  std::unique_ptr<sqlite3, Closer> database_;
  // Empty until OpenFile has SQLite's own name for the file.
  std::optional<sys::FilePlace> place_;
  mutable Statements statements_;
  std::shared_ptr<Answers> answers_;
  std::chrono::steady_clock::time_point waiting_since_;
  bool is_reader_ = false;  // within AsReader
  // The value that is being read piece by piece: opened anew, it would be searched from its start for each piece.
  mutable struct {
    LargeValue value;
    std::tuple<std::string, std::string, LONGLONG> place;
  } reading_;
};

}  // namespace ado
