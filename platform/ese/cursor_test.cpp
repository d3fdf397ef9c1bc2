// Tests of moving, seeking and storing in a table.
#include "platform/ese/testing.h"

namespace {

using ese_testing::kIP;
using ese_testing::kNote;
using ese_testing::kSender;
using namespace std::string_literals;

// Gives the tests short ways to walk, seek and build a table with an index, so that whole orders
// can be compared as one string.
class CursorTest : public ese_testing::EngineTest {
 protected:
  // The senders on the way from one end of the table to the other.
  static std::string Walk(JET_TABLEID table, JET_MOVE first, JET_MOVE next) {
    std::string senders;
    // Ends at the first result other than success, which leaves the cursor past the end in the
    // direction of the walk. Passing the same move twice starts from the current position instead
    // of from an end.
    for (JET_ERR result = JetMove(table, first); result == JET_errSuccess; result = JetMove(table, next))
      senders += Read(table);
    return senders;
  }
  static JET_ERR Seek(JET_TABLEID table, std::vector<std::string_view> key) {
    // The first value begins a new key and the others add to it, in the order of the index
    // columns.
    for (size_t i = 0; i < key.size(); ++i) EXPECT_EQ(JetMakeKey(table, key[i], i == 0), JET_errSuccess);
    return JetSeek(table);
  }
  // The index compares the address first and the sender second, so "1" with "e" comes before "2"
  // with "a".
  JET_TABLEID MakeIndexedTable() {
    const JET_TABLEID table = MakeTable();
    const std::string_view columns[] = {"IP", "Sender"};
    EXPECT_EQ(JetCreateIndex(table, "Seek", columns), JET_errSuccess);
    return table;
  }
};

TEST_F(CursorTest, MovesInTheOrderOfInsertionOrOfTheIndex) {
  const JET_TABLEID table = MakeIndexedTable();
  EXPECT_EQ(JetMove(table, JET_MoveFirst), JET_errNoCurrentRecord);
  for (const char* sender : {"d", "b", "a", "c"}) ASSERT_EQ(Insert(table, "2", sender), JET_errSuccess);
  ASSERT_EQ(Insert(table, "1", "e"), JET_errSuccess);
  EXPECT_EQ(Walk(table, JET_MoveFirst, JET_MoveNext), "dbace");
  EXPECT_EQ(Walk(table, JET_MoveLast, JET_MovePrevious), "ecabd");
  ASSERT_EQ(JetSetCurrentIndex(table, "Seek"), JET_errSuccess);
  // The new order has put the cursor before its first row, where there is nothing to read; the
  // walk below therefore begins with MoveNext.
  EXPECT_EQ(Read(table), std::to_string(JET_errNoCurrentRecord));
  EXPECT_EQ(Walk(table, JET_MoveNext, JET_MoveNext), "eabcd");
  EXPECT_EQ(Walk(table, JET_MoveLast, JET_MovePrevious), "dcbae");
  // Past an end, the way back begins with the row at that end.
  EXPECT_EQ(JetMove(table, JET_MoveNext), JET_errSuccess);
  EXPECT_EQ(Read(table), "e");
}

TEST_F(CursorTest, SeeksTheFirstRowWithACompleteKey) {
  const JET_TABLEID table = MakeIndexedTable();
  // Three rows share one key, so the order of insertion decides among them: the seek must find
  // "first" and the moves after it the other two.
  for (const char* note : {"first", "second", "third"})
    ASSERT_EQ(Write(table, JET_prepInsert, {{kNote, note}, {kSender, "ann"}, {kIP, "1"}}), JET_errSuccess);
  ASSERT_EQ(Insert(table, "2", "bob"), JET_errSuccess);
  EXPECT_EQ(Seek(table, {"1", "ann"}), JET_errIndexNotFound);  // none is current
  // A failed choice must leave the cursor usable, as the next line chooses the real index.
  EXPECT_EQ(JetSetCurrentIndex(table, "Other"), JET_errIndexNotFound);
  ASSERT_EQ(JetSetCurrentIndex(table, "Seek"), JET_errSuccess);

  ASSERT_EQ(Seek(table, {"1", "ann"}), JET_errSuccess);
  EXPECT_EQ(Read(table, kNote), "first");
  for (const char* note : {"second", "third"}) {
    ASSERT_EQ(JetMove(table, JET_MoveNext), JET_errSuccess);
    EXPECT_EQ(Read(table, kNote), note);
  }
  // In turn: too few values, too many, the wrong order, another case, and a mere beginning of a
  // sender.
  for (const std::vector<std::string_view>& key :
       {std::vector<std::string_view>{"1"}, {"1", "ann", ""}, {"ann", "1"}, {"1", "Ann"}, {"1", "an"}}) {
    EXPECT_EQ(Seek(table, key), JET_errRecordNotFound);
    // A miss must leave no current row, or this would delete the row found by an earlier seek.
    EXPECT_EQ(JetDelete(table), JET_errNoCurrentRecord);
  }
  // The key falls between "1", "ann" and "2", "bob", so the next row is bob's although the seek
  // itself fails.
  EXPECT_EQ(Seek(table, {"1", "b"}), JET_errRecordNotFound);
  EXPECT_EQ(JetMove(table, JET_MoveNext), JET_errSuccess);  // to what follows in the index
  EXPECT_EQ(Read(table), "bob");
}

TEST_F(CursorTest, GoesOnBesideADeletedRow) {
  for (const bool by_index : {false, true}) {
    // The two rounds share a database, so the plain table gets another name.
    const JET_TABLEID table = by_index ? MakeIndexedTable() : MakeTable("Plain");
    for (const char* sender : {"a", "b", "c", "d", "e"}) ASSERT_EQ(Insert(table, "1", sender), JET_errSuccess);
    EXPECT_EQ(JetSetCurrentIndex(table, by_index ? "Seek" : ""), JET_errSuccess);
    JetMove(table, JET_MoveFirst);
    JetMove(table, JET_MoveNext);
    ASSERT_EQ(JetDelete(table), JET_errSuccess);
    // A second call must not take the neighbour of the row that is gone.
    EXPECT_EQ(JetDelete(table), JET_errNoCurrentRecord);
    EXPECT_EQ(Read(table), std::to_string(JET_errNoCurrentRecord));
    EXPECT_EQ(JetPrepareUpdate(table, JET_prepReplace), JET_errNoCurrentRecord);
    // With b deleted, the cursor stands between a and c, and the first move forwards gives c.
    EXPECT_EQ(Walk(table, JET_MoveNext, JET_MoveNext), "cde");
    JetMove(table, JET_MoveLast);
    ASSERT_EQ(JetDelete(table), JET_errSuccess);
    // The last row, e, is gone as well, so the way back starts at d and passes from c straight to
    // a.
    EXPECT_EQ(Walk(table, JET_MovePrevious, JET_MovePrevious), "dca");
  }
}

// What one session found and another deletes is gone, also when a new row comes.
TEST_F(CursorTest, NeverTakesAStrangersRowForItsOwn) {
  const JET_TABLEID table = MakeTable();
  ASSERT_EQ(Insert(table, "1", "ann"), JET_errSuccess);
  ASSERT_EQ(JetMove(table, JET_MoveFirst), JET_errSuccess);
  JET_SESID other_session = 0;
  const JET_TABLEID other = OpenTableElsewhere(&other_session);
  ASSERT_EQ(JetMove(other, JET_MoveFirst), JET_errSuccess);
  ASSERT_EQ(JetDelete(other), JET_errSuccess);
  // SQLite can give a new row the number of a deleted one if that was the highest. Bob could then
  // sit under the number that the first cursor still holds for ann.
  ASSERT_EQ(Insert(other, "2", "bob"), JET_errSuccess);

  // The first cursor still counts itself on its row, so the loss shows when the write finds no row
  // to change. Bob must not become eve.
  EXPECT_EQ(Write(table, JET_prepReplace, {{kSender, "eve"}}), JET_errNoCurrentRecord);
  EXPECT_EQ(Read(table), std::to_string(JET_errNoCurrentRecord));
  EXPECT_EQ(JetDelete(table), JET_errNoCurrentRecord);
  EXPECT_EQ(Walk(table, JET_MoveFirst, JET_MoveNext), "bob");
}

TEST_F(CursorTest, StoresTheBytesThatItIsGiven) {
  const JET_TABLEID table = MakeTable();
  // Holds a byte that is not valid UTF-8, an embedded zero, and quotes that would break a
  // statement if the text were pasted into it. The suffix s keeps what follows the zero.
  const std::string text = "Jos\xE9\0\" ]'"s;
  ASSERT_EQ(Insert(table, text, "ann"), JET_errSuccess);
  JetMove(table, JET_MoveFirst);
  EXPECT_EQ(Read(table, kIP), text);
  std::string note = "as it was";
  // Null is reported as a warning, and the caller's string keeps its content.
  EXPECT_EQ(JetRetrieveColumn(table, kNote, &note), JET_wrnColumnNull);
  EXPECT_EQ(note, "as it was");
  EXPECT_EQ(Read(table, 0), std::to_string(JET_errColumnNotFound));
  EXPECT_EQ(Read(table, kNote + 1), std::to_string(JET_errColumnNotFound));

  // The limit is 320 bytes, not characters: the accents are 161 letters of two bytes each, 322 in
  // all, and must be refused like the 321 plain ones.
  const std::string longest(320, 'x'), too_long(321, 'x'), accents = [] {
    std::string text;
    while (text.size() < 322) text += "é";
    return text;
  }();
  for (const std::string& value : {""s, too_long, accents}) {
    EXPECT_EQ(Insert(table, value, "bob"), JET_errValueRefused);
    // The cursor is still on ann's row, so the same values are tried as a replacement and must
    // leave that row unchanged.
    EXPECT_EQ(Write(table, JET_prepReplace, {{kIP, value}}), JET_errValueRefused);
  }
  EXPECT_EQ(Write(table, JET_prepInsert, {{kIP, "1"}}), JET_errValueRefused);  // the sender is null
  EXPECT_EQ(Write(table, JET_prepReplace, {{kIP, longest}, {kNote, "new"}}), JET_errSuccess);
  // The sender was not set in the replacement and so keeps its old value.
  EXPECT_EQ(Read(table, kIP) + Read(table, kNote) + Read(table), longest + "newann");
  // Shows that none of the refused insertions left a row behind.
  EXPECT_EQ(Walk(table, JET_MoveFirst, JET_MoveNext), "ann");
}

TEST_F(CursorTest, ListsColumnsWithTheirNumbers) {
  const JET_TABLEID table = MakeTable();
  ASSERT_EQ(Insert(table, "1", "ann"), JET_errSuccess);
  JET_COLUMNID key = 0;
  // The name holds quotes and an SQL keyword, so it works only if it is quoted wherever it enters
  // a statement.
  ASSERT_EQ(JetAddColumn(table, "Primary \"KEY\"", {.auto_increment = true}, &key), JET_errSuccess);
  ASSERT_EQ(Insert(table, "2", "bob"), JET_errSuccess);
  std::vector<JET_COLUMNINFO> columns;
  ASSERT_EQ(JetGetTableColumnInfo(table, &columns), JET_errSuccess);
  std::string list;
  for (const JET_COLUMNINFO& column : columns)
    list += column.name + std::to_string(column.id) + (column.auto_increment ? "+ " : " ");
  // Each entry is the name, then the number, then a plus where the column counts by itself.
  EXPECT_EQ(list, "IP1 Sender2 Note3 Primary \"KEY\"4+ ");
  JetMove(table, JET_MoveLast);
  // Bob is the second row and gets 2, although the column was added after ann had been stored.
  EXPECT_EQ(Read(table, key), "2");
  const std::string_view missing[] = {"Recipient"};
  // An index on a column that the table lacks must fail instead of being made.
  EXPECT_EQ(JetCreateIndex(table, "Broken", missing), JET_errStatementFailed);
}

}  // namespace
