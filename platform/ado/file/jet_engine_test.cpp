// Tests of compacting and copying a database file.
#include <gtest/gtest.h>
#include <sqlite3.h>
#include <sys/stat.h>

#include <filesystem>

#include "platform/ado/ado.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

class JetEngine : public testing::TestWithParam<const char*> {
 protected:
  // A megabyte of rows, nearly all of them deleted.
  JetEngine() {
    sqlite3* database = nullptr;
    sqlite3_open(path_.c_str(), &database);
    sqlite3_exec(database, GetParam(), nullptr, nullptr, nullptr);
    // 10000 entries of 100 digits make about a megabyte in the table and as much again in the
    // index. Only ids 1 and 2 survive the DELETE, but the freed pages stay in the file, which
    // therefore keeps its size until it is compacted.
    sqlite3_exec(database,
                 "CREATE TABLE list (id LONG, entry TEXT COLLATE NOCASE); CREATE INDEX entries ON list (entry);"
                 "INSERT INTO list WITH numbers(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers LIMIT 10000)"
                 " SELECT n, printf('%0100d', n) FROM numbers; DELETE FROM list WHERE id > 2",
                 nullptr, nullptr, nullptr);
    sqlite3_close(database);
    chmod(path_.c_str(), 0640);
  }

  // Counts over a connection of its own, and so sees what the file holds for a newcomer.
  static LONG CountRows(const std::string& path) {
    const com::Ptr<_Connection> connection = ado::NewConnection();
    connection->Open(u"Data Source=" + text::FromUtf8(path));
    return connection->Execute(u"SELECT * FROM list")->RecordCount();
  }

  const testing_support::TestInstallation installation_;
  const std::string path_ = sys::JoinPath(installation_.folder(), "list.mdb");
  const std::string copy_ = path_ + ".copy";
  // The additional key makes the engine pick the path out of a whole connection string.
  const std::u16string source_ = u"Provider=any;Data Source=" + text::FromUtf8(path_) + u";";
};
INSTANTIATE_TEST_SUITE_P(Modes, JetEngine, testing::Values("PRAGMA journal_mode=DELETE", "PRAGMA journal_mode=WAL"));

TEST_P(JetEngine, CompactsADatabaseThatIsInUse) {
  const com::Ptr<_Connection> user = ado::NewConnection();
  user->Open(source_);
  // These records are fetched before the compacting and read after it, to show that an open
  // recordset survives.
  const com::Ptr<_Recordset> records = user->Execute(u"SELECT * FROM list");
  ASSERT_GT(sys::FileSize(path_), 1000000u);
  ado::NewJetEngine()->CompactDatabase(source_, source_);
  EXPECT_LT(sys::FileSize(path_), 50000u);
  EXPECT_EQ(records->Field(u"id").Number(), 1);
  user->Execute(u"INSERT INTO list VALUES (3, 'new')");
  // Two rows were left by the constructor and one has just been added through the connection that
  // was open all the time.
  EXPECT_EQ(CountRows(path_), 3);
}

TEST_P(JetEngine, CopiesADatabaseWithItsAccessRights) {
  const com::Ptr<_Connection> user = ado::NewConnection();
  user->Open(source_);
  user->Execute(u"INSERT INTO list VALUES (3, 'new')");  // may stand in the log
  ado::NewJetEngine()->CopyDatabase(path_, copy_);
  EXPECT_EQ(CountRows(copy_), 3);
  EXPECT_EQ(int(std::filesystem::status(copy_).permissions()), 0640);
  user->Execute(u"INSERT INTO list VALUES (4, 'newer')");
  // The fourth row went into the original only, so the copy still has three.
  EXPECT_EQ(CountRows(copy_), 3);
}

TEST_P(JetEngine, FailsWithoutHarm) {
  std::atomic<bool> cancelled = true;
  const com::Ptr<IJetEngine> engine = ado::NewJetEngine(&cancelled);
  // The flag is set before the call, so the engine gives up before it opens anything.
  EXPECT_THROW(engine->CopyDatabase(path_, copy_), _com_error);
  EXPECT_THROW(engine->CompactDatabase(source_, source_), _com_error);
  EXPECT_THROW(ado::NewJetEngine()->CompactDatabase(source_, u"Data Source=other"), _com_error);
  EXPECT_THROW(ado::NewJetEngine()->CopyDatabase(path_, "/missing/copy"), _com_error);
  // Clears the place, so that the check below proves that a missing source leaves no copy behind.
  sys::DeleteFile(copy_);
  EXPECT_THROW(ado::NewJetEngine()->CopyDatabase("missing", copy_), _com_error);
  EXPECT_FALSE(sys::FileExists(copy_));
  // The size shows that none of the refused calls has compacted the file, and the count that its
  // rows are still there.
  EXPECT_GT(sys::FileSize(path_), 1000000u);
  EXPECT_EQ(CountRows(path_), 2);
}

}  // namespace
