#include "platform/ado/connection.h"

#include "platform/ado/collation.h"
#include "platform/ado/recordset.h"
#include "platform/ado/sql.h"
#include "platform/system/file.h"
#include "platform/text/compare.h"

namespace ado {
namespace {

[[noreturn]] void FailToOpen(const std::string& path, std::string_view why) {
  throw _com_error(E_FAIL, text::FromUtf8("Could not open the database '" + path + "': " + std::string(why) + "."));
}

// Takes a value from the front, up to the next ";". Inside quotes a ";" is text.
std::u16string TakeValue(std::u16string_view* rest) {
  *rest = text::Trim(*rest);
  const char16_t quote = rest->empty() ? u'\0' : rest->front();
  size_t closing = std::u16string_view::npos;
  if (quote == '"' || quote == '\'') closing = rest->find(quote, 1);
  const bool is_quoted = closing != std::u16string_view::npos;
  const size_t end = std::min(rest->find(u';', is_quoted ? closing : 0), rest->size());
  const std::u16string value(is_quoted ? rest->substr(1, closing - 1) : text::Trim(rest->substr(0, end)));
  rest->remove_prefix(std::min(end + 1, rest->size()));
  return value;
}

}  // namespace

std::u16string DataSourceOf(std::u16string_view connection_string) {
  std::u16string_view rest = connection_string;
  while (!rest.empty()) {
    const size_t equals = std::min(rest.find(u'='), rest.size());
    std::u16string name(rest.substr(0, equals));
    std::erase_if(name, text::IsSpace<char16_t>);
    rest.remove_prefix(std::min(equals + 1, rest.size()));
    const std::u16string value = TakeValue(&rest);
    if (text::EqualNoCaseAscii(name, std::u16string_view(u"DataSource"))) return value;
  }
  return {};
}

void CConnection::Open(std::u16string_view connection_string) {
  OpenPath(text::ToUtf8(DataSourceOf(connection_string)));
}

void CConnection::OpenPath(const std::string& path) {
  const std::lock_guard lock(database_lock_);
  if (database_) throw _com_error(kObjectOpen, u"The connection is open already.");
  database_ = OpenFile(path);
}

// The check comes first because SQLite has names that stand for a database without a file.
CConnection::Database CConnection::OpenFile(const std::string& path) {
  if (!sys::FileExists(path)) FailToOpen(path, "there is no such file");
  sqlite3* handle = nullptr;
  const int result = sqlite3_open_v2(path.c_str(), &handle, SQLITE_OPEN_READWRITE | SQLITE_OPEN_NOMUTEX, nullptr);
  Database database(handle);
  if (result != SQLITE_OK) FailToOpen(path, sqlite3_errstr(result));
  sqlite3_busy_timeout(handle, kBusyMilliseconds);
  AddTextRules(handle);
  try {
    // Reads the schema, so that a damaged file shows here.
    const sqlite::Statement pages(handle, "PRAGMA page_count");
    sqlite::Rows rows(pages);
    if (!rows.Next() || rows.Number(0) == 0) FailToOpen(path, "the file is empty");
  } catch (const sqlite::Error& error) {
    FailToOpen(path, error.what());
  }
  return database;
}

void CConnection::Close() {
  const std::unique_lock lock = AwaitTurn();
  statements_.Clear();
  database_.reset();
  EndTransaction();
}

std::unique_lock<std::mutex> CConnection::AwaitTurn() {
  std::unique_lock lock(database_lock_);
  const auto is_my_turn = [this] { return !IsInTransaction() || transaction_owner_ == std::this_thread::get_id(); };
  if (!is_my_turn() && !transaction_ended_.wait_for(lock, std::chrono::milliseconds(kBusyMilliseconds), is_my_turn)) {
    throw _com_error(E_FAIL, u"The database is locked by the transaction of another thread.");
  }
  if (!database_) throw _com_error(kObjectClosed, u"The connection is closed.");
  return lock;
}

bool CConnection::IsOpen() {
  const std::lock_guard lock(database_lock_);
  return database_ != nullptr;
}

com::Ptr<_Recordset> CConnection::Execute(std::u16string_view statement, LONG* affected) {
  return RunQuery({.connection = this, .sql = ToSqlite(statement)}, affected);
}

void CConnection::BeginTrans() {
  Use([this](sqlite3* database) {
    if (IsInTransaction()) throw _com_error(kWrongTransaction, u"A transaction has begun already.");
    sqlite::Execute(database, "BEGIN IMMEDIATE");
    transaction_owner_ = std::this_thread::get_id();
  });
}

void CConnection::CommitTrans() {
  Use([this](sqlite3* database) {
    RequireTransaction();
    sqlite::Execute(database, "COMMIT");
    EndTransaction();
  });
}

// SQLite may have rolled it back already, after a full disk. If it cannot do so now, the journal does at the next read.
void CConnection::RollbackTrans() {
  const std::unique_lock lock = AwaitTurn();
  RequireTransaction();
  sqlite3_exec(database_.get(), "ROLLBACK", nullptr, nullptr, nullptr);
  EndTransaction();
}

void CConnection::RequireTransaction() const {
  if (!IsInTransaction()) throw _com_error(kWrongTransaction, u"No transaction has begun.");
}

void CConnection::EndTransaction() {
  transaction_owner_ = {};
  transaction_ended_.notify_all();
}

Transaction::Transaction(com::Ptr<_Connection> connection) : connection_(std::move(connection)) {
  connection_->BeginTrans();
}

// Rolling back fails only where the connection was closed, which has done it.
Transaction::~Transaction() {
  if (connection_) com::Guard([this] { return connection_->RollbackTrans(), S_OK; });
}

void Transaction::Commit() {
  connection_->CommitTrans();
  connection_ = {};
}

com::Ptr<_Connection> NewConnection() {
  return com::Make<CConnection>();
}

}  // namespace ado
