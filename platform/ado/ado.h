// Connections, recordsets and commands over the suite's databases: files, and PostgreSQL servers.
//
//   com::Ptr<_Connection> connection = ado::NewConnection();
//   connection->Open(u"Data Source=" + path);
//   com::Ptr<_Recordset> records = ado::NewRecordset();
//   for (records->Open(u"SELECT * FROM domain_list", connection); !records->Eof(); records->MoveNext())
//     Add(records->Field(u"entry").Text());
//
//   com::Ptr<_Command> command = ado::NewCommand(connection, u"SELECT id FROM autoallow WHERE entry = (@1)");
//   if (command->Execute({com::Variant(address)})->RecordCount() > 0) ...
//
// A failing call raises a _com_error with a description. The objects answer IDispatch too, so they can travel in
// VARIANTs. Several threads may use one connection; a recordset is used by one at a time.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/com/interfaces.h"
#include "platform/com/variant.h"

struct _Connection;

namespace ado {

// Codes of the errors that callers tell apart. E_FAIL means the database itself: it is locked, damaged or out of reach.
constexpr HRESULT kBadStatement = HRESULT(0x80040E14);  // of no use for this database: it lacks a table, a column
constexpr HRESULT kInvalidArgument = HRESULT(0x800A0BB9);
constexpr HRESULT kNoCurrentRecord = HRESULT(0x800A0BCD);
constexpr HRESULT kNotUpdatable = HRESULT(0x800A0CB3);
constexpr HRESULT kWrongTransaction = HRESULT(0x8004D00E);  // this thread has none to end, or has begun one already
constexpr HRESULT kItemNotFound = HRESULT(0x800A0CC1);
constexpr HRESULT kObjectClosed = HRESULT(0x800A0E78);
constexpr HRESULT kObjectOpen = HRESULT(0x800A0E79);
constexpr HRESULT kInvalidConnection = HRESULT(0x800A0E7D);

enum class Lock {
  kReadOnly = 1,
  kOptimistic = 3,  // its records can be changed, added and deleted; not on a server
  kPiecewise,       // the same, but the bytes of LONGBINARY columns stay in the file until they are read
  kAppendOnly,      // for a query without rows: it takes new records and keeps none, so Requery has nothing to do
};

// What a schema look-up lists, and the columns of its recordset.
enum class Schema {
  kColumns = 4,      // TABLE_NAME, COLUMN_NAME and DATA_TYPE, a type indicator such as 130 for text; in their order
  kProcedures = 16,  // PROCEDURE_NAME, on a server with ";1" behind it
  kTables = 20,      // TABLE_NAME, and TABLE_TYPE: "TABLE" or "VIEW"
  kViews = 23,       // TABLE_NAME
};

struct Options {
  std::chrono::milliseconds connection_timeout = std::chrono::seconds(15);  // for reaching a server
  // How long a statement waits for others who use a file, or for the answer of a server. A server that has not answered
  // in time is given up: the connection has to be opened anew.
  std::chrono::milliseconds command_timeout = std::chrono::seconds(5);
  bool is_exclusive = false;                // a file: opening fails while anybody has it open, and keeps all others out
  std::function<bool()> is_cancelled = {};  // waits and long statements fail soon after it has said yes
};

// One column of a recordset, with its value in the current record. The column's declared type decides the type of the
// value, and what is written is converted to it. Holding a field holds its recordset.
struct Field : IDispatch {
  static constexpr IID kId = sys::Guid("{4D0C1F52-6C0B-4B0E-9D55-0B8C1B6F7A21}");
  virtual std::u16string Name() = 0;
  virtual com::Variant Value() = 0;
  virtual std::u16string Text() = 0;  // "" for NULL
  virtual void SetValue(const VARIANT& value) = 0;
  // The value's next bytes, at most so many; NULL behind the last. A move or another field's chunk begins anew.
  virtual com::Variant GetChunk(size_t most) = 0;
  // The first takes the place of the value. For a kAppendOnly recordset only a piece is in memory at a time, provided
  // that in a file the column is its table's last. There the table may have no index over an expression.
  virtual void AppendChunk(std::string_view bytes) = 0;

  bool IsNull() { return Value().vt == VT_NULL; }
  LONG Number() { return Value().Number(); }  // fails for NULL
  LONG Number(LONG if_null) {
    const com::Variant value = Value();
    return value.vt == VT_NULL ? if_null : value.Number();
  }

 protected:
  ~Field() = default;
};

}  // namespace ado

// The rows that a statement brought. They are fetched whole when it is opened, so there is no cursor to choose: every
// recordset is static and on the client's side, holds no lock, knows its count, and stays as it is until Requery.
struct _Recordset : IDispatch {
  static constexpr IID kId = sys::Guid("{00000556-0000-0010-8000-00AA006D2EA4}");
  // `source` is a statement or the name of a table. The first record becomes the current one.
  virtual void Open(std::u16string_view source, const com::Ptr<_Connection>& connection,
                    ado::Lock lock = ado::Lock::kReadOnly) = 0;
  virtual void Requery() = 0;
  virtual void Close() = 0;
  virtual bool IsOpen() = 0;

  virtual LONG RecordCount() = 0;
  virtual bool Bof() = 0;  // both are true only for an empty set
  virtual bool Eof() = 0;
  virtual void MoveFirst() = 0;
  virtual void MoveNext() = 0;
  // From now on only the records count for which all comparisons hold, such as "entry='ann' AND type<>1"; "" brings
  // all back. The first of them becomes the current one. Find tells how a value is written.
  virtual void Filter(std::u16string_view criteria) = 0;
  // Goes to the first record, from `skip` behind the current one on, for which the comparison holds: "entry='o''neil'",
  // "entry=#text#" or "id=5". Stands at the end when there is none.
  virtual void Find(std::u16string_view criterion, ULONG skip = 0) = 0;

  virtual ado::Field& Field(std::u16string_view name) = 0;
  // Stores the fields that were set in the current record; moving on does so too, Requery and Close drop them.
  virtual void Update() = 0;
  virtual void CancelUpdate() = 0;  // drops them, and a new record with them
  // Begins a record whose fields are NULL. Once stored it has its table's defaults, and is the last and the current
  // one.
  virtual void AddNew() = 0;
  // Removes the current record from its table. There is no current one until the next move.
  virtual void Delete() = 0;

 protected:
  ~_Recordset() = default;
};

struct _Connection : IDispatch {
  static constexpr IID kId = sys::Guid("{00000550-0000-0010-8000-00AA006D2EA4}");
  // A file is "Provider=...;Data Source=<path>". Opening fails for a missing or damaged one and never creates one.
  // A server is "Provider=SQLOLEDB;Data Source=<host, host:port or a socket's folder>;Initial Catalog=<database>;
  // User ID=<login>;Password=<password>". See ado::ConnectionValue.
  virtual void Open(std::u16string_view connection_string) = 0;
  virtual void Close() = 0;
  virtual bool IsOpen() = 0;
  // The recordset of a statement that yields no rows is closed. `affected` becomes the number of rows changed.
  virtual com::Ptr<_Recordset> Execute(std::u16string_view statement, LONG* affected = nullptr) = 0;
  // Statements in the database's own SQL, any number, which reach it unchanged. A file's procedures are made by
  // Execute: "CREATE PROCEDURE name AS <query>". "DROP PROCEDURE [name]" is for both kinds.
  virtual void ExecuteNative(std::string_view script) = 0;
  // With a name, in any case, only of that table, view or procedure.
  virtual com::Ptr<_Recordset> OpenSchema(ado::Schema schema, std::u16string_view name = {}) = 0;

  // A transaction is a writing one from its start, and belongs to the thread that began it: other threads wait for its
  // end, as other connections do. After a failed commit it is still there. Closing rolls it back. See ado::Transaction.
  // On a server any failure spoils it, and a refused record of a kAppendOnly recordset may show only at the commit.
  virtual void BeginTrans() = 0;
  virtual void CommitTrans() = 0;
  virtual void RollbackTrans() = 0;

 protected:
  ~_Connection() = default;
};

// A statement with parameters: "?", or names such as "@1", in any case. Each name takes one value, in the order in
// which they first appear.
struct _Command : IDispatch {
  static constexpr IID kId = sys::Guid("{0000054E-0000-0010-8000-00AA006D2EA4}");
  virtual com::Ptr<_Recordset> Execute(const std::vector<com::Variant>& values, LONG* affected = nullptr) = 0;

 protected:
  ~_Command() = default;
};

// The maintenance of database files, which others may have open.
struct IJetEngine : IDispatch {
  static constexpr IID kId = sys::Guid("{7A1C6C0E-3C5B-4D0B-9E43-2B8F5D61A9E7}");
  // Gives the space of deleted rows back. Both connection strings must name the same file, which stays in its place.
  virtual void CompactDatabase(std::u16string_view source, std::u16string_view destination) = 0;
  // Writes a file with the database as it is at one moment. A failure may leave a part of it.
  virtual void CopyDatabase(const std::string& path, const std::string& copy) = 0;

 protected:
  ~IJetEngine() = default;
};

namespace ado {

// All changes between its construction and Commit, or none of them.
class PLATFORM_API Transaction {
 public:
  explicit Transaction(com::Ptr<_Connection> connection);
  ~Transaction();
  Transaction(const Transaction&) = delete;
  Transaction& operator=(const Transaction&) = delete;

  void Commit();

 private:
  com::Ptr<_Connection> connection_;  // null once it is committed
};

// The path that a connection string names; "" without one.
PLATFORM_API std::u16string DataSourceOf(std::u16string_view connection_string);
// A value as it has to stand in a connection string: in quotes where it needs them.
PLATFORM_API std::u16string ConnectionValue(std::u16string_view value);

// Makes a file with an empty database, for owner and group. It never replaces a file.
PLATFORM_API void CreateDatabase(const std::string& path);
// Null while anybody has the database file open. Until the result goes nobody can open it, so it can be moved.
PLATFORM_API std::shared_ptr<void> TryExclusiveUse(const std::string& path);

PLATFORM_API com::Ptr<_Connection> NewConnection(Options options = {});
PLATFORM_API com::Ptr<_Recordset> NewRecordset();
PLATFORM_API com::Ptr<_Command> NewCommand(const com::Ptr<_Connection>& connection, std::u16string_view statement);
PLATFORM_API com::Ptr<_Command> NewProcedureCall(const com::Ptr<_Connection>& connection, std::u16string_view name);
// Its work fails soon after `cancelled`, where there is one, has become true.
PLATFORM_API com::Ptr<IJetEngine> NewJetEngine(std::atomic<bool>* cancelled = nullptr);

}  // namespace ado
