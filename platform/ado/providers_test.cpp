// What a file and a server must do alike, and what each has to bear.
#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/stat.h>

#include <thread>

#include "platform/ado/ado.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/system/file.h"
#include "platform/testing/child.h"
#include "platform/testing/database_server.h"
#include "platform/testing/installation.h"
#include "platform/testing/line_socket.h"
#include "platform/testing/measure.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

using namespace std::chrono_literals;
using namespace std::string_view_literals;
using ado::Lock;
using ado::Schema;
using testing::HasSubstr;
using testing_support::DatabaseServer;

// Both tables have the same columns in the same order. The tests rely on it: one inserts by
// position, another expects the types of the schema in this order.
constexpr char kFileTable[] = R"(
  CREATE TABLE log ([date] DATETIME, mto TEXT COLLATE NOCASE, size LONG, id DOUBLE, seen YESNO, kind BYTE, data LONGBINARY);
  CREATE VIEW "Sizes" AS SELECT size FROM log)";
// The quotes keep the capitals of "Sizes", "SizeOf" and "Size", which PostgreSQL would otherwise
// fold to lower case. citext compares without regard to case, as NOCASE does in the file.
constexpr char kServerTable[] = R"(
  CREATE EXTENSION citext;
  CREATE TABLE log (date timestamp, mto citext COLLATE "C", size integer, id double precision, seen boolean,
                    kind smallint, data bytea);
  CREATE VIEW "Sizes" AS SELECT size FROM log;
  CREATE FUNCTION "SizeOf"(citext) RETURNS TABLE ("Size" integer) AS 'SELECT size FROM log WHERE mto = $1' LANGUAGE sql)";

// The description of the error that a call raises.
template <class Call>
std::string FailureOf(Call call) {
  // A call that succeeds gives "none", so that an expectation about the words of the error fails
  // with a readable text. Exceptions of other types pass through.
  try {
    call();
    return "none";
  } catch (const _com_error& error) {
    return text::ToUtf8(error.Description());
  }
}

// A column's values, each followed by a comma.
std::string Texts(const com::Ptr<_Recordset>& records, std::u16string_view column) {
  // This leaves the recordset at its end, so a second call for the same one would give "".
  std::string texts;
  for (; !records->Eof(); records->MoveNext()) texts += text::ToUtf8(records->Field(column).Text()) + ",";
  return texts;
}

com::Variant Date(double days) {
  return com::Variant(days).As(VT_DATE);
}

// Nothing is created before a test calls Create, because some tests need a file, some a server,
// and one neither. Until then source_ names the file, and connection_ is empty.
class Database : public testing::Test {
 protected:
  void Create(bool on_server) {
    if (on_server) {
      source_ = server_.emplace().ConnectionString();
    } else {
      ado::CreateDatabase(path_);
    }
    connection_ = Connect();
    connection_->ExecuteNative(on_server ? kServerTable : kFileTable);
    // The server's counterpart is already part of kServerTable. The parameter's name does not
    // matter to the tests, which pass their values by position.
    if (!on_server) connection_->Execute(u"CREATE PROCEDURE SizeOf AS SELECT size AS Size FROM log WHERE mto = @email");
  }
  com::Ptr<_Connection> Connect(ado::Options options = {.command_timeout = 1min}) const {
    com::Ptr<_Connection> connection = ado::NewConnection(std::move(options));
    connection->Open(source_);
    return connection;
  }
  com::Ptr<_Recordset> Open(std::u16string_view query, Lock lock) const {
    com::Ptr<_Recordset> records = ado::NewRecordset();
    records->Open(query, connection_, lock);
    return records;
  }
  // Their sizes are 1, 2, ..., and their dates as many days behind 1900.
  void Append(const std::vector<std::u16string>& addresses) const {
    // A condition that no row meets still yields the columns, which is all that appending needs.
    const com::Ptr<_Recordset> records = Open(u"SELECT * FROM log WHERE 1=0", Lock::kAppendOnly);
    // If a record is refused, the exception leaves before Commit, and the records before it are
    // not kept either.
    ado::Transaction transaction(connection_);
    for (LONG size = 1; const std::u16string& address : addresses) {
      records->AddNew();
      records->Field(u"mto").SetValue(com::Variant(address));
      // Day 2 of an OLE date is 1900-01-01, so the first record gets day 3, which is 1900-01-02.
      // This has to precede the next line, which raises `size`.
      records->Field(u"date").SetValue(Date(2 + size));
      records->Field(u"size").SetValue(com::Variant(size++));
      records->Update();
    }
    transaction.Commit();
  }

  // The order of these members matters: path_ is built from installation_ and source_ from path_,
  // and the connection, declared last, is released before the server and the folder go.
  const testing_support::TestInstallation installation_;
  const std::string path_ = installation_.folder() + "/records.mdb";
  std::u16string source_ = u"Data Source=" + text::FromUtf8(path_);
  std::optional<DatabaseServer> server_;
  com::Ptr<_Connection> connection_;
};

class BothKinds : public Database, public testing::WithParamInterface<bool> {
 protected:
  // The parameter is true for the server. The tables exist before the body of a test begins.
  BothKinds() { Create(GetParam()); }
};
INSTANTIATE_TEST_SUITE_P(, BothKinds, testing::Bool(), [](const auto& kind) { return kind.param ? "Server" : "File"; });

TEST_P(BothKinds, TheDialectGivesTheSameRows) {
  Append({u"Ann@Example.org  ", u"a_n@example.org", u"ÄRGER@example.org", u"back\\slash", u"o'neil [x]", u"😀\n100%"});
  const std::pair<const char16_t*, const char*> conditions[] = {
      {u"RTRIM([mto]) LIKE 'ANN@example.ORG'", "1,"},
      {u"RTRIM(log.[mto]) LIKE 'a[_]n@example.org'", "2,"},
      {u"RTRIM([mto]) LIKE 'a_n@%.org'", "1,2,"},
      {u"RTRIM([mto]) LIKE 'ärger@example.org'", "3,"},
      {u"[mto] LIKE '[a-bä]%'", "1,2,3,4,"},
      {u"[mto] LIKE '[!A-B]%'", "3,5,6,"},
      {u"[mto] NOT LIKE '%.org%'", "4,5,6,"},
      {u"[mto] LIKE 'back\\s%'", "4,"},
      {u"RTRIM([mto]) LIKE 'O''Neil [[]x]'", "5,"},
      {u"[mto] LIKE '😀_100[%]'", "6,"},
      {u"[mto] LIKE '[z-a]%' OR [mto] LIKE '.*' OR [mto] LIKE ''", ""},
      {u"[mto] = 'ANN@example.org  ' OR [mto] = '[Date] > 1 LIKE ?'", "1,"},
      {u"([date] >= -5) AND ([date] <= DAYS.5)", "1,2,"},
  };
  for (const auto& [condition, sizes] : conditions) {
    std::u16string query = u"SELECT [Size] FROM log WHERE " + std::u16string(condition) + u" ORDER BY [size]";
    // A file counts days from 1899-12-30 and the server from 1900-01-01. The second record's date
    // is therefore day 4 in one and day 2 in the other, and half a day more still leaves out the
    // third.
    if (const size_t days = query.find(u"DAYS"); days != query.npos) query.replace(days, 4, GetParam() ? u"2" : u"4");
    EXPECT_EQ(Texts(connection_->Execute(query), u"size"), sizes) << text::ToUtf8(condition);
  }
  // Division is of integers: sizes 1 to 6 over 4 give 0 and 1, which UNION lists once each. In the
  // last query the halves are 0, 1, 1, 2, 2, 3, and the even ones belong to 1, 4 and 5.
  const std::pair<const char16_t*, const char*> queries[] = {
      {u"SELECT TOP 2 [size] FROM log ORDER BY [size] DESC", "6,5,"},
      {u"SELECT [size] / 4 AS [size] FROM log UNION SELECT 7 FROM log ORDER BY 1", "0,1,7,"},
      {u"SELECT 1 AS size FROM log WHERE size < 3 UNION ALL SELECT 2", "1,1,2,"},
      {GetParam() ? u"SELECT size FROM log WHERE (CAST(([size] / 2) AS int) % 2) = 0 ORDER BY 1"
                  : u"SELECT size FROM log WHERE (([size] \\ 2) MOD 2) = 0 ORDER BY 1",
       "1,4,5,"},
  };
  for (const auto& [query, sizes] : queries) EXPECT_EQ(Texts(connection_->Execute(query), u"size"), sizes);
  EXPECT_FALSE(connection_->Execute(u"SET NOCOUNT OFF")->IsOpen());

  // The sizes add up to 21, and 21,000,000,000 does not fit a LONG. A sum that large must arrive
  // as a double, while the count stays a LONG.
  const auto sums =
      connection_->Execute(u"SELECT COUNT(1) AS n, SUM(CAST([size] as BIGINT)) * 1000000000 AS big FROM log");
  EXPECT_EQ(sums->Field(u"n").Value().vt, VT_I4);
  EXPECT_EQ(sums->Field(u"big").Value().vt, VT_R8);

  // For a table of six rows the server would rather read it whole, index or not, so that choice is
  // switched off.
  connection_->ExecuteNative(GetParam()
                                 ? "CREATE INDEX log_mto ON log (lower(rtrim(mto)), date); SET enable_seqscan = off"
                                 : "CREATE INDEX log_mto ON log (RTRIM(mto) COLLATE NOCASE, date)");
  const std::u16string explain = GetParam() ? u"EXPLAIN " : u"EXPLAIN QUERY PLAN ";
  // The pattern has no wildcard left once the brackets are understood, so the plan must name the
  // index. A rewritten condition that the index cannot serve would find the right rows and still
  // fail here.
  EXPECT_THAT(Texts(connection_->Execute(explain + u"SELECT * FROM log WHERE RTRIM([mto]) LIKE 'a[_]n@example.org'"),
                    GetParam() ? u"QUERY PLAN" : u"detail"),
              HasSubstr("log_mto"));
}

TEST_P(BothKinds, ValuesComeBackAsTheyWent) {
  // The values sit at the edges: the text has the marks \N and \. that COPY reads as null and as
  // the end, the double needs all its 16 digits, and the bytes begin with a zero, hence their
  // explicit length.
  const std::pair<const char16_t*, com::Variant> values[] = {
      {u"date", Date(*text::ToOleDate({2026, 12, 26, 23, 59, 59}))},
      {u"mto", com::Variant(u"tab\t line\r\n \\N \\. 'quotes\" é😀")},
      {u"size", com::Variant(LONG(-2147483647))},
      {u"id", com::Variant(4382912345678901.0)},
      {u"seen", com::Variant(LONG(1)).As(VT_BOOL)},
      {u"kind", com::Variant(LONG(255)).As(VT_UI1)},
      {u"data", com::BytesToVariant({"\0\\\n\xFF", 4})},
  };
  const com::Ptr<_Recordset> appended = Open(u"SELECT * FROM log WHERE 1=0", Lock::kAppendOnly);
  appended->AddNew();
  std::vector<com::Variant> parameters;
  // The same values are collected in the order of the columns, since the INSERT below names none.
  for (const auto& [name, value] : values) appended->Field(name).SetValue(parameters.emplace_back(value));
  appended->Update();
  // A recordset for appending does not show what it has added.
  EXPECT_EQ(appended->RecordCount(), 0);
  LONG affected = 0;
  // Both kinds of placeholder, "?" and "@a", take their values in the order in which they stand.
  ado::NewCommand(connection_, u"INSERT INTO log VALUES (?, @a, @b, ?, ?, ?, ?)")->Execute(parameters, &affected);
  EXPECT_EQ(affected, 1);

  const com::Ptr<_Recordset> records = connection_->Execute(u"log");
  // One record came through AddNew and one through the INSERT, and the loop holds both to the same
  // values.
  EXPECT_EQ(records->RecordCount(), 2);
  for (; !records->Eof(); records->MoveNext()) {
    for (const auto& [name, value] : values) {
      const com::Variant read = records->Field(name).Value();
      // The type has to agree before the next lines read a member of the union.
      ASSERT_EQ(read.vt, value.vt) << text::ToUtf8(name);
      // Doubles are compared exactly, not by their texts, which could hide a lost digit. A date
      // shares its storage with dblVal.
      if (read.vt == VT_DATE || read.vt == VT_R8) {
        EXPECT_EQ(read.dblVal, value.dblVal);
      } else {
        EXPECT_TRUE(read.vt & VT_ARRAY ? com::BytesOf(read) == com::BytesOf(value) : read.Text() == value.Text());
      }
    }
  }
}

TEST_P(BothKinds, ARefusedRecordCostsItsTransactionAndNoMore) {
  connection_->ExecuteNative("CREATE UNIQUE INDEX log_unique ON log (mto)");
  // "ANN" collides with "ann" because the columns ignore case. Nothing of "ann" and "bob" may
  // remain, and the same connection must be fit for the next transaction. The message is lowered
  // since SQLite writes "UNIQUE".
  EXPECT_THAT(text::ToLowerAscii(FailureOf([&] { Append({u"ann", u"bob", u"ANN", u"cid"}); })), HasSubstr("unique"));
  Append({u"dan"});
  EXPECT_EQ(Texts(connection_->Execute(u"log"), u"mto"), "dan,");
}

TEST_P(BothKinds, LargeValuesTravelInPieces) {
  constexpr size_t kPiece = 1 << 20;
  // Three pieces of 1 MiB and one of 5 bytes, each of another character, so that a piece read from
  // a wrong offset shows. The first consists of backslashes.
  const auto piece = [](size_t number) { return std::string(number < 3 ? kPiece : 5, char('\\' + number)); };
  const com::Ptr<_Recordset> appended = Open(u"SELECT * FROM log WHERE 1=0", Lock::kAppendOnly);
  // The record with 0 pieces never has its bytes set and must read as null.
  for (const LONG pieces : {4, 0}) {
    appended->AddNew();
    appended->Field(u"size").SetValue(com::Variant(pieces));
    for (LONG i = 0; i < pieces; ++i) appended->Field(u"data").AppendChunk(piece(i));
    appended->Update();
  }
  const com::Ptr<_Recordset> records = Open(u"SELECT TOP 5 * FROM log ORDER BY size DESC", Lock::kPiecewise);
  // Reading the whole value does not move the position of GetChunk, which still begins with the
  // first piece below.
  EXPECT_EQ(com::BytesOf(records->Field(u"data").Value()).size(), 3 * kPiece + 5);
  for (size_t i = 0; i < 4; ++i) EXPECT_TRUE(com::BytesOf(records->Field(u"data").GetChunk(kPiece)) == piece(i));
  EXPECT_EQ(records->Field(u"data").GetChunk(kPiece).vt, VT_NULL);
  records->MoveNext();
  EXPECT_EQ(records->Field(u"data").GetChunk(kPiece).vt, VT_NULL);
}

TEST_P(BothKinds, TellsItsSchemaAndRunsItsProcedures) {
  const std::string mark = GetParam() ? ";1," : ",";
  EXPECT_EQ(Texts(connection_->OpenSchema(Schema::kTables), u"TABLE_NAME"), "Sizes,log,");
  EXPECT_EQ(Texts(connection_->OpenSchema(Schema::kViews), u"TABLE_NAME"), "Sizes,");
  EXPECT_EQ(Texts(connection_->OpenSchema(Schema::kProcedures), u"PROCEDURE_NAME"), "SizeOf" + mark);
  // The table is called "log", so a restriction to "LOG" must ignore case.
  EXPECT_EQ(Texts(connection_->OpenSchema(Schema::kColumns, u"LOG"), u"DATA_TYPE"),
            (GetParam() ? "135" : "7") + std::string(",130,3,5,11,17,128,"));
  const com::Ptr<_Recordset> columns = connection_->OpenSchema(Schema::kColumns);
  columns->Filter(u"TABLE_NAME = 'sizes' AND COLUMN_NAME = 'SIZE'");
  EXPECT_EQ(columns->RecordCount(), 1);

  Append({u"ann", u"bob"});
  const com::Ptr<_Command> call = ado::NewProcedureCall(connection_, u"SizeOf");
  EXPECT_EQ(Texts(call->Execute({com::Variant(u"BOB")}), u"Size"), "2,");
  // On the server this has to drop a function. The call was made before that and must now fail
  // with the procedure's name.
  connection_->Execute(u"DROP PROCEDURE [SizeOf]");
  EXPECT_EQ(connection_->OpenSchema(Schema::kProcedures)->RecordCount(), 0);
  EXPECT_THAT(FailureOf([&] { call->Execute({com::Variant(u"BOB")}); }), HasSubstr("SizeOf"));
}

TEST_F(Database, AFileIsNeitherReplacedNorMovedWhileItIsOpen) {
  Create(false);
  EXPECT_THAT(FailureOf([&] { ado::CreateDatabase(path_); }), HasSubstr("Could not create"));
  // Another spelling of the path must still lead to the same file.
  EXPECT_FALSE(ado::TryExclusiveUse(installation_.folder() + "/./records.mdb"));
  EXPECT_THAT(FailureOf([&] { Connect({.is_exclusive = true}); }), HasSubstr("in use"));
  connection_->Close();
  {
    // The file is in use until this pointer goes at the end of the block; the exclusive connection
    // after it depends on that.
    const std::shared_ptr<void> use = ado::TryExclusiveUse(path_);
    EXPECT_TRUE(use);
    EXPECT_THAT(FailureOf([&] { Connect({.command_timeout = 20ms}); }), HasSubstr("in use"));
  }
  // The view is still there, so the refused CreateDatabase has left the file as it was.
  EXPECT_EQ(Connect({.is_exclusive = true})->OpenSchema(Schema::kViews)->RecordCount(), 1);
}

#ifndef __SANITIZE_ADDRESS__  // which keeps what was freed
TEST_F(Database, AFilesLargeValueIsNeverInMemory) {
  constexpr size_t kPiece = 1 << 20, kPieces = 64;
  Create(false);
  connection_->Execute(u"PRAGMA synchronous=OFF");
  testing_support::ForgetPeakMemory();
  // Peak memory is measured as growth from here, so it covers appending, reading and deleting 64
  // MiB. The limit is three quarters of that, 48 MiB, which one whole copy in memory would exceed.
  const long before = testing_support::PeakMemory();
  const com::Ptr<_Recordset> appended = Open(u"SELECT * FROM log WHERE 1=0", Lock::kAppendOnly);
  appended->AddNew();
  for (size_t i = 0; i < kPieces; ++i) appended->Field(u"data").AppendChunk(std::string(kPiece, 'x'));
  appended->Update();
  const com::Ptr<_Recordset> records = Open(u"log", Lock::kPiecewise);
  size_t pieces = 0;
  while (records->Field(u"data").GetChunk(kPiece).vt != VT_NULL) ++pieces;
  records->Delete();
  EXPECT_EQ(pieces, kPieces);
  EXPECT_LT(size_t(testing_support::PeakMemory() - before) << 10, kPiece * kPieces * 3 / 4);
}
#endif

TEST_F(Database, AServerSaysWhyItRefusesAndNeverThePassword) {
  Create(true);
  const com::Ptr<_Connection> administrator = ado::NewConnection({.command_timeout = 1min});
  administrator->Open(server_->AdministratorsConnectionString());
  // PostgreSQL allows an encoding other than the template's only for copies of template0.
  administrator->ExecuteNative("CREATE DATABASE old ENCODING 'LATIN1' LOCALE 'C' TEMPLATE template0");
  EXPECT_EQ(Texts(administrator->Execute(u"sp_databases"), u"DATABASE_NAME"), "old,postgres,records,");

  // Each setting goes in front of the working ones and must win over them. An empty catalog makes
  // libpq fall back on the user's name, and one that looks like a connection string has to be
  // taken as a mere name.
  const std::pair<const char16_t*, const char*> cases[] = {
      {u"Password=wrong secret;", "password authentication failed"},
      {u"Initial Catalog=old;", "LATIN1"},
      {u"Initial Catalog=;", "database \"quillon\" does not exist"},
      {u"Initial Catalog=host=nowhere dbname=records;", "does not exist"},
      {u"Data Source=[::1]:1;", "port 1 failed"},
  };
  for (const auto& [first, words] : cases) {
    const std::string failure = FailureOf([&] { ado::NewConnection()->Open(first + source_); });
    EXPECT_THAT(failure, testing::AllOf(HasSubstr(words), testing::Not(HasSubstr("secret"))));
  }
}

// It encrypts nothing and wants the password as it is. Until nobody listens any more.
void PoseAsServer(int listener, std::atomic<bool>* has_password) {
  for (int client; (client = accept4(listener, nullptr, nullptr, SOCK_CLOEXEC)) >= 0;) {
    testing_support::LineSocket connection(client);
    char request[512] = {};
    // "N" declines encryption. The next message, with its length 8 and code 3, asks for the
    // password in clear text. The suffix sv keeps the zero bytes.
    for (const std::string_view answer : {"N"sv, "R\0\0\0\x08\0\0\0\x03"sv}) {
      if (recv(client, request, sizeof request, 0) > 0) connection.Write(answer);
    }
    // A message that starts with 'p' carries the password.
    if (recv(client, request, sizeof request, 0) > 0 && request[0] == 'p') *has_password = true;
  }
}

// In a network of the test's own, 192.0.2.1 is reached from another address, as a server elsewhere is.
TEST(ServerTest, APasswordLeavesThisMachineOnlyForACertificate) {
  // The network is changed for a whole process, so this runs in a child and leaves the other
  // tests' network alone.
  testing_support::Child apart([] {
    // A new network needs privileges, which an ordinary user gets only together with a user
    // namespace of its own.
    if (unshare(CLONE_NEWNET) != 0 && unshare(CLONE_NEWUSER | CLONE_NEWNET) != 0) return false;
    if (system("ip link set lo up && ip route add local 192.0.2.0/24 dev lo src 127.0.0.1") != 0) return false;
    const testing_support::LineSocket listener(socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in6 own = {};
    socklen_t size = sizeof own;
    // Without a bind, listen picks a free port, which getsockname then reads. An IPv6 socket takes
    // IPv4 connections too by default on Linux.
    listen(listener.descriptor(), SOMAXCONN);
    getsockname(listener.descriptor(), reinterpret_cast<sockaddr*>(&own), &size);
    std::atomic<bool> has_password = false;
    const std::jthread server([&] { PoseAsServer(listener.descriptor(), &has_password); });
    const auto failure = [&](const char* address) {
      const std::u16string source = text::Format(u"Provider=SQLOLEDB;Data Source=%S:%d;User ID=ann;Password=secret",
                                                 address, ntohs(own.sin6_port));
      return FailureOf([&] { ado::NewConnection()->Open(source); });
    };
    const std::string elsewhere = failure("192.0.2.1");
    // This must be settled before the local attempt, which sets the same flag. That attempt also
    // proves that the posing server notices a password when one comes.
    const bool is_safe = !has_password && elsewhere.find("does not support SSL") != elsewhere.npos;
    failure("127.0.0.1");
    // The thread is joined when the lambda ends, and it would wait in accept forever if the
    // listener were not shut down first.
    shutdown(listener.descriptor(), SHUT_RDWR);
    return is_safe && has_password;
  });
  EXPECT_TRUE(apart.Succeeds());
}

TEST_F(Database, ACancelledCallerStillHearsThatTheServerHasCommitted) {
  Create(true);
  bool is_cancelled = false;
  connection_ = Connect({.command_timeout = 1min, .is_cancelled = [&] { return is_cancelled; }});
  ado::Transaction transaction(connection_);
  connection_->ExecuteNative("SET LOCAL synchronous_commit = off; DELETE FROM log");
  // The wish to cancel comes after the last statement, so it is the commit alone that meets it. An
  // error here would tell the caller that nothing was stored although it was.
  is_cancelled = true;
  EXPECT_NO_THROW(transaction.Commit());
}

// A file of settings that nobody writes holds libpq up at the same step as a silent name server does.
TEST_F(Database, TheWaitForANameServerEndsToo) {
  // Opening a FIFO for reading blocks until somebody opens it for writing, which never happens
  // here.
  ASSERT_EQ(mkfifo(path_.c_str(), 0600), 0);
  const auto connect = [&] {
    setenv("PGSERVICEFILE", path_.c_str(), true);
    setenv("PGSERVICE", "silent", true);
    source_ = u"Provider=SQLOLEDB;Data Source=127.0.0.1:1";
    // The code is 0 when the words are right. _exit leaves at once, even if a thread still hangs
    // on the FIFO, and the death test's own process keeps the two variables from other tests.
    _exit(!FailureOf([&] { Connect({.connection_timeout = 100ms}); }).ends_with("in time."));
  };
  EXPECT_EXIT(connect(), testing::ExitedWithCode(0), "");
}

TEST_F(Database, NoWaitForAFrozenServerIsEndless) {
  Create(true);
  std::atomic<bool> is_cancelled = false;
  // The connections are made before the freeze. This one can only run out of time, the other, with
  // its hour, only be cancelled.
  const com::Ptr<_Connection> impatient = Connect({.command_timeout = 3s});
  connection_ = Connect({.command_timeout = 1h, .is_cancelled = [&] { return is_cancelled.load(); }});
  server_->Freeze();
  EXPECT_THAT(FailureOf([&] { Connect({.connection_timeout = 100ms}); }), HasSubstr("in time"));
  EXPECT_THAT(FailureOf([&] { impatient->Execute(u"log"); }), HasSubstr("in time"));
  // After a timeout the connection is given up, so the second statement fails for another reason.
  EXPECT_THAT(FailureOf([&] { impatient->Execute(u"log"); }), HasSubstr("lost"));
  const std::jthread canceller([&] {
    // The pause lets Append reach the frozen server before it is cancelled.
    std::this_thread::sleep_for(100ms);
    is_cancelled = true;
  });
  EXPECT_THAT(FailureOf([&] { Append({u"ann"}); }), HasSubstr("cancelled"));
  server_->Thaw();
  // A new connection finds no record: the cancelled transaction has left nothing.
  EXPECT_EQ(Connect()->Execute(u"log")->RecordCount(), 0);
}

}  // namespace
