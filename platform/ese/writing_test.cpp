// Tests of the store's transactions, also on a full disk and when the process is killed.
#include <sqlite3.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/ese/testing.h"
#include "platform/system/file.h"
#include "platform/testing/child.h"
#include "platform/testing/full_disk.h"

namespace {

using ese_testing::kIP;
using ese_testing::kSender;

class WritingTest : public ese_testing::EngineTest {
 protected:
  // Moves the table's cursor and leaves it behind the last row, so a caller that needs a current
  // row must move again.
  static int Count(JET_TABLEID table) {
    int count = 0;
    for (JET_MOVE move = JET_MoveFirst; JetMove(table, move) == JET_errSuccess; move = JET_MoveNext) ++count;
    return count;
  }
};

TEST_F(WritingTest, ATransactionHappensWholeOrNotAtAll) {
  const JET_TABLEID table = MakeTable();
  EXPECT_EQ(JetCommitTransaction(session_), JET_errNotInTransaction);
  EXPECT_EQ(JetRollback(session_), JET_errNotInTransaction);
  // The rollback comes first: had it left its rows behind, the count after the commit would be 4
  // and not 2.
  for (const bool commit : {false, true}) {
    ASSERT_EQ(JetBeginTransaction(session_), JET_errSuccess);
    EXPECT_EQ(JetBeginTransaction(session_), JET_errInTransaction);
    EXPECT_EQ(Insert(table, "1", "ann"), JET_errSuccess);
    // An empty sender breaks the column's lower bound of one byte. The refusal must cost this row
    // alone: the transaction stays open and "bob" still belongs to it.
    EXPECT_EQ(Insert(table, "1", ""), JET_errValueRefused);
    EXPECT_EQ(Insert(table, "1", "bob"), JET_errSuccess);
    ASSERT_EQ(commit ? JetCommitTransaction(session_) : JetRollback(session_), JET_errSuccess);
    EXPECT_EQ(Count(table), commit ? 2 : 0);
  }

  // What a session had begun ends with it, and the next one can write at once.
  ASSERT_EQ(JetBeginTransaction(session_), JET_errSuccess);
  EXPECT_EQ(Insert(table, "2", "eve"), JET_errSuccess);
  JET_SESID other_session = 0;
  const JET_TABLEID other = OpenTableElsewhere(&other_session);
  // The other session sees the two committed rows but not "eve", whose transaction is still open.
  EXPECT_EQ(Count(other), 2);
  EXPECT_EQ(JetEndSession(session_), JET_errSuccess);
  // Works only if the end of the first session has released its hold on writing. "eve" went with
  // it, so the count is 2 + 1.
  EXPECT_EQ(Insert(other, "3", "joe"), JET_errSuccess);
  EXPECT_EQ(Count(other), 3);
}

// A file with holes stands for a large one: its head tells how many pages it has.
TEST_F(WritingTest, ADatabaseOfAGigabyteGrowsNoFurther) {
  // 262,144 pages of 4096 bytes make one gigabyte. SQLite keeps the page count at byte 28 of the
  // file, as four bytes with the highest first.
  constexpr int kPages = 262'144, kPlaceOfPages = 28, kRows = 100;
  MakeTable();
  // The engine has to let go of the file before its size and head are changed from outside.
  ASSERT_EQ(JetTerm(), JET_errSuccess);
  std::filesystem::resize_file(path_, kPages * 4096ull);
  std::fstream(path_).seekp(kPlaceOfPages).write("\0\4\0\0", 4);
  ASSERT_EQ(JetInit(), JET_errSuccess);
  ASSERT_EQ(JetBeginSession(&session_), JET_errSuccess);
  ASSERT_EQ(JetAttachDatabase(session_, path_), JET_errSuccess);
  const JET_TABLEID table = OpenTableElsewhere(&session_);
  const std::string sender(300, 'x');
  // A hundred rows of 300 bytes need more than seven pages, so the few that already belong to the
  // table can't hold them all. Without a limit the loop would end at kRows with success, and the
  // check of the result would fail.
  int rows = 0;
  JET_ERR result = JET_errSuccess;
  while (rows < kRows && (result = Insert(table, "1", sender)) == JET_errSuccess) ++rows;
  EXPECT_EQ(result, JET_errDiskFull);
  // The refused row left nothing behind.
  EXPECT_EQ(Count(table), rows);
  // Whoever is forgotten makes room.
  while (JetMove(table, JET_MoveFirst) == JET_errSuccess) ASSERT_EQ(JetDelete(table), JET_errSuccess);
  // The deleted rows gave their pages back for use within the file, so this row needs no growth.
  EXPECT_EQ(Insert(table, "1", sender), JET_errSuccess);
}

// Several threads write, each with a session of its own, while one walks through the table and deletes.
TEST_F(WritingTest, SessionsWriteAtTheSameTime) {
  // Of the 4 * 200 = 800 rows, those with row % 4 == 0 are marked "delete": 200 in all, which
  // leaves 600.
  constexpr int kWriters = 4, kRows = 200;
  MakeTable();
  std::atomic<int> failures = 0, running = kWriters, deleted = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < kWriters; ++i) {
    threads.emplace_back([&] {
      JET_SESID session = 0;
      const JET_TABLEID table = OpenTableElsewhere(&session);
      for (int row = 0; row < kRows; ++row) {
        // Reading before writing is the hard case: in SQLite a transaction that began as a reader
        // can't simply turn into a writer once another has committed. The move may fail with a
        // negative result, since the table can be empty.
        const bool done = JetBeginTransaction(session) == 0 && JetMove(table, JET_MoveFirst) <= 0 &&
                          Insert(table, row % 4 ? "keep" : "delete", "ann") == 0 && JetCommitTransaction(session) == 0;
        if (!done) ++failures;
      }
      JetEndSession(session);
      --running;
    });
  }
  threads.emplace_back([&] {
    JET_SESID session = 0;
    const JET_TABLEID table = OpenTableElsewhere(&session);
    for (bool is_last = false; !is_last;) {
      // Read before the pass, not after it, so that one whole pass follows the end of the last
      // writer. Asked afterwards, rows added behind the walk just before that end would be missed.
      is_last = running == 0;
      for (JET_MOVE move = JET_MoveFirst; JetMove(table, move) == JET_errSuccess; move = JET_MoveNext) {
        // The walk goes on from the deleted row, so JET_MoveNext has to work when the current row
        // is gone.
        if (Read(table, kIP) == "delete") JetDelete(table) == 0 ? ++deleted : ++failures;
      }
    }
  });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(failures, 0);
  EXPECT_EQ(deleted, kWriters * kRows / 4);
  JET_TABLEID table = 0;
  ASSERT_EQ(JetOpenTable(database_, "Triplets", &table), JET_errSuccess);
  EXPECT_EQ(Count(table), kWriters * kRows * 3 / 4);
}

TEST_F(WritingTest, TheLogBeginsAnewWhileRowsKeepComing) {
  // Keeps the test from running forever if the log just grows.
  constexpr int kMostRows = 20'000;
  const JET_TABLEID table = MakeTable();
  const std::string_view columns[] = {"Sender"};
  ASSERT_EQ(JetCreateIndex(table, "Seek", columns), JET_errSuccess);
  // How often the log has begun stands in its head.
  auto beginnings = [log = std::ifstream(path_ + "-wal")]() mutable {
    // In SQLite's log format bytes 12 to 15 of the head hold the checkpoint sequence number, which
    // changes when the log starts over. The stream stays open between calls, hence the seek to 0.
    std::string head(16, '\0');
    log.seekg(0).read(head.data(), std::streamsize(head.size()));
    return head.substr(12);
  };
  const std::string sender(300, 'x'), first = beginnings();
  int rows = 0;
  while (beginnings() == first && rows < kMostRows) {
    // 7919 and 5000 share no factor, so the prefixes run through all 5000 values before one
    // repeats: 0, 2919, 838, 3757. This scatters the inserts over the index instead of adding at
    // its end.
    ASSERT_EQ(Insert(table, "1", std::to_string(rows++ * 7919 % 5000) + sender), JET_errSuccess);
  }
  EXPECT_LT(rows, kMostRows);
}

TEST_F(WritingTest, AFullDiskLosesNothingElse) {
  const JET_TABLEID table = MakeTable();
  ASSERT_EQ(Insert(table, "1", "ann"), JET_errSuccess);
  {
    // The size handed over is that of the log at this moment, so a write that makes the log longer
    // is what has to fail.
    const testing_support::FullDisk disk(*sys::FileSize(path_ + "-wal"));
    EXPECT_LT(Insert(table, "2", "bob"), 0);
    ASSERT_EQ(JetBeginTransaction(session_), JET_errSuccess);
    // The row itself can still be taken, since SQLite holds changed pages in memory; the commit
    // has to bring them into the log and fails.
    EXPECT_EQ(Insert(table, "2", "bob"), JET_errSuccess);
    EXPECT_LT(JetCommitTransaction(session_), 0);
    // A failed commit leaves the transaction open, so it must still be rolled back before the
    // session can go on.
    EXPECT_EQ(JetRollback(session_), JET_errSuccess);
    EXPECT_EQ(Count(table), 1);
  }
  EXPECT_EQ(Insert(table, "3", "eve"), JET_errSuccess);
  EXPECT_EQ(Count(table), 2);
}

// Doesn't use the fixture, which would start the engine in this process before the child exists.
TEST(WritingByProcesses, AKilledProcessLosesNothing) {
  const testing_support::TestInstallation installation;
  const std::string path = sys::JoinPath(installation.folder(), "lists.db");
  const std::string_view columns[] = {"Sender"};
  JET_SESID session = 0;
  JET_DBID database = 0;
  JET_TABLEID table = 0;
  JET_COLUMNID column = 0;
  testing_support::Child child([&] {
    const bool done =
        JetInit() == 0 && JetBeginSession(&session) == 0 && JetCreateDatabase(session, path, &database) == 0 &&
        JetCreateTable(database, "Triplets", &table) == 0 && JetAddColumn(table, "Sender", {}, &column) == 0 &&
        JetCreateIndex(table, "Seek", columns) == 0 && JetPrepareUpdate(table, JET_prepInsert) == 0 &&
        JetSetColumns(table, std::vector<JET_SETCOLUMN>{{column, "ann"}}) == 0 && JetUpdate(table) == 0;
    // SIGKILL can't be caught, so neither JetTerm nor a destructor gets to tidy up. Reaching the
    // return means that a step failed.
    if (done) raise(SIGKILL);
    return false;
  });
  child.Succeeds();
  // SQLite removes this file when the last connection closes in good order, so its presence shows
  // that the row must be recovered from the log.
  ASSERT_TRUE(sys::FileExists(path + "-wal"));
  ASSERT_EQ(JetInit(), 0);
  ASSERT_EQ(JetBeginSession(&session), 0);
  ASSERT_EQ(JetAttachDatabase(session, path), 0);
  ASSERT_EQ(JetOpenDatabase(session, path, &database), 0);
  ASSERT_EQ(JetOpenTable(database, "Triplets", &table), 0);
  ASSERT_EQ(JetSetCurrentIndex(table, "Seek"), 0);
  ASSERT_EQ(JetMakeKey(table, "ann", true), 0);
  // Seeking through the index shows that the index entry came back as well as the row.
  EXPECT_EQ(JetSeek(table), 0);
  EXPECT_EQ(JetTerm(), 0);
}

}  // namespace
