// The mail archive's stored queries, its threads and its upgrades.
#include <thread>

#include "datalog/schema/schema_test.h"

namespace datalog {
namespace {

using testing::HasSubstr;

// In these indexes a reply has its ancestor's text as a prefix: kPlans + "12" answers kPlans +
// "1", which answers kPlans. The first 44 characters are alike throughout a thread.
const std::string kPlans(44, 'p'), kLunch(44, 'l');                 // the thread indexes of two first messages
const std::string kPlansId = "402825422", kLunchId = "1484330521";  // the first 32 bits of their MD5

// The third value of arc_add is the role: the queries below find 0 as the sender, 1 as To, 2 as Cc
// and 7 as the owner. Mail 1 has them all, so each contact query has one row to find.
constexpr char kParts[] = R"(
  INSERT INTO arc_add VALUES (1, 'ann@here', 0, true), (1, 'bob@there', 1, false), (1, 'ann@here', 7, true),
    (1, 'cid@here', 2, true), (2, 'bob@there', 0, false), (2, 'ann@here', 1, true), (3, 'cid@here', 0, true),
    (4, 'ann@here', 0, true), (5, 'ann@here', 2, true);
  INSERT INTO arc_att (id, attid, filename, attsize, compressed) VALUES (1, 1, 'a.txt', 3, false), (1, 2, 'b.zip', 4, true);
  INSERT INTO arc_bodies (id, type) VALUES (1, 2);
  INSERT INTO arc_headers VALUES (1, 'Subject: Plans'))";

class Archive : public LoggingDatabase {
 protected:
  // 1, 2 and 3 answer each other, 4 stands alone, and 5 has no thread. A file's thread ids come from its readers.
  void Fill() const {
    // The size is the id with a 0 behind it: mail 2 gets 20.
    constexpr char kRow[] = "(%d, %s, '%s', %s, %d0, 'Re: %s', '%s', true, false, 'all')";
    // A server gets NULL as the thread and must work out the id from the index itself; the cases
    // expect the same ids from both kinds.
    const auto row = [&](int id, const std::string& thread, const std::string& index, int day, const char* subject) {
      return text::Format(kRow, id, is_server() ? "NULL" : thread, index, Day(day), id, subject, subject);
    };
    const com::Ptr<_Connection> database = Database();
    // Mail 3 goes in before mail 2, which it answers, so a reply can be there before its ancestor.
    // The UPDATE leaves mail 5 with a NULL thread, whatever the insert made of its empty index.
    database->ExecuteNative(
        "INSERT INTO arc (id, thread_id, thread_index, date, size, full_subject, clean_subject, encrypted, signed, "
        "recipients) VALUES " +
        row(1, kPlansId, kPlans, 101, "Plans") + "," + row(3, kPlansId, kPlans + "12", 105, "Agenda") + "," +
        row(2, kPlansId, kPlans + "1", 102, "Plans") + "," + row(4, kLunchId, kLunch, 103, "Lunch") + "," +
        row(5, "NULL", "", 104, "None") + "; UPDATE arc SET thread_id = NULL WHERE id = 5;" + kParts);
    ado::NewCommand(database, u"UPDATE arc_att SET attdata = ?")->Execute({com::BytesToVariant("data")});
    ado::NewCommand(database, u"UPDATE arc_bodies SET body = ?")->Execute({com::BytesToVariant("big plans")});
  }

  std::string Call(const char16_t* name, const std::vector<com::Variant>& values,
                   const std::vector<std::u16string>& columns) const {
    return Shown(ado::NewProcedureCall(Database(), name)->Execute(values), columns);
  }

  // Changes only the number that an upgrade starts from, not the tables.
  void SetVersion(LONG version) const {
    Database()->Execute(text::Format(u"UPDATE orvel_datalog_db_version SET version = %d", version));
  }
  std::string Version() const { return Column(u"SELECT version AS x FROM orvel_datalog_db_version"); }
};

// Each test runs twice: with false on a file, with true on a server.
class ArchiveOfBothKinds : public Archive, public testing::WithParamInterface<bool> {
 protected:
  void SetUp() override {
    if (GetParam()) UseServer();
    ASSERT_EQ(Ask(kCreateTables, kArchiveInstance), "yes") << Logs();
    Fill();
  }
};
INSTANTIATE_TEST_SUITE_P(, ArchiveOfBothKinds, testing::Bool(), NameOfKind);

// The tables start empty here; each test puts in its own mails.
class ArchiveOfServer : public Archive {
 protected:
  void SetUp() override {
    UseServer();
    ASSERT_EQ(Ask(kCreateTables, kArchiveInstance), "yes") << Logs();
  }
};

TEST_P(ArchiveOfBothKinds, EveryQueryGivesItsRows) {
  using V = com::Variant;
  // The upper case shows that addresses match in either case, while the answer repeats the
  // caller's spelling.
  const V first(1.0), ann(u"ANN@here");
  const std::vector<std::u16string> contact = {u"ID", u"Email"}, count = {u"Email", u"Count"},
                                    thread = {u"ThreadID", u"Count", u"Topic", u"LastDate"};
  // An expected row has commas between its values and ends in a semicolon. The kinds may differ:
  // for an unknown address a server answers with a count of 0, a file with no row. The address
  // ann@here is in four mails but counts 3, since mail 5 has no thread.
  const struct {
    const char16_t* name;
    std::vector<V> values;
    std::vector<std::u16string> columns;
    std::string rows;
  } cases[] = {
      {u"ContactsCCSelect", {first}, contact, "1,cid@here;"},
      {u"ContactsToSelect", {first}, contact, "1,bob@there;"},
      {u"ContactsOwnerSelect", {first}, contact, "1,ann@here;"},
      {u"EmailsSelect", {ann}, count, "ANN@here,3;"},
      {u"EmailsSelect", {V(u"nobody")}, count, is_server() ? "nobody,0;" : ""},
      {u"EmailsSelectAll", {}, count, "ann@here,3;cid@here,2;"},
      {u"MessageAllAttachmentsSelect", {first}, {u"AttID", u"AttSize", u"Filename", u"ID"}, "1,3,a.txt,1;2,4,b.zip,1;"},
      {u"MessageAttachmentSelect",
       {first, V(LONG(2))},
       {u"AttData", u"AttID", u"AttSize", u"Filename", u"ID", u"compressed"},
       "data,2,4,b.zip,1,yes;"},
      {u"MessageBodySelect", {first}, {u"ID", u"Type", u"BodyData"}, "1,2,big plans;"},
      {u"MessagesSelect",
       {V(text::FromUtf8(kPlansId))},
       {u"ID", u"ParentID", u"DT", u"from", u"to", is_server() ? u"CC" : u"cc", u"subject", u"size",
        u"EmailRecipients"},
       "1,NULL,day 101,ann@here,,,Re: Plans,10,all;2,NULL,day 102,bob@there,,,Re: Plans,20,all;"
       "3,NULL,day 105,cid@here,,,Re: Agenda,30,all;"},
      {u"SingleMessageSelect",
       {first},
       {u"ThreadID", u"from", u"CC", u"InetHeaders", u"Encrypted", u"Signed"},
       kPlansId + ",ann@here,,Subject: Plans,yes,no;"},
      {u"SingleMessageSelect", {V(5.0)}, {u"ID", u"from", u"InetHeaders"}, "5,NULL,NULL;"},
      {u"ThreadsSelect", {ann}, thread, kLunchId + ",1,Lunch,day 103;" + kPlansId + ",2,Plans,day 102;"},
      {u"ThreadsSelectAll",
       {},
       thread,
       kPlansId + (is_server() ? ",3,Agenda" : ",3,Plans") + ",day 105;" + kLunchId + ",1,Lunch,day 103;"},
      {u"ThreadsSelectAllCount", {}, {u"Cnt"}, "2;"},
      {u"ThreadsSelectCount", {V(u"bob@there")}, {u"Cnt"}, "1;"},
  };
  for (const auto& c : cases) EXPECT_EQ(Call(c.name, c.values, c.columns), c.rows) << text::ToUtf8(c.name);

  // A server has this list as a view, which promises no order of its own, hence the ORDER BY. A
  // mail comes once for each attachment: mail 1 twice, and mail 2, which has none, once with NULL.
  const com::Ptr<_Recordset> all = is_server()
                                       ? Database()->Execute(u"SELECT * FROM \"MessagesView\" ORDER BY id, filename")
                                       : ado::NewProcedureCall(Database(), u"MessagesSelectAll")->Execute({});
  EXPECT_EQ(Shown(all, {u"id", u"dt", u"from", u"to", u"cc", u"filename"}),
            "1,day 101,ann@here,bob@there,cid@here,a.txt;1,day 101,ann@here,bob@there,cid@here,b.zip;"
            "2,day 102,bob@there,ann@here,NULL,NULL;");
}

// Goes from version 3 to 8 in two tries. Step 4 succeeds, step 5 is refused when it sets its
// version, and the second try must go on from 4.
TEST_P(ArchiveOfBothKinds, AnUpgradeThatWasCutOffGoesOnWhereItStopped) {
  const com::Ptr<_Connection> database = Database();
  SetVersion(3);
  // This query is gone now, yet the schema check after the upgrade has to pass.
  database->Execute(u"DROP PROCEDURE [ContactsOwnerSelect]");
  // An old server has no threads yet. The version table refuses a step after it has made all its changes.
  database->ExecuteNative(
      is_server() ? "DROP TABLE maintenance_threads; DROP FUNCTION arc_set_thread, arc_queue_threads CASCADE;"
                    "UPDATE arc SET thread_id = CASE WHEN id > 3 THEN 0 END;"
                    "ALTER TABLE orvel_datalog_db_version ADD CONSTRAINT cut CHECK (version < 5)"
                  : "CREATE TRIGGER cut BEFORE UPDATE ON orvel_datalog_db_version "
                    "WHEN NEW.version = 5 BEGIN SELECT RAISE(ABORT, 'cut off'); END");
  EXPECT_EQ(Ask(kCheckVersion, kArchiveInstance), "no");
  EXPECT_EQ(Ask(kUpgradeDatabase, kArchiveInstance), "failed");
  EXPECT_THAT(Logs(), HasSubstr("Upgrade_ORVEL_DATALOG_DB_ID_ARCHIVER_V5 failed."));
  // Each step is kept or dropped together with its version number: 4 stays, while the table of the
  // refused step is not there.
  EXPECT_EQ(Version(), "4;");
  EXPECT_TRUE(database->OpenSchema(ado::Schema::kTables, u"maintenance_threads")->Eof());

  database->ExecuteNative(is_server() ? "ALTER TABLE orvel_datalog_db_version DROP CONSTRAINT cut"
                                      : "DROP TRIGGER cut");
  {
    const auto upgrade = [&] { EXPECT_EQ(Ask(kUpgradeDatabase, kArchiveInstance), "yes"); };
    // Two upgrades at once must both answer yes. The threads join at the end of the block, so the
    // version is read after both are done.
    const std::jthread one(upgrade), another(upgrade);
  }
  EXPECT_EQ(Version(), "8;");
  EXPECT_EQ(Ask(kCheckSchema, kArchiveInstance), "yes");
  if (is_server()) {
    EXPECT_EQ(Column(u"SELECT thread_id AS x FROM maintenance_threads"), kPlansId + ";");
    // The counts add up to all five mails, so none is left with NULL or 0 as its thread.
    EXPECT_EQ(Column(u"SELECT count(*) AS x FROM arc WHERE thread_id <> 0 GROUP BY thread_id ORDER BY 1"), "2;3;");
    // The thread id of a new mail is filled in again, though the functions for it were dropped
    // above.
    database->ExecuteNative("INSERT INTO arc (id, date, thread_index) VALUES (6, now(), '" + kLunch + "')");
    EXPECT_EQ(Column(u"SELECT thread_id AS x FROM arc WHERE id = 6"), kLunchId + ";");
  }

  // From version 4 the later steps run over tables that have their changes already, so they must
  // bear repeating. Version -1 is upgraded as well; -2 and 9 are left alone, and still the answer
  // is yes.
  for (const auto& [from, to] : {std::pair(4, "8;"), {-1, "8;"}, {-2, "-2;"}, {9, "9;"}}) {
    SetVersion(from);
    EXPECT_EQ(Ask(kUpgradeDatabase, kArchiveInstance), "yes") << from;
    EXPECT_EQ(Version(), to);
  }
}

// The parent is the longest other index that is a prefix. Mail 1 with "123" goes to mail 3 with
// "1", as there is no "12"; mails 3 and 4 go to mail 2, and mail 6 to mail 5.
TEST_F(ArchiveOfServer, RepliesAreLinkedToTheirNearestAncestors) {
  const std::string indexes[] = {kPlans + "123", kPlans, kPlans + "1",
                                 kPlans + "9",   kLunch, kLunch + std::string(300, '1')};
  const com::Ptr<_Connection> database = Database();
  const com::Ptr<_Recordset> messages = ado::NewRecordset();
  // The condition matches nothing: the recordset serves only to add rows.
  messages->Open(u"SELECT * FROM arc WHERE 1=0", database, ado::Lock::kAppendOnly);
  ado::Transaction batch(database);
  for (double id = 1; const std::string& index : indexes) {
    messages->AddNew();
    messages->Field(u"id").SetValue(com::Variant(id++));
    messages->Field(u"date").SetValue(com::Variant(100.0).As(VT_DATE));
    messages->Field(u"thread_index").SetValue(com::Variant(text::FromUtf8(index)));
    messages->Update();
  }
  batch.Commit();
  // Four mails of one thread and two of the other leave one entry for each thread.
  EXPECT_EQ(Column(u"SELECT count(*) AS x FROM maintenance_threads GROUP BY thread_id"), "1;1;");
  // Six mails of one transaction still have six different ts, so it cannot be the time at which
  // the transaction began.
  EXPECT_EQ(Column(u"SELECT count(DISTINCT ts) AS x FROM arc"), "6;");

  ado::NewProcedureCall(database, u"Maintenance")->Execute({});
  EXPECT_EQ(Column(u"SELECT parent_id AS x FROM arc ORDER BY id"), "3;NULL;2;2;NULL;5;");
  EXPECT_EQ(Column(u"SELECT thread_id AS x FROM maintenance_threads"), "");
}

TEST_F(ArchiveOfServer, PagesAndSearches) {
  const com::Ptr<_Connection> database = Database();
  database->ExecuteNative("INSERT INTO arc (id, date, size) SELECT n, now(), n % 2 FROM generate_series(1, 20) AS n");
  // After the key come order, page, page size, columns and filter; without them it is the first
  // page of 10. Page 4 of 2 with size = 1 by falling id passes over 19 17, 15 13 and 11 9, and
  // gives 7 5. Page -3 counts as the first, and page 8 of 3 is empty. A filter with OR must hold
  // together as one condition.
  const std::pair<const char16_t*, const char*> pages[] = {
      {u"'arc', 'id'", "1;2;3;4;5;6;7;8;9;10;"},
      {u"'arc', 'id', '', -3, 2", "1;2;"},
      {u"'arc', 'arc.id', 'id DESC', 4, 2, 'id, size', 'size = 1'", "7;5;"},
      {u"'arc', 'id', NULL, 2, 2, 'id', 'id < 4 OR id > 18'", "3;19;"},
      {u"'arc', 'arc.id', 'id DESC', 5, 2, 'id', 'size = 1', 'id', 'DISTINCT'", "3;1;"},
      {u"'arc', 'id', NULL, 7, 3", "19;20;"},
      {u"'arc', 'id', NULL, 8, 3", ""},
  };
  for (const auto& [arguments, ids] : pages) {
    for (const char16_t* function : {u"Paging_SubQuery", u"Paging_Cursor"}) {
      // A cursor lives no longer than its transaction, so the function's call and the FETCH share
      // one.
      const ado::Transaction transaction(database);
      const std::u16string cursor =
          database->Execute(text::Format(u"SELECT \"%s\"(%s) AS x", function, arguments))->Field(u"x").Text();
      EXPECT_EQ(Shown(database->Execute(u"FETCH ALL FROM \"" + cursor + u"\""), {u"id"}), ids)
          << text::ToUtf8(arguments);
    }
  }

  const auto answer = [&](const char16_t* name) { return Call(name, {}, {name}); };
  EXPECT_EQ(answer(u"CheckFullTextSupport") + answer(u"CheckBodySearch") + answer(u"CheckSubjectSearch"), "1;0;0;");
  // A second setup must do no harm; the setup for bodies makes subjects searchable too.
  for (int times = 0; times < 2; ++times) answer(u"SetupBodySearch");
  EXPECT_EQ(answer(u"CheckBodySearch") + answer(u"CheckSubjectSearch"), "1;1;");
  // 60000 hashes of 32 characters with blanks between them are nearly 2 million bytes, more than
  // PostgreSQL takes into one tsvector. The leading bytes 00 and ff are no valid UTF-8 text
  // either.
  database->ExecuteNative(R"(INSERT INTO arc_bodies (id, type, body)
    SELECT 1, 1, '\x00ff20'::bytea || string_agg(md5(n::text), ' ')::bytea FROM generate_series(1, 60000) AS n)");
  // Only the first 100000 bytes are searched, and the escape form turns the odd bytes into plain
  // characters. The hash of 1 is the first word, so it lies within them.
  EXPECT_EQ(
      Column(u"SELECT id AS x FROM arc_bodies WHERE ts_match_vq("
             u"to_tsvector('simple', encode(substring(body FOR 100000), 'escape')), to_tsquery('simple', md5('1')))"),
      "1;");
}

}  // namespace
}  // namespace datalog
