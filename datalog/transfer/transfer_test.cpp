// Records on their way from the caches into a logging database.
#include <sys/mman.h>

#include <filesystem>
#include <future>
#include <random>
#include <thread>

#include "datalog/testing/log_scene.h"
#include "platform/system/named_event.h"
#include "platform/testing/as_root.h"
#include "platform/testing/child.h"
#include "platform/testing/clock.h"

namespace datalog_testing {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

// Base supplies the installation and the logging database. Of the two aliases below,
// RecordTransferTest is parameterized and runs with is_server() both ways, while FileTransferTest
// runs once.
template <class Base>
class TransferScene : public Base {
 protected:
  // For all three databases.
  void SetUp() override {
    this->StoreSettings();
    // Each row gets the settings of row 1, so the databases are one and the same, and Database()
    // sees the records of every product.
    this->Config()->Execute(
        u"UPDATE datalogdb SET (dbbackend, dbpath, dbserver, dbdatabase, dbuser, dbpass) = "
        u"(SELECT dbbackend, dbpath, dbserver, dbdatabase, dbuser, dbpass FROM datalogdb WHERE id = 1)");
  }

  // Each Transfer takes one cache, so two in a row reach both, whichever the log has written to.
  // With leaves_some exactly one of them must end with S_FALSE, so the rows that cannot move have
  // to be in one cache only. Neither call may fail outright.
  static void TransferBothCaches(bool leaves_some = false) {
    const auto manager = NewManager();
    const HRESULT results[] = {manager->Transfer(), manager->Transfer()};
    EXPECT_EQ(std::ranges::count(results, S_FALSE), leaves_some);
    EXPECT_EQ(std::ranges::count_if(results, [](HRESULT result) { return FAILED(result); }), 0);
  }
  // One log and one manager serve the whole list, both made for the first record's instance, so
  // all records must belong to it. A single Transfer is enough, because it takes the cache that
  // the log is writing to.
  static void Pass(const std::vector<Sample>& records) {
    const auto log = NewLog(records[0].instance);
    for (const Sample& record : records) LogTimes(log, record);
    EXPECT_EQ(NewManager(records[0].instance)->Transfer(), S_OK);
  }
  std::string Rows(const std::string& columns, const std::string& from) const {
    return RowsOf(this->Database(), columns, from);
  }
  LONG Count(const std::string& from) const { return CountOf(this->Database(), from); }
  static LONG Waiting(const std::string& table) { return CountOf(OpenFile(DataFile("cache1.chc")), table); }
};
using RecordTransferTest = TransferScene<datalog::BothKinds>;
using FileTransferTest = TransferScene<datalog::LoggingDatabase>;

// The generator starts from its default seed, so a given size gives the same bytes at each call.
std::string Noise(size_t size) {
  std::string bytes(size, '\0');
  std::ranges::generate(bytes, std::minstd_rand());
  return bytes;
}

TEST_P(RecordTransferTest, TheMailEnginesRecordsArrive) {
  const Variant files = EntryList({{Variant(u"a.pdf"), Variant(10)}, {Variant(u"b.doc"), Variant(20)}});
  const Sample mail = ReceivedMail()
                          .With(u"To", TextList({u"bob@x", u"\"cy@y\"@z"}))
                          .With(u"AttachCount", 2)
                          .With(u"Attachments", files);
  Pass({Verdict().With(u"NeutralListType", 2).With(u"NeutralList", TextList({u"list.test"})), mail,
        mail.As(21, u"SL").With(u"From", u"")});
  EXPECT_EQ(Rows("date,module_id,mfrom,mto,subject,action_id,action_details,reason_id,reason_details_id", "log_as"),
            "day 46000.5,5,eve@example.net,bob@localhost,Cheap,32, ,50001,0;");
  EXPECT_EQ(Rows("date,entry,type", "log_as_neutral WHERE id IN (SELECT id FROM log_as)"), "day 46000.5,list.test,2;");
  EXPECT_EQ(Rows("mfrom,domains,mto,size,full_subject,clean_subject,attach_count", "log_in WHERE mto = 'BOB@x'"),
            "ann@example.com,example.com,bob@x,1234,Re: FWD: Lunch,lunch,2;");
  // The sender was given as an empty text and arrives as a blank. The domain of the second address
  // is what stands behind its last @.
  EXPECT_EQ(Rows("mfrom,domains", "log_out"), " ,x; ,z;");
  for (const std::string table : {"log_in", "log_out"}) {
    EXPECT_EQ(Rows("filename,attsize,attid", table + "_att WHERE id IN (SELECT id FROM " + table + ") ORDER BY attid"),
              "a.pdf,10,0;b.doc,20,1;");
    EXPECT_EQ(Waiting(table), 0);
  }
  EXPECT_THAT(Logs(), Not(HasSubstr(",\"error")));
}

TEST_P(RecordTransferTest, TheOtherProductsRecordsArrive) {
  const std::string noise = Noise(2'621'440);
  const Variant content = com::BytesToVariant(noise);
  // Each row ends with a semicolon, so a second row makes this false too. A comparison with
  // EXPECT_EQ would print megabytes on a failure.
  const auto has_noise = [&](const std::string& column, const std::string& from) {
    return Rows(column, from) == noise + ";";
  };
  Pass({ArchivedMail(content), ArchivedMail(content).As(41, u"AO")});
  for (const std::string table : {"arc_in", "arc_out"}) {
    EXPECT_EQ(Rows("domains,priority,attach_count", table), table == "arc_in" ? "example.com,3,2;" : "localhost,3,2;");
    EXPECT_TRUE(has_noise("attdata", table + "_att WHERE attid = 0 AND attsize = 7"));
    // An attachment without content must arrive as NULL, not as an empty value.
    EXPECT_EQ(Rows("filename,attdata", table + "_att WHERE attid = 1"), "b,NULL;");
    EXPECT_TRUE(has_noise("body", table + "_bodies WHERE type = 2"));
  }

  Pass({ReceivedFax(content), SentFax(content)});
  EXPECT_EQ(Rows("clean_subject,remote_id,result,info,dtmf_did,call_duration,pages_transferred,line",
                 "tl_faxin WHERE routed_to = 'bob'"),
            "order,remote,result,info,did,60,2,4;");
  EXPECT_EQ(Rows("sender_email,sender_name,recipient_name,recipient_company,recipient_number,billing_code,total_pages",
                 "tl_faxout"),
            "email,sender,name,company,number,code,3;");
  EXPECT_TRUE(has_noise("attdata", "tl_faxin_att") && has_noise("attdata", "tl_faxout_att"));

  Pass({ReceivedSms(), ReceivedSms().As(30, u"SMSOUT").With(u"Message_Text", NullValue())});
  EXPECT_EQ(Rows("sender,recipients,status,total_characters,total_messages,message_text,details", "tl_smsin"),
            "123,456,sent,5,1,0042,none;123,789,sent,5,1,0042,none;");
  EXPECT_EQ(Rows("message_text", "tl_smsout"), ";;");

  Pass({VirusScan()});
  Pass({EngineScan()});
  EXPECT_EQ(Rows("plugin,recipient,local,topthreat", "sentrel_qas_logging"), "6,bob@x,yes,yes;6,cy@y,no,yes;");
  EXPECT_EQ(Rows("sender,direction,hash", "sentrel_scanengine_logging"), "ann@x,2,-5;ann@x,2,-5;");
  EXPECT_THAT(Logs(), Not(HasSubstr(",\"error")));
}

TEST_P(RecordTransferTest, TheMailArchivesRecordsArrive) {
  const std::string noise = Noise(2'621'440);
  sys::ReplaceFile(DataFile("attached"), noise);
  if (is_server()) {
    ASSERT_EQ(Ask(datalog::kCreateTables, 40), "yes");
  }
  const Sample in_memory = Archive(com::BytesToVariant(noise));
  const Variant path(text::FromUtf8(DataFile("attached")));
  Pass({in_memory,
        in_memory.With(u"Attachments", NullValue())
            .With(u"Attachments2", EntryList({{Variant(u"file"), NullValue(), Variant(8), Variant(false), path}}))
            .With(u"Emails", EntryList({{Variant(std::u16string(254, 'a')), Variant(1), Variant(true)}}))
            .With(u"ThreadIndex", std::u16string(501, 't'))
            .With(u"InternetHeaders", std::u16string(70'000, 'h'))
            .With(u"Body", NullValue())});
  // The 501 letters of the thread index come out as 499. The address of 254 letters arrives
  // without the blank that follows each address in the first record.
  EXPECT_EQ(Rows("thread_index,clean_subject,encrypted,signed,recipients", "arc ORDER BY id"),
            "thread,Plan,no,yes,bob@x cy@x ;" + std::string(499, 't') + ",Plan,no,yes," + std::string(254, 'a') + ";");
  EXPECT_EQ(Rows("email,type,islocal", "arc_add WHERE type <> 1 ORDER BY type"), "ann@x,0,no;cy@x,2,no;");
  EXPECT_EQ(Rows("internet_headers", "arc_headers ORDER BY id"), "To: bob@x;" + std::string(65'529, 'h') + ";");
  EXPECT_TRUE(Rows("compressed,attdata", "arc_att ORDER BY id") == "yes," + noise + ";no," + noise + ";");
  EXPECT_TRUE(Rows("body", "arc_bodies") == noise + ";");
  if (is_server()) {
    EXPECT_EQ(Rows("texttype", "arc_bodies WHERE ts IS NOT NULL"), ".htm;");
  }
  EXPECT_THAT(Logs(), Not(HasSubstr(",\"error")));
}

TEST_P(RecordTransferTest, HostileTextsArriveAlike) {
  using namespace std::string_literals;
  // A zero character and half of a surrogate pair become U+FFFD, while backslashes, quotes and
  // line ends stay as they are. A text of 255 units is kept whole. The last one has 253 + 2 + 1000
  // = 1255 units and is cut after 254, in the middle of the emoji, whose remaining half is
  // replaced too. The suffix s keeps the zero inside the literal.
  const std::pair<std::u16string, std::string> cases[] = {
      {u"a\0b"s, "a\uFFFDb"},
      {u"\t\r\n\\N\\.'\"", "\t\r\n\\N\\.'\""},
      {u"\\.", "\\."},
      {{0xD800, 'x'}, "\uFFFDx"},
      {std::u16string(255, 'x'), std::string(255, 'x')},
      {std::u16string(253, 'x') + u"😀" + std::u16string(1000, 'y'), std::string(253, 'x') + "\uFFFD"},
  };
  std::vector<Sample> records;
  std::string expected;
  for (const auto& [given, stored] : cases) {
    records.push_back(ReceivedMail().With(u"From", given).With(u"To", TextList({given})).With(u"Subject", given));
    expected += stored + "," + stored + "," + stored + ";";
  }
  records.push_back(Verdict().With(u"ActionDetails", u'\0' + std::u16string(2000, 'd')));
  Pass(records);
  EXPECT_EQ(Rows("mfrom,mto,full_subject", "log_in ORDER BY id"), expected);
  EXPECT_EQ(Rows("action_details", "log_as"), "\uFFFD" + std::string(2000, 'd') + ";");
}

TEST_P(RecordTransferTest, ARefusedRowHoldsBackItsBatchAndTheLaterTables) {
  TransferBothCaches();
  Database()->ExecuteNative("CREATE UNIQUE INDEX once ON log_in (size)");
  {
    const auto log = NewLog();
    // Writes 146 mails with the sizes 0 to 72, then 0 again, then 74 to 145. The second 0 is row
    // 74, which falls into the batch of the rows 51 to 100.
    for (const int size : {0, 73}) {
      for (int i = size; i < 73 + size; ++i) LogTimes(log, ReceivedMail().With(u"Size", i == 73 ? 0 : i));
    }
    LogTimes(log, Verdict());
    LogTimes(log, ArchivedMail(com::BytesToVariant("x")));
  }
  TransferBothCaches(true);
  // The first 50 rows are committed, and the other 96 stay. The verdict waits because log_as comes
  // after log_in in its group, while arc_in belongs to another group and is not held back.
  EXPECT_EQ(std::tuple(Count("log_in"), Waiting("log_in"), Count("log_as"), Count("arc_in")), std::tuple(50, 96, 0, 1));
  Database()->ExecuteNative("DROP INDEX once");
  const ULONGLONG size = *sys::FileSize(DataFile("cache1.chc"));
  TransferBothCaches();
  EXPECT_EQ(std::tuple(Count("log_in"), Waiting("log_in"), Count("log_as")), std::tuple(146, 0, 1));
  EXPECT_LT(sys::FileSize(DataFile("cache1.chc")), size);
}

TEST_P(RecordTransferTest, TablesOfAnOlderVersionGetTheColumnsThatTheyLack) {
  Pass({Verdict()});
  // After the first transfer the engine writes to the other cache, so this verdict waits there
  // while its table loses the columns.
  LogTimes(NewLog(), Verdict());
  constexpr char kOlder[] = "ALTER TABLE log_as DROP COLUMN reason_details_id; ALTER TABLE log_as DROP COLUMN subject";
  // SQLite does not drop a column that an index uses, so for a file the index goes first.
  Database()->ExecuteNative(is_server() ? kOlder : "DROP INDEX log_as_idx_subject; " + std::string(kOlder));
  for (const char* cache : {"cache1.chc", "cache2.chc"}) OpenFile(DataFile(cache))->ExecuteNative(kOlder);
  LogTimes(NewLog(), Verdict());
  TransferBothCaches();
  // The first verdict lost its subject in the database and the second in the cache, so both show a
  // blank. The third was logged after the columns had been dropped and keeps its own.
  EXPECT_EQ(Rows("subject", "log_as"), " ; ;Cheap;");
}

// Either the answer to its commit was lost, or the cache could not be changed any more.
TEST_P(RecordTransferTest, WhatTheDatabaseHasAlreadyDoesNotComeAgain) {
  const std::vector<std::u16string> many(70, u"bob@localhost");
  // Its 70 rows reach over the fiftieth, so the first batch has 71 rows: one of the first mail and
  // these.
  const Sample large = ReceivedMail().With(u"To", TextList(many));
  for (const Sample& mail : {ReceivedMail(), large, ReceivedMail()}) LogTimes(NewLog(), mail);
  OpenFile(DataFile("cache1.chc"))->ExecuteNative("CREATE TABLE kept AS SELECT * FROM log_in");
  TransferBothCaches();
  EXPECT_EQ(Count("log_in"), 72);
  // Brings the 72 moved rows back. The next manager is a new one with an empty emptied_, so it
  // looks for them: the first batch of 71 rows is deleted at once, then row 72, and only the new
  // mail behind it is copied, which makes 73.
  OpenFile(DataFile("cache1.chc"))->ExecuteNative("INSERT INTO log_in SELECT * FROM kept");
  LogTimes(NewLog(), ReceivedMail());
  TransferBothCaches();
  EXPECT_EQ(std::pair(Count("log_in"), Waiting("log_in")), std::pair(73, 0));
}

TEST_F(FileTransferTest, TellsOnceThatRecordsWaitForTheirServerAndOnceThatTheyReachIt) {
  UseServer();
  StoreSettings();
  server_->Stop();
  LogTimes(NewLog(), Verdict());
  const auto manager = NewManager();
  // Four transfers reach each cache twice, so a message repeated for each cache or each call would
  // show up.
  const auto told = [&] {
    testing::internal::CaptureStderr();
    for (int i = 0; i < 4; ++i) manager->Transfer();
    return testing::internal::GetCapturedStderr();
  };
  const std::string waiting = told();
  EXPECT_THAT(waiting, HasSubstr("wait on this machine"));
  EXPECT_THAT(waiting, HasSubstr("refused"));
  EXPECT_EQ(std::ranges::count(waiting, '\n'), 1) << waiting;
  server_->Start();
  constexpr char kReachIt[] = "The records of verdicts and mail reach their database again.\n";
  EXPECT_EQ(told(), kReachIt);
  EXPECT_EQ(told(), "");

  Database()->ExecuteNative("ALTER TABLE log_as RENAME TO kept");
  // With empty caches and unchanged settings no transfer would open the database and notice the
  // renamed table.
  LogTimes(NewLog(), Verdict());
  EXPECT_THAT(told(), HasSubstr("its tables"));
  Database()->ExecuteNative("ALTER TABLE kept RENAME TO log_as");
  EXPECT_EQ(told(), kReachIt);
}

// Both sides are killed again and again in the middle of their work.
TEST_P(RecordTransferTest, KillingLosesNoAnsweredRecordAndRepeatsNone) {
  constexpr int kKills = 4;
  TransferBothCaches();
  // The mapping is shared with the child processes, so the parent sees the count and it survives
  // their killing. An ordinary variable would be copied into each child.
  auto& answered = *static_cast<std::atomic<LONG>*>(
      mmap(nullptr, sizeof(LONG), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  const auto write = [&] {
    const auto log = NewLog();
    // The count goes up only after S_OK. A kill between the two leaves a record that is logged but
    // not counted, and the next round logs its size again.
    for (const LONG end = answered + 3000; answered < end; ++answered) {
      if (log->Log(ReceivedMail().With(u"Size", answered.load()).Bag().get()) != S_OK) return false;
    }
    return pause(), true;
  };
  const auto transfer = [] {
    for (const auto manager = NewManager(); manager->Transfer() == S_OK;) continue;
    return false;
  };
  for (int round = 0; round < kKills; ++round) {
    const LONG before = Count("log_in");
    const testing_support::Child engine(write), attendant(transfer);
    // Waits up to 60 seconds for 120 more rows, which is more than two batches, so both sides are
    // well under way when the children go out of scope.
    for (int i = 0; i < 30'000 && Count("log_in") < before + 120; ++i) std::this_thread::sleep_for(2ms);
  }
  TransferBothCaches();
  EXPECT_GT(answered, kKills * 100);
  // The counted sizes run from 0 without a gap, so finding as many different ones as there were
  // answers means that none is lost. DISTINCT allows for a size that was logged twice.
  EXPECT_EQ(Count("(SELECT DISTINCT size FROM log_in WHERE size < " + std::to_string(answered) + ") AS sizes"),
            answered);
  EXPECT_EQ(Count("(SELECT DISTINCT id FROM log_in) AS records"), Count("log_in"));
}

INSTANTIATE_TEST_SUITE_P(, RecordTransferTest, testing::Bool(), datalog::NameOfKind);

TEST_F(FileTransferTest, RecordsThatComeDuringTransfersArriveOnce) {
  const auto log = NewLog();
  const auto manager = NewManager();
  auto writing = std::async([&] { LogTimes(log, Verdict(), 1500); });
  auto also_writing = std::async([&] { LogTimes(log, Verdict(), 1500); });
  while (writing.wait_for(0s) != std::future_status::ready) EXPECT_EQ(manager->Transfer(), S_OK);
  also_writing.get();
  TransferBothCaches();
  EXPECT_EQ(Count("log_as"), 3000);
  EXPECT_EQ(Count("(SELECT DISTINCT id FROM log_as)"), 3000);
}

TEST_F(FileTransferTest, WhatCannotLeaveTheCacheIsNotCopied) {
  LogTimes(NewLog(), Verdict(), 60);
  const auto holder = OpenFile(DataFile("cache1.chc"));
  // Takes SQLite's write lock: others may still read the 60 rows but not delete them. So the first
  // batch is copied, the deletion fails, and the database's transaction is rolled back.
  holder->ExecuteNative("BEGIN IMMEDIATE");
  TransferBothCaches(true);
  EXPECT_EQ(Count("log_as"), 0);
  holder->ExecuteNative("ROLLBACK");
  TransferBothCaches();
  EXPECT_EQ(Count("log_as"), 60);
}

// As after a restore by root: its rows can be read, but not deleted.
TEST_F(FileTransferTest, ACacheOfAnotherAccountLosesAndRepeatsNothing) {
  if (testing_support::HasRunAsRoot()) return;
  constexpr uid_t kNobody = 65534;
  LogTimes(NewLog(), Verdict(), 3);
  std::filesystem::permissions(DataFile("cache1.chc"), std::filesystem::perms(0644));
  EXPECT_EQ(chown(installation_.folder().c_str(), kNobody, kNobody), 0);
  for (const auto& entry : std::filesystem::recursive_directory_iterator(installation_.folder())) {
    if (entry.path().filename() == "cache1.chc") continue;
    EXPECT_EQ(lchown(entry.path().c_str(), kNobody, kNobody), 0);
  }
  // A child does this, because a process that has given up root in this way cannot take it back.
  testing_support::Child service([&] {
    // The group comes first: after setuid the right to change it is gone.
    if (setgid(kNobody) != 0 || setuid(kNobody) != 0) return false;
    const testing_support::TestClock clock;
    const auto log = NewLog();
    const auto manager = NewManager();
    for (int round = 0; round < 4; ++round) {
      LogTimes(log, Verdict());
      EXPECT_TRUE(SUCCEEDED(manager->Transfer()));
    }
    return !HasFailure();
  });
  EXPECT_TRUE(service.Succeeds());
  // The three old verdicts cannot be deleted and so are not copied either, but the four new ones
  // must get through.
  EXPECT_EQ(Count("log_as"), 4) << Logs();

  EXPECT_EQ(chown(DataFile("cache1.chc").c_str(), kNobody, kNobody), 0);
  TransferBothCaches();
  EXPECT_EQ(Count("log_as"), 7);
}

TEST_F(FileTransferTest, ACacheWithDamagedPagesIsSetAsideButNotForThoseOfTheDatabase) {
  TransferBothCaches();
  LogTimes(NewLog(), Verdict());
  const std::string database = text::ToUtf8(backend_.path);
  DamageVerdicts(database);
  TransferBothCaches(true);
  EXPECT_EQ(Waiting("log_as"), 1);

  sys::DeleteFile(database);
  DamageVerdicts(DataFile("cache1.chc"));
  TransferBothCaches(true);
  EXPECT_EQ(testing_support::FilesIn(DataFile(""), "*.crp").size(), 1u);
  Pass({Verdict()});
  EXPECT_EQ(Count("log_as"), 1);
}

TEST_F(FileTransferTest, AnEngineThatDoesNotAnswerIsGivenUp) {
  LogTimes(NewLog(), Verdict());
  InstanceKey().SetNumber(u"ServiceThreadRunning", 1);
  auto alive = sys::NamedEvent::Create(u"ORVELDATALOGServing1", true);
  testing_support::TestClock clock;
  const auto manager = NewManager();
  const auto transfer_until = [&](HRESULT end, const auto& step) {
    auto result = std::async([&] { return manager->Transfer(); });
    while (result.wait_for(20ms) != std::future_status::ready) step();
    EXPECT_EQ(result.get(), end);
  };
  // Each step puts the clock forward, and three of them make 150,000 milliseconds, over the limit
  // of 120,000.
  transfer_until(S_FALSE, [&] { clock.Sleep(50'000); });
  EXPECT_THAT(Logs(), HasSubstr("to reply to event Signal From Attendant timed out."));
  EXPECT_EQ(std::pair(Waiting("log_as"), InstanceKey().Number(u"Managing")), std::pair(1, std::optional(1u)));
  transfer_until(S_FALSE, [&] { manager->put_KillTransfer(1); });

  manager->put_KillTransfer(0);
  // The attempt before took the second cache, so this one is back at the first, where the verdict
  // waits. Without the event the engine gives no sign of life, and the transfer goes on without an
  // answer.
  transfer_until(S_OK, [&] { alive.reset(); });
  EXPECT_EQ(Count("log_as"), 1);
}

TEST_F(FileTransferTest, KillTransferEndsTheWaitForALockedDatabase) {
  TransferBothCaches();
  LogEverything();
  LogTimes(NewLog(), Verdict());
  const auto holder = Database();
  holder->BeginTrans();
  const auto manager = NewManager();
  auto result = std::async([&] { return manager->Transfer(); });
  while (Logs().find("GetBackendDBSettings succeeded.") == std::string::npos) std::this_thread::sleep_for(5ms);
  // By now the log shows that the transfer has got as far as the database, which the holder's
  // transaction keeps locked. The kill has to end that wait.
  manager->put_KillTransfer(1);
  EXPECT_EQ(result.get(), S_FALSE);
  EXPECT_EQ(Waiting("log_as"), 1);
  EXPECT_THAT(Logs(), Not(HasSubstr(",\"error")));
}

TEST_F(FileTransferTest, OnlyNewSettingsMakeADatabaseWithoutRecords) {
  const auto manager = NewManager();
  const std::string path = text::ToUtf8(backend_.path);
  manager->Transfer();
  EXPECT_TRUE(sys::DeleteFile(path));
  manager->Transfer();
  EXPECT_FALSE(sys::FileExists(path));
  // Quotes around the path make the settings differ, but lead to the same file.
  backend_.path = u'"' + backend_.path + u'"';
  StoreSettings();
  manager->Transfer();
  EXPECT_EQ(CountOf(OpenFile(path), "log_as"), 0);
}

TEST_F(FileTransferTest, AFullFileIsSetAsideWhenNobodyHasItOpen) {
  // The time becomes part of the new file name, so the clock needs a known value.
  const testing_support::TestClock clock(*text::FromLocal({2024, 3, 15, 9, 30, 5}));
  backend_.path = PathOf("Data/backend.mdb");
  StoreSettings();
  const auto log = NewLog(40);
  const auto manager = NewManager(40);
  // Logs one record, transfers it and returns the names that were reported. A size of 0 leaves the
  // file as it is, and any other is given to the file first.
  const auto renamed_at = [&](ULONGLONG size) {
    if (size) std::filesystem::resize_file(DataFile("backend.mdb"), size);
    LogTimes(log, Archive(com::BytesToVariant("x")));
    EXPECT_EQ(manager->Transfer(), S_OK);
    com::Bstr details;
    LONG flag = -1;
    manager->get_BackendMDBRenamed(&flag);
    manager->get_BackendMDBRenamedDetails(details.Out());
    EXPECT_EQ(flag, !details.view().empty());
    return text::ToUtf8(details.view());
  };
  EXPECT_EQ(renamed_at(0), "");
  EXPECT_EQ(renamed_at((100ull << 30) - 4096), "");
  auto reader = Database();
  // The file is full now, but the reader has it open, so it stays and takes the third record.
  EXPECT_EQ(renamed_at(100ull << 30), "");
  reader.Reset();
  const std::string aside = DataFile("back_20240315093005.mdb");
  EXPECT_EQ(renamed_at((100ull << 30) + 4096), "\n\n" + DataFile("backend.mdb") + "\n" + aside + "\n\n");
  // The three earlier records went with the old file, and the fourth is the first in its
  // successor.
  EXPECT_EQ(std::pair(CountOf(OpenFile(aside), "arc"), Count("arc")), std::pair(3, 1));
  EXPECT_EQ(renamed_at(0), "");
}

TEST_F(FileTransferTest, TheNextDigestKnowsTheRecordsOfAFileThatWasSetAside) {
  const testing_support::TestClock clock(*text::FromLocal(text::FromOleDate(46001.4)));
  Pass({Verdict(), Verdict().With(u"Date", Variant(45990.5).As(VT_DATE)), ReceivedMail()});
  std::filesystem::resize_file(text::ToUtf8(backend_.path), 100ull << 30);
  Pass({Verdict()});
  EXPECT_EQ(Count("log_as WHERE date = 46000.5"), 2);
  // The verdict of day 46000.5 is 0.9 days old by the clock and was taken over into the new file,
  // which makes two with the new one. That of day 45990.5, almost eleven days old, stayed behind.
  EXPECT_EQ(Count("log_as"), 2);
  EXPECT_EQ(Count("log_in"), 1);
}

}  // namespace
}  // namespace datalog_testing
