// Tests of connections, commands and record sets.
#include "platform/ado/ado.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <filesystem>
#include <thread>

#include "platform/ado/look_up.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/testing/clock.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

using ado::Lock;

// The code of the error that a call raises; S_OK when it raises none.
template <class Call>
HRESULT CodeOf(Call call) {
  try {
    call();
    return S_OK;
  } catch (const _com_error& error) {
    // Checked here so that each error a test provokes is also tested for its description.
    // Exceptions of other types pass through and fail the test.
    EXPECT_FALSE(error.Description().empty());
    return error.Error();
  }
}

// Gives each test a new database file and an open connection to it. The order of the members
// matters: path_ is built from installation_, and connection_ is destroyed before the installation
// whose file it has open.
class Ado : public testing::Test {
 protected:
  Ado() {
    sqlite3* database = nullptr;
    sqlite3_open(path_.c_str(), &database);
    sqlite3_exec(database, "PRAGMA user_version=1", nullptr, nullptr, nullptr);
    sqlite3_close(database);
    connection_ = Connect();
  }

  com::Ptr<_Connection> Connect() const {
    com::Ptr<_Connection> connection = ado::NewConnection();
    connection->Open(u"Provider=any;Data Source=" + text::FromUtf8(path_) + u";");
    // Saves the waits for the disk. SQLite keeps this setting per connection and not in the file,
    // so each new one needs it again.
    connection->Execute(u"PRAGMA synchronous=OFF");
    return connection;
  }
  LONG Execute(std::u16string_view statement) const {
    // No statement changes -1 rows, so a count that was never filled in can't pass for a real one.
    LONG affected = -1;
    connection_->Execute(statement, &affected);
    return affected;
  }
  com::Ptr<_Recordset> Open(std::u16string_view source, Lock lock = Lock::kReadOnly) const {
    com::Ptr<_Recordset> records = ado::NewRecordset();
    records->Open(source, connection_, lock);
    return records;
  }
  // The first column of all rows.
  std::vector<std::string> Texts(std::u16string_view source, std::u16string_view column) const {
    std::vector<std::string> texts;
    // NULL comes out as an empty text, so the two can't be told apart in the result.
    for (const com::Ptr<_Recordset> records = Open(source); !records->Eof(); records->MoveNext())
      texts.push_back(text::ToUtf8(records->Field(column).Text()));
    return texts;
  }

  const testing_support::TestInstallation installation_;
  const std::string path_ = sys::JoinPath(installation_.folder(), "test.mdb");
  com::Ptr<_Connection> connection_;
};

TEST_F(Ado, AConnectionFollowsAFileThatWasReplaced) {
  testing_support::TestClock clock;
  // Replaces the fixture's connection, so that the one under test is opened after the test clock
  // was set up.
  connection_ = Connect();
  Execute(u"CREATE TABLE t (x TEXT)");
  const std::string aside = path_ + ".new";
  // The copy is taken before the insert: it has the table, but not the row 'old'.
  std::filesystem::copy_file(path_, aside);
  connection_->BeginTrans();
  Execute(u"INSERT INTO t VALUES ('old')");
  // From here on the path names the copy, while the open connection is in the middle of a
  // transaction on the former file.
  std::filesystem::rename(aside, path_);
  clock.Sleep(1000);
  // Although the time has passed, the transaction must still see its own row, so the change of
  // files has to wait for its end.
  EXPECT_EQ(Texts(u"SELECT x FROM t", u"x"), std::vector<std::string>{"old"});
  connection_->CommitTrans();
  clock.Sleep(1000);
  // With the transaction over, the connection reads the new file, whose table is empty. The
  // committed row has gone with the old file.
  EXPECT_EQ(Texts(u"SELECT x FROM t", u"x"), std::vector<std::string>());
  // A replacement that is no database must not be followed: queries go on giving the empty table
  // and raise nothing.
  sys::ReplaceFile(path_, "damaged");
  testing::internal::CaptureStderr();
  for (int i = 0; i < 2; ++i) {
    clock.Sleep(1000);
    EXPECT_EQ(Texts(u"SELECT x FROM t", u"x"), std::vector<std::string>());
  }
  const std::string told = testing::internal::GetCapturedStderr();
  // Two rounds have met the damaged file, but it is reported in a single line.
  EXPECT_EQ(std::ranges::count(told, '\n'), 1) << told;
}

// SQLite knows LIMIT but no TOP. The column named top and the value 'select top 1 ' check that
// only the keyword behind SELECT is taken for a limit.
TEST_F(Ado, TopLimitsAQuery) {
  Execute(u"CREATE TABLE t (top TEXT)");
  Execute(u"INSERT INTO t VALUES ('a'), ('b'), ('b'), ('select top 1 ')");
  // In the second query the limit must not vanish in the comment at the end. In the third the
  // inner query yields 'b', the first value above 'a', and the outer one finds the two rows with
  // it, fewer than its limit of 3.
  const std::pair<const char16_t*, std::vector<std::string>> cases[] = {
      {u"SELECT TOP 1 * FROM t ORDER BY top;", {"a"}},
      {u"select distinct top 2 top from t where top > 'a' order by top -- no more", {"b", "select top 1 "}},
      {u"SELECT TOP 3 top FROM t WHERE top IN (SELECT TOP 1 top FROM t WHERE (top > 'a') ORDER BY 1)", {"b", "b"}},
      {u"SELECT top FROM t WHERE top = 'select top 1 '", {"select top 1 "}},
  };
  for (const auto& [query, texts] : cases) EXPECT_EQ(Texts(query, u"top"), texts) << text::ToUtf8(query);
  // A LIMIT behind a UNION would cut the whole result and not just its first half, so the query is
  // refused.
  EXPECT_EQ(CodeOf([&] { Open(u"SELECT TOP 1 * FROM t UNION SELECT * FROM t"); }), ado::kBadStatement);
}

TEST_F(Ado, AStatementThatIsUsedAgainSeesNewColumns) {
  Execute(u"CREATE TABLE t (a TEXT)");
  // Uses the statement once while the table has a single column.
  Open(u"t");
  // The change comes through another connection, so connection_ has to notice it by itself.
  Connect()->Execute(u"ALTER TABLE t ADD b TEXT DEFAULT 'new'");
  Connect()->Execute(u"INSERT INTO t (a) VALUES ('')");
  EXPECT_EQ(Open(u"t")->Field(u"b").Text(), u"new");
}

TEST_F(Ado, AddsRecords) {
  Execute(u"CREATE TABLE t (id INTEGER PRIMARY KEY AUTOINCREMENT, entry TEXT UNIQUE, kind LONG DEFAULT 7)");
  const com::Ptr<_Recordset> records = Open(u"t", Lock::kOptimistic);
  const auto add = [&](const char16_t* entry) {
    records->AddNew();
    EXPECT_TRUE(records->Field(u"entry").IsNull());
    records->Field(u"entry").SetValue(com::Variant(entry));
  };
  add(u"stored by the next");
  // AddNew stores the record begun before it, and the CancelUpdate that follows drops only this
  // second one.
  add(u"dropped");
  records->CancelUpdate();
  add(u"stored by a move");
  records->MoveFirst();
  // The record was added without a kind; the table's default is there once it has been stored.
  EXPECT_EQ(records->Field(u"kind").Number(), 7);
  add(u"stored by a move");
  // The entry is already in the table and has to be unique. The refused record stays pending,
  // which is why it is cancelled before the test goes on.
  EXPECT_EQ(CodeOf([&] { records->Update(); }), E_FAIL);
  records->CancelUpdate();

  records->AddNew();
  records->Update();
  // The records stored so far have the ids 1 and 2; neither the dropped nor the refused one has
  // used up a number. The new id can be read without a Requery.
  EXPECT_EQ(records->Field(u"id").Number(), 3);
  records->Field(u"entry").SetValue(com::Variant(u"set later"));
  // The added record is the last, so this move stores the entry and ends behind it.
  records->MoveNext();
  EXPECT_TRUE(records->Eof());
  EXPECT_EQ(records->RecordCount(), 3);
  EXPECT_THAT(Texts(u"SELECT * FROM t ORDER BY id", u"entry"),
              testing::ElementsAre("stored by the next", "stored by a move", "set later"));
  // Open defaults to a read-only recordset.
  EXPECT_EQ(CodeOf([&] { Open(u"t")->AddNew(); }), ado::kNotUpdatable);
}

TEST_F(Ado, DeletesRecordsWhileItWalks) {
  Execute(u"CREATE TABLE t (n LONG)");
  Execute(u"INSERT INTO t VALUES (1), (2), (3), (4)");
  const com::Ptr<_Recordset> records = Open(u"t", Lock::kOptimistic);
  for (; !records->Eof(); records->MoveNext()) {
    // Skips 3, so the loop moves on both from a record that still exists and from deleted ones.
    if (records->Field(u"n").Number() == 3) continue;
    records->Delete();
    // A deleted record can't be read, yet the MoveNext of the loop still finds the one that
    // followed it.
    EXPECT_EQ(CodeOf([&] { records->Field(u"n").Value(); }), ado::kNoCurrentRecord);
  }
  EXPECT_EQ(records->RecordCount(), 1);
  EXPECT_THAT(Texts(u"t", u"n"), testing::ElementsAre("3"));
  records->MoveFirst();
  records->Delete();
  records->MoveNext();
  // With its last record deleted the set is empty, and only then are both true.
  EXPECT_TRUE(records->Bof() && records->Eof());
}

// The column has no NOCASE, so it is Filter itself that finds both 'Ann' and 'ann' for 'ANN'. The
// third entry holds AND and # inside its quotes, where they must not be read as part of the
// criteria. The NULLs of record 4 fulfil no comparison: "type <> 1" finds record 1 alone.
TEST_F(Ado, FiltersRecords) {
  Execute(u"CREATE TABLE t (id LONG, entry TEXT, type LONG)");
  Execute(u"INSERT INTO t VALUES (1, 'Ann', 0), (2, 'ann', 1), (3, 'o''neil AND #1', 1), (4, NULL, NULL)");
  const std::pair<const char16_t*, const char16_t*> cases[] = {
      {u"entry = 'ANN'", u"12"},
      {u"[entry]='ann' and type=1", u"2"},
      {u"entry = 'o''neil AND #1' AND type <> 0", u"3"},
      {u"id >= 2 AND id < 4", u"23"},
      {u"type <> 1", u"1"},
      {u"entry = 'nobody'", u""},
      {u"", u"1234"},
  };
  // One recordset serves all cases, so each filter has to replace the one before and not narrow it
  // further.
  const com::Ptr<_Recordset> records = Open(u"t");
  for (const auto& [filter, ids] : cases) {
    records->Filter(filter);
    std::u16string found;
    for (; !records->Eof(); records->MoveNext()) found += records->Field(u"id").Text();
    EXPECT_EQ(found, ids) << text::ToUtf8(filter);
    // Each id is one digit, so the length of the text is the number of records found.
    EXPECT_EQ(records->RecordCount(), found.size());
    EXPECT_EQ(records->Bof(), found.empty());
  }
  EXPECT_EQ(CodeOf([&] { records->Filter(u"nothing = 1"); }), ado::kItemNotFound);
  // Comparisons can be joined by AND only.
  EXPECT_EQ(CodeOf([&] { records->Filter(u"id = 1 OR id = 2"); }), ado::kInvalidArgument);
}

TEST_F(Ado, ATransactionDoesNotTakeInAnotherThreadsStatements) {
  Execute(u"CREATE TABLE t (entry TEXT)");
  std::jthread other;
  {
    // Never committed, so the end of the block rolls it back.
    const ado::Transaction undone(connection_);
    Execute(u"INSERT INTO t VALUES ('undone')");
    // The thread already has a transaction, and a second one can't be nested in it.
    EXPECT_EQ(CodeOf([&] { connection_->BeginTrans(); }), ado::kWrongTransaction);
    // Uses the same connection from another thread. If its statement were taken into the open
    // transaction, 'other' would be undone along with it.
    other = std::jthread([&] { Execute(u"INSERT INTO t VALUES ('other')"); });
    // Gives the other thread time to reach its statement while the transaction is open. This must
    // stay well below the command timeout of 5 seconds, or the waiting statement fails.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  }
  // Joined only behind the block, because the thread waits for the transaction to end. Joining
  // inside would hold both up until the statement times out.
  other.join();
  ado::Transaction kept(connection_);
  Execute(u"INSERT INTO t VALUES ('kept')");
  kept.Commit();
  EXPECT_THAT(Texts(u"t", u"entry"), testing::ElementsAre("other", "kept"));
  // The transaction ended with its commit, so there is none left to end.
  EXPECT_EQ(CodeOf([&] { connection_->CommitTrans(); }), ado::kWrongTransaction);
}

TEST_F(Ado, NothingIsStoredOfATransactionThatTheDatabaseHasRolledBack) {
  // With this clause SQLite ends the whole transaction by itself when a value comes twice, and
  // doesn't merely refuse the statement.
  Execute(u"CREATE TABLE t (entry TEXT UNIQUE ON CONFLICT ROLLBACK)");
  {
    ado::Transaction transaction(connection_);
    EXPECT_EQ(CodeOf([&] { Execute(u"INSERT INTO t VALUES ('twice'), ('twice')"); }), E_FAIL);
    // SQLite is outside any transaction by now and would store this row at once on its own. It has
    // to fail, as the caller still believes in all or nothing.
    EXPECT_EQ(CodeOf([&] { Execute(u"INSERT INTO t VALUES ('rest')"); }), E_FAIL);
    EXPECT_EQ(CodeOf([&] { transaction.Commit(); }), E_FAIL);
  }
  EXPECT_THAT(Texts(u"t", u"entry"), testing::IsEmpty());
}

TEST_F(Ado, FindsTheFileInAConnectionString) {
  const std::u16string path = text::FromUtf8(path_);
  // The key may be in any case, with or without its inner space, and with spaces around the equals
  // sign. In the last string the quoted value has a semicolon and an equals sign of its own, at
  // which it must not be split.
  const std::u16string strings[] = {
      u"Provider=Any.Engine.4.0;Data Source=" + path + u";",
      u"data source = " + path,
      u"DataSource=\"" + path + u"\" ; Provider=x",
      u"Extended='a;b=c';DATA SOURCE='" + path + u"'",
  };
  for (const std::u16string& string : strings) {
    const com::Ptr<_Connection> connection = ado::NewConnection();
    connection->Open(string);
    EXPECT_TRUE(connection->IsOpen());
    // An open connection has to be closed before it can be opened again.
    EXPECT_EQ(CodeOf([&] { connection->Open(string); }), ado::kObjectOpen);
  }
}

TEST_F(Ado, OpensOnlyAFileThatIsADatabase) {
  const auto open = [&](const std::string& path) {
    return CodeOf([&] { ado::NewConnection()->Open(u"Data Source=" + text::FromUtf8(path)); });
  };
  const std::string missing = sys::JoinPath(installation_.folder(), "missing.mdb");
  EXPECT_EQ(open(missing), E_FAIL);
  // The failed attempt must not have left a new file.
  EXPECT_FALSE(sys::FileExists(missing));
  // SQLite takes this name for a database in memory and the empty one below for a temporary file.
  // Neither is a file that exists, so both are refused.
  EXPECT_EQ(open(":memory:"), E_FAIL);
  EXPECT_EQ(open(""), E_FAIL);
  EXPECT_EQ(open(installation_.folder()), E_FAIL);

  Execute(u"CREATE TABLE t (a LONGTEXT)");
  // Stores 40000 characters, which makes the file several pages long. Cut in half it still begins
  // like a proper database but lacks pages, and this has to be noticed when it is opened.
  Execute(u"INSERT INTO t VALUES (hex(zeroblob(20000)))");
  const std::string whole = sys::ReadWholeFile(path_).value();
  const std::string damaged = sys::JoinPath(installation_.folder(), "damaged.mdb");
  for (const std::string& content : {std::string(), std::string(5000, 'x'), whole.substr(0, whole.size() / 2)}) {
    ASSERT_TRUE(sys::ReplaceFile(damaged, content));
    EXPECT_EQ(open(damaged), E_FAIL) << content.size();
  }
}

TEST_F(Ado, ReadsAndWritesTheTypeOfTheColumn) {
  struct Case {
    const char16_t* declared;
    const char16_t* stored;
    VARTYPE type;
    const char16_t* text;
    com::Variant written;
    const char16_t* text_after;  // null: the value can't be written
  };
  // Values that don't fit are refused: 3e9 exceeds the 32 bits of a LONG, and 40000 the 32767 of a
  // SHORT. 2.5 is rounded to the even 2, and true is written as -1. A date is a count of days from
  // 30 December 1899, which makes 36526 the first day of 2000. CURRENCY has four decimals, so
  // 0.0001 is its smallest step.
  const Case cases[] = {
      {u"LONG", u"1", VT_I4, u"1", com::Variant(u"-12"), u"-12"},
      {u"INTEGER", u"NULL", VT_NULL, u"", com::Variant(true), u"-1"},
      {u"LONG", u"1", VT_I4, u"1", com::Variant(3e9), nullptr},
      {u"LONG", u"1", VT_I4, u"1", com::Variant(u"many"), nullptr},
      {u"SHORT", u"-7", VT_I2, u"-7", com::Variant(LONG(40000)), nullptr},
      {u"BYTE", u"200", VT_UI1, u"200", com::Variant(2.5), u"2"},
      {u"YESNO", u"-1", VT_BOOL, u"-1", com::Variant(LONG(0)), u"0"},
      {u"BIGINT", u"5000000000", VT_I8, u"5000000000", com::Variant(u"6000000000"), u"6000000000"},
      {u"DOUBLE", u"0.5", VT_R8, u"0.5", com::Variant(LONG(3)), u"3"},
      {u"CURRENCY", u"12.5", VT_CY, u"12.5", com::Variant(u"0.0001"), u"0.0001"},
      {u"DATETIME", u"36526", VT_DATE, u"1/1/2000", com::Variant(u"2/1/2000 6:00:00 PM"), u"2/1/2000 6:00:00 PM"},
      {u"DATETIME", u"36526", VT_DATE, u"1/1/2000", com::Variant(u"soon"), nullptr},
      {u"TEXT(50) COLLATE NOCASE", u"'007'", VT_BSTR, u"007", com::Variant(u"\u00e4 \U0001F600"), u"\u00e4 \U0001F600"},
      {u"LONGTEXT", u"''", VT_BSTR, u"", com::Variant(LONG(7)), u"7"},
  };
  for (const Case& row : cases) {
    SCOPED_TRACE(text::ToUtf8(row.declared) + " " + text::ToUtf8(row.stored));
    Execute(std::u16string(u"CREATE TABLE types (value ") + row.declared + u")");
    Execute(std::u16string(u"INSERT INTO types VALUES (") + row.stored + u")");
    const com::Ptr<_Recordset> records = Open(u"types", Lock::kOptimistic);
    // The name is found in any case. The same field is used again after Requery, so it must go on
    // showing the current record.
    ado::Field& field = records->Field(u"VALUE");
    EXPECT_EQ(field.Value().vt, row.type);
    EXPECT_EQ(field.Text(), row.text);

    const HRESULT result = CodeOf([&] { field.SetValue(row.written); });
    // After a refused SetValue there is nothing to store, and the call must still succeed.
    records->Update();
    // Reads the row back, so that the comparison is with what was stored and not with what was
    // set.
    records->Requery();
    EXPECT_EQ(SUCCEEDED(result), row.text_after != nullptr);
    EXPECT_EQ(field.Text(), row.text_after ? row.text_after : row.text);
    // The next case makes a table of the same name.
    Execute(u"DROP TABLE types");
  }
}

TEST_F(Ado, KeepsBytesAndComputedValues) {
  Execute(u"CREATE TABLE t (id LONG, data LONGBINARY)");
  Execute(u"INSERT INTO t VALUES (1, x'00ff41')");
  com::Ptr<_Recordset> records = Open(u"t", Lock::kOptimistic);
  ado::Field& data = records->Field(u"data");
  // The length is given because the first byte is zero, at which a plain C string would end.
  EXPECT_EQ(com::BytesOf(data.Value()), std::string("\0\xff\x41", 3));
  data.SetValue(com::BytesToVariant(std::string_view("a\0b", 3)));
  EXPECT_EQ(com::BytesOf(data.Value()), std::string("a\0b", 3));
  records->MoveNext();  // stores it
  EXPECT_EQ(com::BytesOf(Open(u"t")->Field(u"data").Value()), std::string("a\0b", 3));

  // Computed columns have no declared type, so the value decides: the count 1 is a LONG, while
  // 3000000000 doesn't fit into 32 bits and becomes a double. The assignment lets go of the former
  // recordset, so `data` must not be used from here on.
  records = Open(u"SELECT count(*) AS n, count(*) * 3000000000 AS big, 1.5 AS half, 'x' || id AS text FROM t");
  EXPECT_EQ(records->Field(u"n").Value().vt, VT_I4);
  EXPECT_EQ(records->Field(u"big").Value().vt, VT_R8);
  EXPECT_EQ(records->Field(u"half").Value().dblVal, 1.5);
  EXPECT_EQ(records->Field(u"text").Text(), u"x1");
}

// SQLite's own NOCASE folds ASCII letters only, and its LIKE has no sets in brackets. The umlauts
// and the bracket patterns show that the connection provides both.
TEST_F(Ado, ComparesTextWithoutCase) {
  Execute(u"CREATE TABLE list (entry TEXT(250) COLLATE NOCASE)");
  Execute(u"INSERT INTO list VALUES ('b@X.org'), ('*@a.com'), ('J\u00dcRG@a.com'), ('50%'), ('a?c'), (NULL)");
  struct Case {
    std::u16string condition;
    std::vector<std::string> found;
  };
  // A set takes wildcards literally: '%[%]' finds what ends in a percent sign. '[!a-c*]%' leaves
  // out what begins with a, b, c or an asterisk, which leaves "50%" and the name with J. 'a_' is
  // two characters long and misses "a?c". NULL is neither like '%' nor unlike it, so the last case
  // finds nothing.
  const Case cases[] = {
      {u"entry = 'B@x.ORG'", {"b@X.org"}},
      {u"entry IN ('j\u00fcrg@A.com', 'none')", {"J\u00dcRG@a.com"}},
      {u"entry LIKE '%[*?]%'", {"*@a.com", "a?c"}},
      {u"entry LIKE '%A.C_M'", {"*@a.com", "J\u00dcRG@a.com"}},
      {u"entry LIKE '[!a-c*]%'", {"50%", "J\u00dcRG@a.com"}},
      {u"entry LIKE '%[%]'", {"50%"}},
      {u"entry LIKE 'j\u00fc%@%.com'", {"J\u00dcRG@a.com"}},
      {u"entry LIKE 'a_'", {}},
      {u"entry NOT LIKE '%'", {}},
  };
  for (const Case& row : cases) {
    EXPECT_EQ(Texts(u"SELECT * FROM list WHERE " + row.condition + u" ORDER BY entry", u"entry"), row.found)
        << text::ToUtf8(row.condition);
  }
  // NULL sorts lowest, so it comes last here, as an empty text.
  EXPECT_THAT(Texts(u"SELECT entry FROM list ORDER BY entry DESC;", u"ENTRY"),
              testing::ElementsAre("J\u00dcRG@a.com", "b@X.org", "a?c", "50%", "*@a.com", ""));
}

TEST_F(Ado, RaisesWithoutACurrentRecord) {
  Execute(u"CREATE TABLE t (id LONG)");
  const com::Ptr<_Recordset> records = Open(u"t");
  EXPECT_TRUE(records->Bof() && records->Eof());
  EXPECT_EQ(records->RecordCount(), 0);
  EXPECT_EQ(CodeOf([&] { records->MoveFirst(); }), ado::kNoCurrentRecord);
  EXPECT_EQ(CodeOf([&] { records->MoveNext(); }), ado::kNoCurrentRecord);
  EXPECT_EQ(CodeOf([&] { records->Field(u"id").Value(); }), ado::kNoCurrentRecord);
  EXPECT_EQ(CodeOf([&] { records->Field(u"other"); }), ado::kItemNotFound);
  // Unlike the moves above, a search in an empty set is no error.
  records->Find(u"id=1");
  EXPECT_TRUE(records->Eof());

  Execute(u"INSERT INTO t VALUES (5)");
  // The recordset keeps the rows it was opened with; the new one shows up after Requery.
  EXPECT_TRUE(records->Eof());
  records->Requery();
  EXPECT_EQ(records->Field(u"id").Number(), 5);
  records->MoveNext();
  // Standing behind the last record is not the same as being empty, so Bof stays false. One more
  // move from here is an error.
  EXPECT_TRUE(records->Eof() && !records->Bof());
  EXPECT_EQ(CodeOf([&] { records->MoveNext(); }), ado::kNoCurrentRecord);
  EXPECT_EQ(CodeOf([&] { records->Field(u"id").Number(); }), ado::kNoCurrentRecord);

  // Holds the field, and with it the recordset, so that it can still be asked after Close and
  // answer with an error.
  const com::Ptr<ado::Field> field(&records->Field(u"id"));
  records->Close();
  EXPECT_FALSE(records->IsOpen());
  EXPECT_EQ(CodeOf([&] { records->Eof(); }), ado::kObjectClosed);
  EXPECT_EQ(CodeOf([&] { records->Close(); }), ado::kObjectClosed);
  EXPECT_EQ(CodeOf([&] { field->Value(); }), ado::kObjectClosed);
  EXPECT_EQ(CodeOf([&] { Open(u"missing"); }), ado::kBadStatement);
  EXPECT_EQ(CodeOf([&] { Open(u"SELECT missing FROM t"); }), ado::kBadStatement);
  connection_->Close();
  EXPECT_EQ(CodeOf([&] { Open(u"t"); }), ado::kObjectClosed);
  connection_.Reset();
  // A null connection has its own code, apart from that of a closed one.
  EXPECT_EQ(CodeOf([&] { Open(u"t"); }), ado::kInvalidConnection);
}

TEST_F(Ado, FindsTheNextRecord) {
  Execute(u"CREATE TABLE t (id LONG, name TEXT(50) COLLATE NOCASE)");
  Execute(u"INSERT INTO t VALUES (1, 'O''Neil'), (2, NULL), (3, 'a#b'), (4, 'o''neil'), (5, '12')");
  struct Case {
    const char16_t* criterion;
    LONG from;
    ULONG skip;
    LONG found;  // 0: none
  };
  // The search begins at the current record: from 1 without a skip 'o''neil' finds 1 itself, and
  // with a skip of 1 it finds 4. It never turns back, so id=1 isn't found from 2, and a skip of 9
  // passes the end. In #A#b# only the outer signs are delimiters. Numbers may stand in quotes, and
  // text columns may be compared with a bare 12.
  const Case cases[] = {
      {u"name = 'o''neil'", 1, 0, 1}, {u"name='O''NEIL'", 1, 1, 4}, {u"NAME=#A#b#", 1, 0, 3}, {u"[id] = 4", 2, 0, 4},
      {u"id='5'", 1, 0, 5},           {u"name=12", 1, 0, 5},        {u"id=1", 2, 0, 0},       {u"id=5", 1, 9, 0},
  };
  const com::Ptr<_Recordset> records = Open(u"t");
  for (const Case& row : cases) {
    records->MoveFirst();
    for (LONG i = 1; i < row.from; ++i) records->MoveNext();
    records->Find(row.criterion, row.skip);
    EXPECT_EQ(records->Eof() ? 0 : records->Field(u"id").Number(), row.found) << text::ToUtf8(row.criterion);
  }
  // In turn these have nothing at all, no comparison, no value, no number for a numeric column, no
  // closing quote and no column.
  for (const char16_t* criterion : {u"", u"id", u"id=", u"id=x", u"name='x", u"='x'"})
    EXPECT_EQ(CodeOf([&] { records->Find(criterion); }), ado::kInvalidArgument) << text::ToUtf8(criterion);
  EXPECT_EQ(CodeOf([&] { records->Find(u"other=1"); }), ado::kItemNotFound);
}

// Statements write a table's row for each way in which a query can reach it.
TEST_F(Ado, StoresChangesOfQueriesOverOneTable) {
  Execute(u"CREATE TABLE t (name TEXT(50) COLLATE NOCASE, n LONG)");
  Execute(u"CREATE TABLE other (x LONG)");
  Execute(u"INSERT INTO other VALUES (1)");
  struct Case {
    const char16_t* query;
    bool can_change;
  };
  // The third query has FROM as a column's name, in a text and in a comment, and the fourth has
  // one in an inner query. None of them may be mistaken for the place that names the table.
  const Case cases[] = {
      {u"SELECT * FROM t;", true},
      {u"t", true},
      {u"SELECT n AS [From], name AS n FROM t WHERE name <> 'FROM' /* FROM */ ORDER BY 1, 2", true},
      {u"SELECT (SELECT max(x) FROM other) AS x, n, name AS n FROM t", true},
      {u"SELECT a.*, b.x FROM t AS a, other AS b", false},
      {u"SELECT DISTINCT name AS n FROM t", false},
      {u"SELECT name AS n FROM t UNION SELECT 'x'", false},
      {u"SELECT count(*) AS n FROM t", false},
  };
  for (const Case& row : cases) {
    SCOPED_TRACE(text::ToUtf8(row.query));
    Execute(u"DELETE FROM t");
    // The rows are alike, so a row looked up by its values would match all three. The change has
    // to reach the current one alone.
    Execute(u"INSERT INTO t VALUES ('same', 1), ('same', 1), ('same', 1)");
    const com::Ptr<_Recordset> records = Open(row.query, Lock::kOptimistic);
    // Goes to the second row, so that a change which always hits the first one would not be enough
    // by luck of position.
    if (!records->Eof() && row.can_change) records->MoveNext();
    const HRESULT result = CodeOf([&] {
      records->Field(u"n").SetValue(com::Variant(LONG(2)));
      records->Update();
    });
    EXPECT_EQ(result, row.can_change ? S_OK : ado::kNotUpdatable);
    // Where a query calls the column name "n", the 2 ends up there as a text, hence both
    // conditions. Exactly one row may have changed.
    EXPECT_EQ(Open(u"SELECT * FROM t WHERE n = 2 OR name = '2'")->RecordCount(), row.can_change ? 1 : 0);
  }
  EXPECT_EQ(CodeOf([&] { Open(u"t")->Field(u"n").SetValue(com::Variant(LONG(2))); }), ado::kNotUpdatable);

  const com::Ptr<_Recordset> records = Open(u"t", Lock::kOptimistic);
  // The row disappears while the recordset still shows it. Storing the change must then fail and
  // not pass as an update of no rows.
  Execute(u"DELETE FROM t");
  records->Field(u"n").SetValue(com::Variant(LONG(3)));
  EXPECT_EQ(CodeOf([&] { records->Update(); }), E_FAIL);
}

TEST_F(Ado, AnswersToBareNamesAfterAJoin) {
  Execute(u"CREATE TABLE antispam2 (checkvalidto LONG)");
  Execute(u"CREATE TABLE edt (checkpdfspam_enabled LONG, notes TEXT(50))");
  Execute(u"INSERT INTO antispam2 VALUES (1)");
  Execute(u"INSERT INTO edt VALUES (0, 'x')");
  // edt is joined twice, once as b. The fields have to answer to their bare names, without a table
  // in front. A join can be opened with this lock; it is setting a value that would be refused.
  const com::Ptr<_Recordset> records =
      Open(u"SELECT a.*, b.checkpdfspam_enabled, edt.notes FROM antispam2 AS a, edt AS b, edt", Lock::kOptimistic);
  EXPECT_EQ(records->Field(u"CheckValidTo").Number(), 1);
  EXPECT_EQ(records->Field(u"checkpdfspam_enabled").Number(), 0);
  EXPECT_EQ(records->Field(u"notes").Text(), u"x");
}

TEST_F(Ado, BindsValuesInTheOrderOfTheParameters) {
  Execute(u"CREATE TABLE t (name TEXT(50) COLLATE NOCASE, n LONG, at DATETIME)");
  LONG affected = 0;
  // @b and @B are one parameter, so two values fill three places: 5 goes to n and to at, the text
  // to name.
  const com::Ptr<_Command> insert = ado::NewCommand(connection_, u"INSERT INTO t (n, name, at) VALUES (@b, @1, @B)");
  // The quote and the DROP TABLE arrive as part of the value and are not run. An insert yields no
  // rows, so its recordset is closed.
  EXPECT_FALSE(insert->Execute({com::Variant(LONG(5)), com::Variant(u"x'; DROP TABLE t")}, &affected)->IsOpen());
  EXPECT_EQ(affected, 1);
  // One value for two parameters is refused and not filled up with NULL.
  EXPECT_EQ(CodeOf([&] { insert->Execute({com::Variant(LONG(5))}); }), ado::kInvalidArgument);

  const com::Ptr<_Command> select = ado::NewCommand(connection_, u"SELECT name, n FROM t WHERE name = (@1)");
  EXPECT_EQ(select->Execute({com::Variant(u"X'; drop table T")})->Field(u"n").Number(), 5);
  EXPECT_EQ(select->Execute({com::Variant(u"x")})->RecordCount(), 0);
}

TEST_F(Ado, RunsOneStatementAtATime) {
  Execute(u"CREATE TABLE t (n LONG)");
  Execute(u"INSERT INTO t VALUES (1), (2)");
  // The first two hide a DELETE before or behind a SELECT. SQLite stops reading at a zero
  // character, so the last one would lose its condition and delete both rows if it got through.
  const std::u16string_view statements[] = {u"SELECT 1; DELETE FROM t", u"DELETE FROM t; SELECT 1", u"",
                                            std::u16string_view(u"DELETE FROM t \0 WHERE n = 1", 28)};
  for (const std::u16string_view statement : statements)
    EXPECT_EQ(CodeOf([&] { Execute(statement); }), ado::kInvalidArgument);
  EXPECT_EQ(Open(u"t")->RecordCount(), 2);
  EXPECT_EQ(Execute(u"UPDATE t SET n = 3"), 2);
  // The rows changed by the UPDATE before it must not be counted again for a statement that
  // changes none.
  EXPECT_EQ(Execute(u"CREATE TABLE u (n LONG)"), 0);
}

TEST_F(Ado, HoldsNoLock) {
  Execute(u"CREATE TABLE t (n LONG)");
  Execute(u"INSERT INTO t VALUES (1), (2)");
  const com::Ptr<_Recordset> records = Open(u"t", Lock::kOptimistic);
  const com::Ptr<_Connection> other = Connect();
  // Would run into a lock if the open recordset still held one on the file.
  other->Execute(u"DELETE FROM t WHERE n = 2");
  EXPECT_EQ(records->RecordCount(), 2);
  records->Requery();
  EXPECT_EQ(records->RecordCount(), 1);
}

// Threads with an even id share connection_, the others open their own, so waiting is tested
// within a connection and between connections.
TEST_F(Ado, ServesSeveralThreadsOnOneConnectionBesideOthers) {
  constexpr LONG kThreads = 8, kRounds = 10;
  Execute(u"CREATE TABLE t (thread LONG, n LONG)");
  std::vector<std::thread> threads;
  for (LONG id = 0; id < kThreads; ++id) {
    threads.emplace_back([this, id] {
      const com::Ptr<_Connection> connection = id % 2 == 0 ? connection_ : Connect();
      LONG affected = 0;
      ado::NewCommand(connection, u"INSERT INTO t VALUES (?, 0)")->Execute({com::Variant(id)}, &affected);
      EXPECT_EQ(affected, 1);
      const com::Ptr<_Recordset> records = ado::NewRecordset();
      records->Open(u"SELECT n FROM t WHERE thread = " + text::FromUtf8(std::to_string(id)), connection,
                    Lock::kOptimistic);
      // Each thread changes only its own row, so what it reads back must be what it has just
      // written.
      for (LONG round = 1; round <= kRounds; ++round) {
        records->Field(u"n").SetValue(com::Variant(round));
        records->Update();
        records->Requery();
        EXPECT_EQ(records->Field(u"n").Number(), round);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Each row ends with the value of its last round, which makes 8 times 10, or 80.
  EXPECT_EQ(Open(u"SELECT sum(n) AS total FROM t")->Field(u"total").Number(), kThreads * kRounds);
}

TEST_F(Ado, TravelsInAVariant) {
  Execute(u"CREATE TABLE t (n LONG)");
  com::Variant value;
  value.vt = VT_DISPATCH;
  // Detach passes the reference on to the variant, which releases it when it is destroyed.
  value.pdispVal = Open(u"t").Detach();
  const com::Variant copy(value);
  EXPECT_EQ(copy.Object<_Recordset>()->RecordCount(), 0);
  // Asking for an interface that the object lacks gives null and raises nothing.
  EXPECT_FALSE(copy.Object<_Connection>());
  // By COM's rule one object has a single IUnknown, whichever interface is asked for it.
  EXPECT_EQ(copy.Object<IDispatch>().As<IUnknown>(), copy.Object<_Recordset>().As<IUnknown>());
}

TEST_F(Ado, ConnectionsShareTheAnswersOfLookUps) {
  Execute(u"CREATE TABLE list (entry TEXT(50))");
  Execute(u"INSERT INTO list VALUES ('ann')");
  const auto count = [](const com::Ptr<_Connection>& connection, const char16_t* entry) {
    return ado::LookUp(connection, u"SELECT entry FROM list WHERE entry = ?", {com::Variant(entry)})->RecordCount();
  };
  const auto other = Connect();
  // Makes this connection fail at once when the file is locked, and not wait.
  other->ExecuteNative("PRAGMA busy_timeout = 0");
  EXPECT_EQ(count(connection_, u"ann"), 1);
  // Now nobody else can read the file. An answer for 'ann' on the other connection can only be the
  // remembered one that connection_ has got, while 'bob' was not asked before and needs the file.
  connection_->ExecuteNative("BEGIN EXCLUSIVE");
  EXPECT_EQ(count(other, u"ann"), 1);
  EXPECT_THROW(count(other, u"bob"), _com_error);
  connection_->ExecuteNative("ROLLBACK");
  EXPECT_EQ(count(other, u"bob"), 0);
}

TEST_F(Ado, ATableMayHaveWhatItHasInAnyCase) {
  Execute(u"CREATE TABLE list (entry TEXT(50) COLLATE NOCASE)");
  const auto may_have = [&](const char16_t* text) {
    // The first text is never in the table, so the answer depends on the second, and one match
    // among several has to be enough.
    return ado::MayHave(connection_, u"list", u"entry", {u"somebody else", text});
  };
  EXPECT_FALSE(may_have(u"ann"));
  Execute(u"INSERT INTO list VALUES (NULL), ('Ann'), ('\u00C4nne')");
  for (const char16_t* const text : {u"Ann", u"aNN", u"\u00E4nne"}) EXPECT_TRUE(may_have(text));
  // The whole text has to match: neither a beginning nor an extra space will do, and the NULL in
  // the table does not count as an empty text.
  for (const char16_t* const text : {u"", u"An", u"Ann "}) EXPECT_FALSE(may_have(text));

  // Many are read again only when as many questions would have taken longer.
  Execute(
      u"WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 1000) INSERT INTO list SELECT i FROM "
      u"n");
  EXPECT_FALSE(may_have(u"bob"));
  Execute(u"INSERT INTO list VALUES ('bob')");
  std::set<bool> answers;
  for (int i = 0; i < 100; ++i) {
    // The new entry must never be denied, not even while the list has not been read again.
    EXPECT_TRUE(may_have(u"bob"));
    answers.insert(may_have(u"eve"));
  }
  // Nobody called eve is in the list, so a yes is only the careful answer for the time before it
  // is read again. The no shows that this reading does come within the 100 rounds, and the check
  // below that it lasts.
  EXPECT_EQ(answers, (std::set{false, true}));
  EXPECT_FALSE(may_have(u"eve"));
}

TEST_F(Ado, LookUpsSeeEveryChangeAtOnce) {
  // Asked often enough for the answer to be remembered.
  const auto count = [&](const char16_t* first, const char16_t* second = u"") {
    std::set<LONG> counts;
    for (int i = 0; i < 3; ++i) {
      const std::vector values = {com::Variant(first), com::Variant(second)};
      counts.insert(ado::LookUp(connection_, u"SELECT entry FROM list WHERE entry IN (?, ?)", values)->RecordCount());
      // MayHave may say yes too often, but never no where a look-up has found something.
      EXPECT_TRUE(*counts.rbegin() == 0 || ado::MayHave(connection_, u"list", u"entry", {first, second}));
    }
    // Three equal answers give the count. If they differ the result is -1, which no expectation
    // matches.
    return counts.size() == 1 ? *counts.begin() : -1;
  };
  Execute(u"CREATE TABLE list (entry TEXT(50))");
  const auto other = Connect();
  // In WAL mode SQLite writes changes to a second file first, so watching the database file alone
  // would miss them. Both ways have to be noticed.
  for (const char* journal : {"DELETE", "WAL"}) {
    SCOPED_TRACE(journal);
    other->ExecuteNative(std::string("PRAGMA journal_mode = ") + journal);
    EXPECT_EQ(count(u"ann"), 0);
    other->Execute(u"INSERT INTO list VALUES ('ann')");
    EXPECT_EQ(count(u"ann"), 1);
    // Together these values read like "ann" followed by an empty text, which was asked just
    // before. The remembered answer must not be mixed up with this one.
    EXPECT_EQ(count(u"an", u"n"), 0);
    EXPECT_EQ(count(u"bob"), 0);

    connection_->BeginTrans();
    Execute(u"INSERT INTO list VALUES ('bob')");
    // Inside the transaction its own uncommitted row counts. That answer must be forgotten with
    // the rollback.
    EXPECT_EQ(count(u"bob"), 1);
    connection_->RollbackTrans();
    EXPECT_EQ(count(u"bob"), 0);

    // Also leaves the table empty for the second journal mode.
    Execute(u"DELETE FROM list");
    EXPECT_EQ(count(u"ann"), 0);
  }
}

}  // namespace
