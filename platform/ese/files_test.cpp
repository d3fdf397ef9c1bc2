// Tests of creating, attaching and detaching the store's databases.
#include <sqlite3.h>

#include <filesystem>
#include <thread>

#include "platform/ese/testing.h"
#include "platform/system/file.h"
#include "platform/testing/clock.h"

namespace {

using ese_testing::EngineTest;

// Puts further files beside the database that the fixture has attached and opened already.
class FilesTest : public EngineTest {
 protected:
  std::string PathOf(std::string_view name) const { return sys::JoinPath(installation_.folder(), name); }
};

TEST_F(FilesTest, AttachesOnlyItsOwnDatabasesAndLeavesOthersAlone) {
  // Ten bytes are less than SQLite's header of 100, the long text is more but begins wrongly.
  // SQLite takes the empty file for a database without tables, so there the application id, which
  // reads as 0, makes the difference.
  ASSERT_TRUE(sys::ReplaceFile(PathOf("text"), "Dear Ann,\n"));
  ASSERT_TRUE(sys::ReplaceFile(PathOf("long text"), std::string(10000, 'x')));
  ASSERT_TRUE(sys::ReplaceFile(PathOf("empty"), ""));
  sqlite3* other = nullptr;
  // A real SQLite database, which opens without an error and is refused for its application id
  // alone.
  sqlite3_open(PathOf("config.mdb").c_str(), &other);
  sqlite3_exec(other, "CREATE TABLE edt (greylist LONG)", nullptr, nullptr, nullptr);
  sqlite3_close(other);
  for (const char* name : {"text", "long text", "empty", "config.mdb"}) {
    // Read before and after, since a refusal must not change a byte of the file.
    const std::optional<std::string> before = sys::ReadWholeFile(PathOf(name));
    EXPECT_EQ(JetAttachDatabase(session_, PathOf(name)), JET_errNotADatabase) << name;
    JET_DBID database = 0;
    EXPECT_EQ(JetCreateDatabase(session_, PathOf(name), &database), JET_errFileExists) << name;
    EXPECT_EQ(sys::ReadWholeFile(PathOf(name)), before) << name;
  }
}

TEST_F(FilesTest, TakesEveryNameForAPlainPath) {
  const std::filesystem::path previous = std::filesystem::current_path();
  // The names have to be relative, for an absolute path would hide what SQLite makes of them. The
  // current folder belongs to the whole process and is set back below.
  std::filesystem::current_path(installation_.folder());
  // To SQLite the first name means a database in memory, and the second has the form of a URI.
  for (const std::string name : {":memory:", "file:lists?mode=memory", "plain"}) {
    EXPECT_EQ(JetAttachDatabase(session_, name), JET_errFileNotFound) << name;
    EXPECT_FALSE(sys::FileExists(PathOf(name))) << name;
    JET_DBID database = 0;
    EXPECT_EQ(JetCreateDatabase(session_, name, &database), JET_errSuccess) << name;
    EXPECT_TRUE(sys::FileExists(PathOf(name))) << name;
  }
  std::filesystem::current_path(previous);
  JET_DBID database = 0;
  EXPECT_EQ(JetAttachDatabase(session_, ""), JET_errInvalidName);
  EXPECT_EQ(JetCreateDatabase(session_, "", &database), JET_errInvalidName);
  // The folder does not exist; any failure will do here.
  EXPECT_LT(JetCreateDatabase(session_, PathOf("missing/lists"), &database), 0);
}

TEST_F(FilesTest, DetachesOnlyWhatNobodyHasOpen) {
  EXPECT_EQ(JetAttachDatabase(session_, path_), JET_wrnDatabaseAttached);
  JET_SESID other = 0;
  JET_DBID database = 0;
  ASSERT_EQ(JetBeginSession(&other), JET_errSuccess);
  // The session that asks has not opened the file, but session_ has.
  EXPECT_EQ(JetDetachDatabase(other, path_), JET_errDatabaseInUse);
  EXPECT_EQ(JetOpenDatabase(other, path_, &database), JET_errSuccess);
  EXPECT_EQ(JetCloseDatabase(database_), JET_errSuccess);
  // Now it is the other way round: session_ has closed it and the other session holds it.
  EXPECT_EQ(JetDetachDatabase(session_, path_), JET_errDatabaseInUse);
  // Ending the session closes its databases, which lets go of the file without a JetCloseDatabase.
  EXPECT_EQ(JetEndSession(other), JET_errSuccess);
  EXPECT_EQ(JetDetachDatabase(session_, path_), JET_errSuccess);
  EXPECT_EQ(JetDetachDatabase(session_, path_), JET_errDatabaseNotAttached);
  EXPECT_EQ(JetOpenDatabase(session_, path_, &database), JET_errDatabaseNotAttached);
  EXPECT_EQ(JetAttachDatabase(session_, path_), JET_errSuccess);
  EXPECT_EQ(JetOpenDatabase(session_, path_, &database), JET_errSuccess);
}

TEST_F(FilesTest, HandlesThatHaveEndedServeForNothing) {
  const JET_TABLEID table = MakeTable();
  EXPECT_EQ(Insert(table, "1", "ann"), JET_errSuccess);
  EXPECT_EQ(JetCloseTable(table), JET_errSuccess);
  EXPECT_EQ(JetCloseTable(table), JET_errInvalidHandle);
  JET_TABLEID open = 0, other = 0;
  EXPECT_EQ(JetOpenTable(database_, "triplets", &open), JET_errSuccess);  // case counts for nothing
  // The same table gets a new handle, so the old one cannot reach the new cursor by chance.
  EXPECT_NE(open, table);
  EXPECT_EQ(JetMove(table, JET_MoveFirst), JET_errInvalidHandle);
  EXPECT_EQ(JetMove(open, JET_MoveFirst), JET_errSuccess);

  // The session is found, but its own id is not among its databases.
  EXPECT_EQ(JetOpenTable(session_, "Triplets", &other), JET_errInvalidHandle);  // of another kind
  EXPECT_EQ(JetBeginTransaction(database_), JET_errInvalidHandle);
  EXPECT_EQ(JetCloseDatabase(database_), JET_errSuccess);
  // The table was never closed by itself; it went with the last handle of its database.
  EXPECT_EQ(JetMove(open, JET_MoveFirst), JET_errInvalidHandle);
  EXPECT_EQ(JetEndSession(session_), JET_errSuccess);
  // 0 belongs to this list because the first session's id is already 1 << 32, so no session is
  // found for it.
  for (const ULONGLONG handle : {ULONGLONG(0), session_, database_, open}) {
    EXPECT_EQ(JetEndSession(handle), JET_errInvalidHandle);
    EXPECT_EQ(JetAttachDatabase(handle, path_), JET_errInvalidHandle);
    EXPECT_EQ(JetOpenTable(handle, "Triplets", &other), JET_errInvalidHandle);
    EXPECT_EQ(JetDelete(handle), JET_errInvalidHandle);
  }

  const JET_SESID first = session_;
  EXPECT_EQ(JetInit(), JET_errAlreadyRunning);
  EXPECT_EQ(JetTerm(), JET_errSuccess);
  EXPECT_EQ(JetTerm(), JET_errNotRunning);
  EXPECT_EQ(JetBeginSession(&session_), JET_errNotRunning);
  EXPECT_EQ(JetInit(), JET_errSuccess);
  EXPECT_EQ(JetBeginSession(&session_), JET_errSuccess);
  // The count of sessions goes on over JetTerm and JetInit, so a handle from before cannot fit a
  // new session.
  EXPECT_NE(session_, first);
}

TEST_F(FilesTest, KnowsItsTables) {
  JET_TABLEID table = 0;
  EXPECT_EQ(JetOpenTable(database_, "Triplets", &table), JET_errObjectNotFound);
  EXPECT_EQ(JetDeleteTable(database_, "Triplets"), JET_errObjectNotFound);
  MakeTable();
  // SQLite's own table for AUTOINCREMENT must not be opened as one of the store's.
  EXPECT_EQ(JetOpenTable(database_, "sqlite_sequence", &table), JET_errObjectNotFound);
  EXPECT_EQ(JetCreateTable(database_, "Triplets", &table), JET_errObjectExists);
  EXPECT_EQ(JetCreateTable(database_, "", &table), JET_errInvalidName);
  EXPECT_EQ(JetDeleteTable(database_, "Triplets"), JET_errSuccess);
  EXPECT_EQ(JetOpenTable(database_, "Triplets", &table), JET_errObjectNotFound);
}

// Somebody removes a database by hand and leaves its log.
TEST_F(FilesTest, ANewDatabaseIsEmpty) {
  const JET_TABLEID table = MakeTable();
  ASSERT_EQ(Insert(table, "1", "ann"), JET_errSuccess);
  // Copied while the database is open, for SQLite deletes the log when the last connection closes.
  const std::optional<std::string> log = sys::ReadWholeFile(path_ + "-wal");
  ASSERT_TRUE(log && !log->empty());
  ASSERT_EQ(JetCloseDatabase(database_), JET_errSuccess);
  // The path stays attached though its file is gone; creating the database again has to work all
  // the same.
  ASSERT_TRUE(sys::DeleteFile(path_) && sys::ReplaceFile(path_ + "-wal", *log));
  EXPECT_EQ(JetAttachDatabase(session_, path_), JET_errFileNotFound);

  ASSERT_EQ(JetCreateDatabase(session_, path_, &database_), JET_errSuccess);
  JET_TABLEID found = 0;
  // If the old log had been played back, the table would be found here.
  EXPECT_EQ(JetOpenTable(database_, "Triplets", &found), JET_errObjectNotFound);
}

class DefragmentationTest : public EngineTest {
 protected:
  // A database of a few hundred pages, nearly all of them free and in the file.
  void FillAndEmpty() {
    const JET_TABLEID table = MakeTable();
    ASSERT_EQ(JetBeginTransaction(session_), JET_errSuccess);
    // 5000 rows of 300 bytes are 1.5 million bytes of text, well above the size that is checked at
    // the end. One transaction spares a commit for each row.
    for (int i = 0; i < 5000; ++i) Insert(table, std::to_string(i), std::string(300, 'x'));
    ASSERT_EQ(JetCommitTransaction(session_), JET_errSuccess);
    ASSERT_EQ(JetDeleteTable(database_, "Triplets"), JET_errSuccess);
    // Closing the last connection brings the log into the file, so that FileSize sees the pages.
    ASSERT_EQ(JetCloseDatabase(database_), JET_errSuccess);
    ASSERT_EQ(JetOpenDatabase(session_, path_, &database_), JET_errSuccess);
    ASSERT_GT(sys::FileSize(path_), 1000000u);
  }
};

TEST_F(DefragmentationTest, MakesTheFileSmaller) {
  const testing_support::TestClock clock;
  FillAndEmpty();
  // The limit of an hour is far away, so the pass should end for lack of free pages.
  ASSERT_EQ(JetDefragment(database_, 3600, JET_bitDefragmentBatchStart), JET_errSuccess);
  while (sys::FileSize(path_) > 50000u) std::this_thread::yield();
  JetCloseDatabase(database_);
}

// Its sleepers stay asleep until the clock goes.
class StoppedClock final : public sys::Clock {
 public:
  StoppedClock() { sys::SetClock(this); }
  ~StoppedClock() override { sys::SetClock(nullptr); }
  text::FileTime Now() override { return 0; }
  ULONGLONG Milliseconds() override { return time; }
  void Sleep(DWORD) override {
    has_sleeper = true;
    has_sleeper.notify_all();
    // Returns at once after Go, so later sleeps do not hold the thread up any more.
    goes_.wait(false);
  }
  void Go() {
    goes_ = true;
    goes_.notify_all();
  }
  std::atomic<ULONGLONG> time = 0;
  std::atomic<bool> has_sleeper = false;

 private:
  std::atomic<bool> goes_ = false;
};

TEST_F(DefragmentationTest, BelongsToTheFile) {
  StoppedClock clock;
  FillAndEmpty();
  JET_SESID other = 0;
  JET_DBID database = 0;
  ASSERT_EQ(JetBeginSession(&other), JET_errSuccess);
  ASSERT_EQ(JetOpenDatabase(other, path_, &database), JET_errSuccess);
  EXPECT_EQ(JetDefragment(database, 3600, JET_bitDefragmentBatchStop), JET_wrnDefragNotRunning);
  ASSERT_EQ(JetDefragment(database_, 3600, JET_bitDefragmentBatchStart), JET_errSuccess);
  // From here on the pass has made its first step and stands still in its pause, so the answers
  // below do not depend on timing.
  clock.has_sleeper.wait(false);
  // The other session still has the file open, which keeps the file and its pass alive.
  EXPECT_EQ(JetEndSession(session_), JET_errSuccess);  // which had started it
  EXPECT_EQ(JetDefragment(database, 3600, JET_bitDefragmentBatchStart), JET_wrnDefragAlreadyRunning);
  EXPECT_EQ(JetDefragment(database, 3600, JET_bitDefragmentBatchStop), JET_errSuccess);
  // The thread is still asleep, but a pass that was told to stop no longer counts as running.
  EXPECT_EQ(JetDefragment(database, 3600, JET_bitDefragmentBatchStop), JET_wrnDefragNotRunning);
  // Has to come before JetTerm, which waits for the sleeping thread.
  clock.Go();
  // Ends the pass while the clock, a local of this test, still exists.
  EXPECT_EQ(JetTerm(), JET_errSuccess);
  // One step of 64 pages was made before the stop, so most of the file is left.
  EXPECT_GT(sys::FileSize(path_), 1000000u);
}

TEST_F(DefragmentationTest, EndsWhenItsTimeIsOver) {
  StoppedClock clock;
  FillAndEmpty();
  ASSERT_EQ(JetDefragment(database_, 10, JET_bitDefragmentBatchStart), JET_errSuccess);
  clock.has_sleeper.wait(false);
  // Exactly the limit: 10000 - 0 < 10 * 1000 is false, so no second step follows. Set before Go,
  // or the thread could wake up to the old time.
  clock.time = 10000;
  clock.Go();
  // Starting serves as the question whether the first pass is over. The start that succeeds has 0
  // seconds and frees no pages.
  while (JetDefragment(database_, 0, JET_bitDefragmentBatchStart) == JET_wrnDefragAlreadyRunning)
    std::this_thread::yield();
  EXPECT_EQ(JetTerm(), JET_errSuccess);
  EXPECT_GT(sys::FileSize(path_), 1000000u);
}

}  // namespace
