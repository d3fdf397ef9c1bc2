// A connection to one database file.
#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "platform/ado/ado.h"
#include "platform/ado/object.h"
#include "platform/ado/statements.h"
#include "platform/com/error.h"
#include "platform/system/sqlite.h"
#include "platform/text/convert.h"

namespace ado {

constexpr int kBusyMilliseconds = 5000;  // how long a statement waits for others

class CConnection final : public Object<_Connection> {
 public:
  // By this id the other objects of this folder know a connection for one of ours.
  static constexpr IID kId = sys::Guid("{0C6A1E0B-6B8E-4C3A-8D3B-5E1D2F9A7C14}");

  void Open(std::u16string_view connection_string) override;
  void OpenPath(const std::string& path);
  void Close() override;
  bool IsOpen() override;
  com::Ptr<_Recordset> Execute(std::u16string_view statement, LONG* affected) override;
  void BeginTrans() override;
  void CommitTrans() override;
  void RollbackTrans() override;

  // Lends the database to `body` while no other thread uses it. SQLite's failures become COM errors.
  template <class Body>
  auto Use(Body body) {
    const std::unique_lock lock = AwaitTurn();
    if (IsInTransaction() && sqlite3_get_autocommit(database_.get())) {
      throw _com_error(E_FAIL, u"An earlier failure has rolled the transaction back.");
    }
    try {
      return body(database_.get());
    } catch (const sqlite::Error& error) {
      throw _com_error(error.code == SQLITE_ERROR ? kBadStatement : E_FAIL, text::FromUtf8(error.what()));
    }
  }
  // Within Use.
  StatementInUse Prepared(const std::string& sql) { return statements_.Get(database_.get(), sql); }

 protected:
  void* FindOther(const IID& id) override { return id == kId ? this : Object::FindOther(id); }

 private:
  struct Closer {
    void operator()(sqlite3* database) const { sqlite3_close(database); }
  };
  using Database = std::unique_ptr<sqlite3, Closer>;
  static Database OpenFile(const std::string& path);

  // The lock of an open database on which no other thread has a transaction.
  std::unique_lock<std::mutex> AwaitTurn();
  bool IsInTransaction() const { return transaction_owner_ != std::thread::id(); }
  void RequireTransaction() const;
  void EndTransaction();

  std::mutex database_lock_;
  Database database_;
  Statements statements_;  // end before the database
  std::thread::id transaction_owner_;
  std::condition_variable transaction_ended_;
};

}  // namespace ado
