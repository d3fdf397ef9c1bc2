// The engine's calls: each finds what its handle stands for and works there while no other call does.
#include "platform/ese/ese.h"

#include "platform/ese/engine.h"
#include "platform/ese/failure.h"
#include "platform/ese/schema.h"

using namespace ese;

namespace {

// Made by the first call that needs it; the language lets one thread do so while others wait.
Engine& TheEngine() {
  static Engine engine;
  return engine;
}

// Holds the session by a shared pointer and keeps it locked for the whole body. Another thread can
// end the session between OwnerOf and the lock; has_ended, read under the lock, then makes the
// call fail before the body sees emptied maps.
template <class Body>
JET_ERR WithOwner(ULONGLONG handle, Body body) {
  return Guard([&] {
    const std::shared_ptr<Session> session = TheEngine().OwnerOf(handle);
    const std::lock_guard lock(session->use_lock);
    if (session->has_ended) throw Failure{JET_errInvalidHandle};
    return body(*session);
  });
}

// OwnerOf finds the session for any handle in its range, also for a table's. The comparison lets
// only the session's own id through: 0x100000002 leads to session 0x100000000 but is refused here.
template <class Body>
JET_ERR WithSession(JET_SESID id, Body body) {
  return WithOwner(id, [&](Session& session) {
    if (session.id != id) throw Failure{JET_errInvalidHandle};
    return body(session);
  });
}

// Databases and tables draw their ids from one counter, so a table's id is never a key in
// databases and the search checks the kind of handle as well.
template <class Body>
JET_ERR WithDatabase(JET_DBID id, Body body) {
  return WithOwner(id, [&](Session& session) {
    const auto database = session.databases.find(id);
    if (database == session.databases.end()) throw Failure{JET_errInvalidHandle};
    return body(session, database->second);
  });
}

template <class Body>
JET_ERR WithTable(JET_TABLEID id, Body body) {
  return WithOwner(id, [&](Session& session) {
    const auto table = session.tables.find(id);
    if (table == session.tables.end()) throw Failure{JET_errInvalidHandle};
    return body(table->second);
  });
}

// A file that the session has open already is shared: two connections would wait for each other.
JET_DBID Open(Session& session, const std::string& path) {
  // A connection added now would have missed Begin, yet Commit and Rollback go through all
  // databases of the session.
  if (session.in_transaction) throw Failure{JET_errInTransaction};
  const std::shared_ptr<DatabaseFile> file = TheEngine().FileAt(path);
  std::shared_ptr<Connection> connection;
  for (const auto& [id, other] : session.databases) {
    // Addresses are enough: FileAt returns the same object for a path as long as somebody holds
    // it.
    if (&other->file() == file.get()) connection = other;
  }
  if (!connection) connection = std::make_shared<Connection>(file);
  session.databases.emplace(++session.last_handle, connection);
  return session.last_handle;
}

// The number is counted up before the cursor is made. If that throws, no entry is left and the
// number is skipped, so no handle is given out twice.
JET_TABLEID Open(Session& session, const std::shared_ptr<Connection>& connection, std::string_view table) {
  session.tables.try_emplace(++session.last_handle, connection, table);
  return session.last_handle;
}

}  // namespace

JET_ERR JetInit() {
  return Guard([] { TheEngine().Start(); });
}

// Waits for the call that each session is still busy with, because Session::End takes use_lock.
JET_ERR JetTerm() {
  return Guard([] { TheEngine().Stop(); });
}

// The caller's variable is written only after success; a failure leaves it as it was.
JET_ERR JetBeginSession(JET_SESID* session) {
  return Guard([&] { *session = TheEngine().BeginSession(); });
}

// Does not go through WithSession, which would hold use_lock while Session::End locks it again; a
// std::mutex does not allow that to one thread.
JET_ERR JetEndSession(JET_SESID session) {
  return Guard([&] { TheEngine().EndSession(session); });
}

// The session only shows that the caller has a valid one; the attachment itself is the engine's.
JET_ERR JetAttachDatabase(JET_SESID session, const std::string& path) {
  return WithSession(session, [&](Session&) { return TheEngine().Attach(path); });
}

// A database that the calling session has open itself also counts as in use.
JET_ERR JetDetachDatabase(JET_SESID session, const std::string& path) {
  return WithSession(session, [&](Session&) { TheEngine().Detach(path); });
}

JET_ERR JetOpenDatabase(JET_SESID session, const std::string& path, JET_DBID* database) {
  return WithSession(session, [&](Session& owner) { *database = Open(owner, path); });
}

JET_ERR JetCreateDatabase(JET_SESID session, const std::string& path, JET_DBID* database) {
  return WithSession(session, [&](Session& owner) {
    CreateDatabase(path);
    // The warning for a path that is attached already is dropped: it can still be attached when
    // its file was removed by hand.
    TheEngine().Attach(path);
    *database = Open(owner, path);
  });
}

JET_ERR JetCloseDatabase(JET_DBID database) {
  // The connection is taken by value, because the erase destroys the map entry that WithDatabase
  // passes in, and the comparisons below still need it.
  return WithDatabase(database, [&](Session& session, std::shared_ptr<Connection> connection) {
    session.databases.erase(database);
    // The session may have opened the same file more than once. As long as another handle shares
    // the connection, its tables stay open.
    for (const auto& [id, other] : session.databases) {
      if (other == connection) return;
    }
    // With the last handle gone, the cursors on this connection go too, so that their handles fail
    // from now on.
    std::erase_if(session.tables, [&](const auto& table) { return table.second.connection() == connection; });
  });
}

JET_ERR JetDefragment(JET_DBID database, DWORD seconds, JET_DEFRAG action) {
  return WithDatabase(database, [&](Session&, const std::shared_ptr<Connection>& connection) {
    DatabaseFile& file = connection->file();
    // Any action but the start counts as a stop. The file's warnings are passed on as the answer.
    return action == JET_bitDefragmentBatchStart ? file.StartDefragmentation(seconds) : file.StopDefragmentation();
  });
}

JET_ERR JetBeginTransaction(JET_SESID session) {
  return WithSession(session, [](Session& owner) { owner.Begin(); });
}

JET_ERR JetCommitTransaction(JET_SESID session) {
  return WithSession(session, [](Session& owner) { owner.Commit(); });
}

JET_ERR JetRollback(JET_SESID session) {
  return WithSession(session, [](Session& owner) { owner.Rollback(); });
}

JET_ERR JetCreateTable(JET_DBID database, std::string_view name, JET_TABLEID* table) {
  return WithDatabase(database, [&](Session& session, const std::shared_ptr<Connection>& connection) {
    // Throws for a name that is taken, before a cursor is made or the caller's handle changes.
    CreateTable(*connection, name);
    *table = Open(session, connection, name);
  });
}

JET_ERR JetOpenTable(JET_DBID database, std::string_view name, JET_TABLEID* table) {
  return WithDatabase(database, [&](Session& session, const std::shared_ptr<Connection>& connection) {
    *table = Open(session, connection, name);
  });
}

JET_ERR JetDeleteTable(JET_DBID database, std::string_view name) {
  return WithDatabase(database,
                      [&](Session&, const std::shared_ptr<Connection>& connection) { DeleteTable(*connection, name); });
}

JET_ERR JetCloseTable(JET_TABLEID table) {
  // WithTable hands its body just the cursor, but closing has to change the session's map. The
  // erase looks up the handle itself, so one of another kind removes nothing and fails.
  return WithOwner(table, [&](Session& session) {
    if (session.tables.erase(table) == 0) throw Failure{JET_errInvalidHandle};
  });
}

JET_ERR JetAddColumn(JET_TABLEID table, std::string_view name, const JET_COLUMNDEF& definition, JET_COLUMNID* column) {
  return WithTable(table, [&](Cursor& cursor) { *column = cursor.AddColumn(name, definition); });
}

JET_ERR JetGetTableColumnInfo(JET_TABLEID table, std::vector<JET_COLUMNINFO>* columns) {
  return WithTable(table, [&](Cursor& cursor) { *columns = cursor.ReadColumns(); });
}

JET_ERR JetCreateIndex(JET_TABLEID table, std::string_view name, std::span<const std::string_view> columns) {
  return WithTable(table, [&](Cursor& cursor) { cursor.CreateIndex(name, columns); });
}

JET_ERR JetSetCurrentIndex(JET_TABLEID table, std::string_view name) {
  return WithTable(table, [&](Cursor& cursor) { cursor.SetIndex(name); });
}

JET_ERR JetMakeKey(JET_TABLEID table, std::string_view value, bool is_new_key) {
  return WithTable(table, [&](Cursor& cursor) { cursor.MakeKey(value, is_new_key); });
}

JET_ERR JetSeek(JET_TABLEID table) {
  // A row that is not found comes back as false and not as an exception, so the body picks the
  // number.
  return WithTable(table, [](Cursor& cursor) { return cursor.Seek() ? JET_errSuccess : JET_errRecordNotFound; });
}

JET_ERR JetMove(JET_TABLEID table, JET_MOVE move) {
  // The end of the rows is a number below 0, so a loop that goes on while the result is
  // JET_errSuccess stops there.
  return WithTable(table, [&](Cursor& cursor) { return cursor.Move(move) ? JET_errSuccess : JET_errNoCurrentRecord; });
}

JET_ERR JetRetrieveColumn(JET_TABLEID table, JET_COLUMNID column, std::string* value) {
  // Null is a warning above 0: a caller that tests for failures with < 0 goes on and can still
  // tell it apart.
  return WithTable(table,
                   [&](Cursor& cursor) { return cursor.Read(column, value) ? JET_errSuccess : JET_wrnColumnNull; });
}

JET_ERR JetDelete(JET_TABLEID table) {
  return WithTable(table, [](Cursor& cursor) { cursor.Delete(); });
}

JET_ERR JetPrepareUpdate(JET_TABLEID table, JET_PREP kind) {
  return WithTable(table, [&](Cursor& cursor) { cursor.PrepareUpdate(kind); });
}

JET_ERR JetSetColumns(JET_TABLEID table, std::span<const JET_SETCOLUMN> columns) {
  return WithTable(table, [&](Cursor& cursor) {
    // An exception ends the loop at the column that caused it; those before it have already been
    // handed to the cursor.
    for (const JET_SETCOLUMN& column : columns) cursor.SetColumn(column);
  });
}

JET_ERR JetUpdate(JET_TABLEID table) {
  return WithTable(table, [](Cursor& cursor) { cursor.Update(); });
}
