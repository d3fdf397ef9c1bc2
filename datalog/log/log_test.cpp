// Records on their way into the cache.
#include <sys/stat.h>

#include <filesystem>
#include <thread>

#include "datalog/testing/log_scene.h"
#include "platform/testing/child.h"
#include "platform/testing/clock.h"
#include "platform/testing/roomy_disk.h"

namespace datalog_testing {
namespace {

using namespace std::chrono_literals;
using datalog::ErrorText;
using testing::HasSubstr;
using testing::IsEmpty;
using testing_support::FilesIn;

class LogTest : public datalog::LoggingDatabase {
 protected:
  // The connection is a new one beside the engine's own, so a test sees only what has been
  // committed. The path comes from the registry, as the engine of that instance names it.
  static com::Ptr<_Connection> Cache(LONG instance = 1) {
    return OpenFile(text::ToUtf8(*InstanceKey(instance).Text(u"DatalogCache1")));
  }
  // The description of its failure.
  static std::string FailureOfSetUp() {
    // The comma drops the new object at once, so nothing of this set-up is left when the function
    // returns. An empty text means that it worked.
    try {
      return NewLog(), "";
    } catch (const _com_error& error) {
      return text::ToUtf8(error.Description());
    }
  }

  // Valid content for mails, faxes and archives; a case that needs a wrong type passes a text
  // instead.
  const Variant bytes_ = com::BytesToVariant("bytes");
};

TEST_F(LogTest, ABagKeepsItsFirstValueAsACopy) {
  const auto bag = com::Create<IDatalogPropertyBag>(CLSID_DatalogPropertyBag);
  LONG number = 5;
  VARIANT reference = {};
  reference.vt = VT_BYREF | VT_I4;
  // The bag gets a reference to a local number that changes from 5 to 6 after the first write.
  // Reading 5 later shows that the bag resolved the reference when it stored the value.
  reference.byref = &number;
  EXPECT_EQ(bag->Write(u"name", &reference), S_OK);
  number = 6;
  EXPECT_EQ(bag->Write(u"name", &reference), E_FAIL);
  EXPECT_EQ(ErrorText(), "Property name specified already exists in property bag.");
  Variant value;
  EXPECT_EQ(bag->Read(u"name", &value, nullptr), S_OK);
  // Names differ by case. The failed read also leaves the 5 of the read before in the variant,
  // which the next two checks look at.
  EXPECT_EQ(bag->Read(u"Name", &value, nullptr), E_INVALIDARG);
  EXPECT_EQ(value.vt, VT_I4);
  EXPECT_EQ(value.lVal, 5);
  EXPECT_EQ(bag->Read(nullptr, &value, nullptr), E_POINTER);
}

TEST_F(LogTest, ABadRecordIsRefusedAndLeavesOnlyItsFinishedRows) {
  const Variant name(u"a"), size(1);
  // The count of 1 stays fixed while the cases vary the attachments: a null list contradicts it,
  // and so do two entries.
  const Sample mail = ReceivedMail().With(u"AttachCount", 1);
  // Each case spoils one thing in a good record. The numbers lie at the edges: 50000 and 51000 are
  // just outside 50001 to 50999, and detail 2001 is in the range of plug-in 2 but refused for
  // plug-in 5. The cases that name a table fail only after the main row has been stored.
  const struct {
    Sample record;
    const char* line;
    const char* table = nullptr;  // that has one row afterwards
  } cases[] = {
      {Verdict().As(13, u"AS"), "Plug-in ID value not supported by Datalog."},
      {Verdict().Without(u"NeutralList"), "lacks the property"},
      {Verdict().With(u"Date", Variant(46000.0)), "Failed in LogAS while converting Date to UDate."},
      {Verdict().With(u"From", 5), "From is of wrong type"},
      {Verdict().With(u"To", u"bob"), "LogAS failed on GetUBound To."},
      {Verdict().With(u"ReasonID", 50000), "Reason ID [50000] falls outside range of valid IDs (50001 to 50999)"},
      {Verdict().With(u"ReasonID", 51000), "Reason ID [51000]"},
      {Verdict().With(u"ReasonDetailsID", 2001), "Reason Details ID [2001] is incorrect for plug-in specified [5]"},
      {Verdict().As(2, u"AS").With(u"ReasonID", 20001).With(u"ReasonDetailsID", 3000), "(2001 to 2999)"},
      {Verdict().With(u"NeutralListType", 3), "invalid neutral list type specified [3] for DNSBL plug-in."},
      {Verdict().With(u"NeutralListType", 2), "_vtNeutralList.vt is equal to VT_NULL [1]"},
      {Verdict().With(u"ActionID", u"many"), "COM exception in between critical sections."},
      {mail.With(u"Attachments", NullValue()), "_vtAttachCount is [1] but"},
      {mail.With(u"Attachments", EntryList({{name, size}, {name, size}})), "[2] != _vtAttachCount [1]"},
      {mail.With(u"Attachments", EntryList({{name}})), "Failed to get vtFilesize.", "log_in"},
      {mail.As(21, u"SL").With(u"Attachments", EntryList({{size, size}})), "Failed to get vtFilename.", "log_out"},
      {ArchivedMail(bytes_).With(u"Body", Variant()), "Body variable is of wrong type."},
      {ReceivedFax(bytes_).With(u"Attachments", EntryList({{name, bytes_}})), "can only have three items"},
      {SentFax(bytes_).With(u"Total_Pages", 1), "Pages Transferred [2] > Total Pages [1])"},
      {SentFax(name), "Stream data vt wrong. [8]", "tl_faxout"},
      {Archive(bytes_).With(u"Attachments", NullValue()), "but Attachments is equal to VT_NULL"},
      {Archive(bytes_).With(u"Emails", TextList({u"a"})), "LogArchiver failed on GetDim Emails."},
      {Archive(bytes_).With(u"Emails", NullValue()).With(u"InternetHeaders", NullValue()), "LogArchiver failed.",
       "arc"},
      {VirusScan().With(u"Recipients", EntryList({{name}})), "must have two items"},
  };
  for (const auto& c : cases) {
    testing_support::TakeFiles(sys::LogFolder());
    EXPECT_EQ(NewLog(c.record.instance)->Log(c.record.Bag().get()), E_FAIL) << c.line;
    // The caller gets the same general text for each case; the particular reason stands only in
    // the log file.
    EXPECT_EQ(ErrorText(), "Errors occurred in internal log function.");
    EXPECT_THAT(Logs(), HasSubstr(c.line));
    const auto cache = Cache(c.record.instance);
    for (const auto tables = cache->OpenSchema(ado::Schema::kTables); !tables->Eof(); tables->MoveNext()) {
      const std::string table = text::ToUtf8(tables->Field(u"TABLE_NAME").Text());
      // The comparison yields 1 for the named table and 0 for the others, or 0 throughout when the
      // case names none, so a stray row in another table fails the test as well.
      EXPECT_EQ(CountOf(cache, table), c.table && table == c.table) << c.line << " in " << table;
      // The cases share the cache files, so a row left here would be counted in the next one.
      cache->ExecuteNative("DELETE FROM " + table);
    }
  }
}

TEST_F(LogTest, ARowThatFailedDoesNotComeWithTheNext) {
  const auto log = NewLog();
  // Size is a text where a number is needed, so the row fails while it is being stored. Its
  // pending values must not be written together with the good row, which is why exactly one size
  // is expected below.
  EXPECT_EQ(log->Log(ReceivedMail().With(u"Size", u"large").Bag().get()), E_FAIL);
  LogTimes(log, ReceivedMail());
  EXPECT_EQ(RowsOf(Cache(), "size", "log_in"), "1234;");
}

TEST_F(LogTest, RecordsLeaveRoomForMail) {
  const auto log = NewLog();
  // The log is set up before the disk changes, so the refusal comes from the record itself and not
  // from the set-up.
  const testing_support::RoomyDisk disk(200'000'000);
  EXPECT_EQ(log->Log(ReceivedMail().Bag().get()), E_FAIL);
  EXPECT_EQ(ErrorText(), "The disk is nearly full.");
}

TEST_F(LogTest, TheRowsOfARecordShareAnIdThatNoOtherGets) {
  const testing_support::TestClock clock;  // the second stays the same
  for (int opened = 0; opened < 3; ++opened) LogTimes(NewLog(), Verdict().With(u"To", TextList({u"a", u"b"})), 2);
  EXPECT_EQ(CountOf(Cache(), "log_as"), 12);
  // Three engines with two records each, and two recipients per record, make 12 rows under 6 ids.
  // If a later engine counted from the same number as an earlier one, their rows would fall into
  // one group of four or more and fewer than 6 groups would have exactly two.
  EXPECT_EQ(CountOf(Cache(), "(SELECT id FROM log_as GROUP BY id HAVING COUNT(*) = 2)"), 6);
}

TEST_F(LogTest, SubjectsAreCleanedByTheTags) {
  // Subjects are put in lower case, but only for ASCII letters, as the Ü shows. A tag takes with
  // it all that stands before it: "n" turns "lunch" into "ch", and the external entity adds
  // nothing to that tag. Blanks around a tag do not count, but its case does, so "FW:" leaves "
  // fw: lunch" alone. An empty tag leaves nothing.
  const struct {
    const char* tags;  // null for those of the installation
    const char16_t* subject;
    const char* clean;
  } cases[] = {
      {nullptr, u"Re: FWD: Lunch", "lunch"},
      {nullptr, u"AW:Über", "Über"},
      {"<TAGS><a> re: </a><b>FW:</b></TAGS>", u"Re: Fw: Lunch", " fw: lunch"},
      {"<TAGS><a/></TAGS>", u"Lunch", ""},
      {"<!DOCTYPE TAGS [<!ENTITY e SYSTEM 'file:///etc/passwd'>]><TAGS><a>n&e;</a></TAGS>", u"Lunch", "ch"},
  };
  for (const auto& c : cases) {
    // The tags are read during set-up, so the file must be there before the log is made. It also
    // stays for the later cases, so those with the installation's tags have to come first.
    if (c.tags) sys::ReplaceFile(DataFile("tags.xml"), c.tags);
    LogTimes(NewLog(), ReceivedMail().With(u"Subject", c.subject));
    EXPECT_EQ(RowsOf(Cache(), "clean_subject", "log_in"), std::string(c.clean) + ";");
    Cache()->ExecuteNative("DELETE FROM log_in");
  }
  // The second line closes TAGS while a is still open. A file that cannot be parsed costs only the
  // tags: the record is stored, its subject in lower case but with nothing cut off.
  sys::ReplaceFile(DataFile("tags.xml"), "<TAGS>\n<a></TAGS>");
  LogTimes(NewLog(), ReceivedMail().With(u"Subject", u"Re: Lunch"));
  EXPECT_EQ(RowsOf(Cache(), "clean_subject", "log_in"), "re: lunch;");
  EXPECT_THAT(Logs(), HasSubstr("At line [2]"));
}

TEST_F(LogTest, ObjectsShareTheEngineOfTheFirst) {
  const auto early = com::Create<IDatalogLog>(CLSID_DatalogLog);
  EXPECT_EQ(early->Log(Verdict().Bag().get()), E_FAIL);
  EXPECT_EQ(early->Initialize(ini_.c_str(), 2), E_INVALIDARG);
  {
    // The second object joins the engine of instance 1 although it asks for 20, so its record is
    // later found in the cache of instance 1. Releasing the first object must not stop the engine
    // under the second.
    auto first = NewLog(1);
    const auto second = NewLog(20);
    first.Reset();
    EXPECT_EQ(InstanceKey().Number(u"ServiceThreadRunning"), 1u);
    LogTimes(second, Verdict());
  }
  // The early object still exists here, but its Initialize failed, so it does not keep the engine
  // alive.
  EXPECT_EQ(InstanceKey().Number(u"ServiceThreadRunning"), 0u);
  EXPECT_EQ(CountOf(Cache(), "log_as"), 1);
}

TEST_F(LogTest, NobodyWaitsForASetUpThatHasFailed) {
  // With the template tmp.chc gone too, the missing cache cannot be made anew, and set-up has to
  // fail.
  sys::DeleteFile(DataFile("cache1.chc"));
  std::filesystem::rename(DataFile("tmp.chc"), DataFile("away"));
  auto first = com::Create<IDatalogLog>(CLSID_DatalogLog);
  EXPECT_EQ(first->Initialize(ini_.c_str(), 1), E_FAIL);
  EXPECT_EQ(ErrorText(), "Datalog caches are missing.");
  // The name comes back in other letters, and the last set-up below finds it all the same.
  std::filesystem::rename(DataFile("away"), DataFile("TMP.chc"));
  // The files are complete again, but the first object still holds the failed engine, so a new
  // object gets an error at once instead of waiting. Only when that object is released can set-up
  // begin afresh.
  EXPECT_EQ(FailureOfSetUp(), "Common data could not be initialized.");
  first.Reset();
  EXPECT_EQ(FailureOfSetUp(), "");
}

TEST_F(LogTest, AfterAFailedReopenRecordsGoIntoTheOtherCache) {
  const auto log = NewLog();
  // The cache is due to be opened anew after record 10,000. That one is reported as failed because
  // the check misses log_out, but it has been stored already, hence 10,000 rows in the first cache
  // and only the next record in the second.
  LogTimes(log, Verdict(), 9999);
  Cache()->ExecuteNative("ALTER TABLE log_out RENAME TO away");
  EXPECT_EQ(log->Log(Verdict().Bag().get()), E_FAIL);
  EXPECT_EQ(ErrorText(), "Errors occurred during ReOpenCache call.");
  LogTimes(log, Verdict());
  EXPECT_EQ(CountOf(Cache(), "log_as"), 10000);
  EXPECT_EQ(CountOf(OpenFile(DataFile("cache2.chc")), "log_as"), 1);
}

TEST_F(LogTest, WithoutTheFileOfNewRecordsEachIsCommittedAtOnce) {
  // A directory of that name makes opening the file fail with something other than a sharing
  // violation, which is logged. KeepRecord then returns false, so the row must be visible while
  // the log is still in use.
  std::filesystem::create_directory(DataFile("cache1.chc-new"));
  const auto log = NewLog();
  EXPECT_EQ(log->Log(Verdict().Bag().get()), S_OK);
  EXPECT_EQ(CountOf(Cache(), "log_as"), 1);
  EXPECT_THAT(Logs(), HasSubstr("cache1.chc-new"));
}

TEST_F(LogTest, ARecordSurvivesItsProcessBeforeItIsInTheCache) {
  const std::string rows = DataFile("cache1.chc-new");
  // The rows are kept as SQL text and run again later, so a quote, a semicolon and dashes would
  // break the statement if they were not quoted properly.
  const std::u16string subject = u"It's \u00FCber; --";
  std::string left;
  LONG killed = 0;
  // A child may have its record committed before it dies, which empties the file. Another child
  // then tries, and each of them adds two rows, one per recipient.
  for (; left.empty(); left = *sys::ReadWholeFile(rows), ++killed) {
    testing_support::Child engine([&] {
      const auto log = NewLog();
      const Sample mail = ReceivedMail().With(u"Subject", subject).With(u"To", TextList({u"a", u"b"}));
      // BeginRecord reads the number again and writes 101, so StoreLeftRows later finds the entry
      // newer than 100.
      Cache()->ExecuteNative("PRAGMA user_version = 100");  // somebody else has committed there meanwhile
      return log->Log(mail.Bag().get()) == S_OK && kill(getpid(), SIGKILL) == 0;
    });
    EXPECT_FALSE(engine.Succeeds());
  }
  sys::ReplaceFile(rows, left + "INSERT INTO log_in (id) VALUES (1);INSERT INTO");  // it was killed while writing
  {
    sys::File held;  // as by an engine that has the cache, too
    // The engine cannot open the file now, so it commits the verdict alone and leaves the number
    // at 100. Raised to 101, it would make the waiting rows look old, and they would be dropped.
    ASSERT_TRUE(held.Open(rows, {.append = true, .share = false}));
    EXPECT_EQ(NewLog()->Log(Verdict().Bag().get()), S_OK);
  }
  for (int opened = 0; opened < 2; ++opened) {
    NewLog();
    const std::string row = "day 46000.5,ann@example.com,1234," + text::ToUtf8(subject) + ";";
    EXPECT_EQ(RowsOf(Cache(), "date,mfrom,size,full_subject", "log_in LIMIT 1"), row);
    // The first pass stores the rows and sets the number to 101; the half-written entry has no end
    // mark and is ignored. In the second pass the same entry sets 101 again, the difference is 0,
    // and nothing is stored twice.
    EXPECT_EQ(CountOf(Cache(), "log_in"), 2 * killed);
    sys::ReplaceFile(rows, left);  // or before it could empty the file
  }
}

TEST_F(LogTest, ADamagedCacheIsSetAsideWithItsLog) {
  const testing_support::TestClock clock;
  sys::ReplaceFile(DataFile("cache1.chc"), std::string(5000, 'x'));
  sys::ReplaceFile(DataFile("cache1.chc-journal"), "");
  const auto log = NewLog();
  // The file is set aside and replaced on another thread after the log is ready, so the test has
  // to poll for both results.
  while (!sys::FileExists(DataFile("cache1.chc-wal")) || FilesIn(DataFile(""), "*.crp").empty()) {
    std::this_thread::sleep_for(5ms);
  }
  EXPECT_EQ(sys::TickCount(), 60'000u);
  EXPECT_THAT(FilesIn(DataFile(""), "*.chc.crp"), testing::ElementsAre(std::string(5000, 'x')));
  EXPECT_EQ(FilesIn(DataFile(""), "*.chc.crp-journal").size(), 1u);
  EXPECT_EQ(CountOf(Cache(), "log_as"), 0);
  struct stat status;
  stat(DataFile("cache1.chc").c_str(), &status);
  // The new file must give no rights to users outside its owner and group.
  EXPECT_EQ(status.st_mode & S_IRWXO, 0u);
}

TEST_F(LogTest, NoRecordWaitsForTheCheckOfADamagedCache) {
  sys::ReplaceFile(DataFile("cache1.chc"), std::string(5000, 'x'));
  // The record goes straight into the other cache, while the damaged file still has its name.
  LogTimes(NewLog(), Verdict());
  EXPECT_THAT(FilesIn(DataFile(""), "*.crp"), IsEmpty());
  EXPECT_EQ(CountOf(OpenFile(DataFile("cache2.chc")), "log_as"), 1);
}

TEST_F(LogTest, ARecordThatMeetsDamageGoesIntoTheOtherCache) {
  // This makes the cache and closes it again, so that the damage is done to a file nobody has
  // open.
  NewLog();
  DamageVerdicts(DataFile("cache1.chc"));
  LogTimes(NewLog(), Verdict(), 2);
  EXPECT_EQ(CountOf(OpenFile(DataFile("cache2.chc")), "log_as"), 2);
}

TEST_F(LogTest, RecordsAreLostOnlyWhileBothCachesAreLockedAndOnlyTheFirstWaitsForThat) {
  const auto log = NewLog();
  const auto first = Cache(), second = OpenFile(DataFile("cache2.chc"));
  first->ExecuteNative("BEGIN IMMEDIATE");
  LogTimes(log, Verdict(), 2);
  EXPECT_EQ(CountOf(second, "log_as"), 2);
  second->ExecuteNative("BEGIN IMMEDIATE");
  const auto end = std::chrono::steady_clock::now() + 30s;
  // Waiting for the locks each time would add up: at one second per record, 40 records would
  // already pass the limit of 30 seconds.
  for (int i = 0; i < 40; ++i) EXPECT_EQ(log->Log(Verdict().Bag().get()), E_FAIL);
  EXPECT_LT(std::chrono::steady_clock::now(), end);
  first->ExecuteNative("COMMIT");
  LogTimes(log, Verdict());
  // One row, so none of the 40 refused records turns up afterwards.
  EXPECT_EQ(CountOf(first, "log_as"), 1);
}

TEST_F(LogTest, OnlyACacheThatWasLostIsWarnedOf) {
  const auto log = NewLog();
  const auto manager = NewManager();
  EXPECT_EQ(manager->Transfer(), S_OK);
  EXPECT_THAT(Logs(), testing::Not(HasSubstr("Missing cache")));
  // This file did exist, unlike anything the first transfer may have missed, so now the warning is
  // due. The transfer still succeeds.
  sys::DeleteFile(DataFile("cache1.chc"));
  EXPECT_EQ(manager->Transfer(), S_OK);
  EXPECT_THAT(Logs(), HasSubstr("Missing cache"));
  LogTimes(log, Verdict());
}

TEST_F(LogTest, AnOldLogIsNotPlayedIntoANewCache) {
  {
    const auto log = NewLog();
    LogTimes(log, Verdict());
    // SQLite removes the -wal file when the last connection closes, so the copy has to be made
    // while the log is open.
    std::filesystem::copy(DataFile("cache1.chc-wal"), DataFile("kept"));
  }
  sys::DeleteFile(DataFile("cache1.chc"));
  std::filesystem::rename(DataFile("kept"), DataFile("cache1.chc-wal"));
  NewLog();
  EXPECT_EQ(CountOf(Cache(), "log_as"), 0);
}

TEST_F(LogTest, ALockedCacheIsNotSetAside) {
  NewLog();
  const testing_support::TestClock clock;
  const auto holder = Cache();
  // In WAL mode BEGIN EXCLUSIVE alone still lets others read; the exclusive locking mode keeps
  // them out altogether, so the check fails although the file is sound.
  holder->ExecuteNative("PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE");
  const auto log = NewLog();
  while (Logs().find("Datalog cache corruption.") == std::string::npos) std::this_thread::sleep_for(5ms);
  EXPECT_THAT(Logs(), testing::Not(HasSubstr("Renaming")));
  EXPECT_THAT(FilesIn(DataFile(""), "*.crp"), IsEmpty());
}

TEST_F(LogTest, AFailedSwitchIsTriedAgainByTheNextTransfer) {
  const auto log = NewLog();
  const auto manager = NewManager();
  std::filesystem::rename(DataFile("tmp.chc"), DataFile("away"));
  // Without this file and the template there is no cache to change to.
  sys::DeleteFile(DataFile("cache2.chc"));
  LogTimes(log, Verdict());
  EXPECT_EQ(manager->Transfer(), S_OK);
  EXPECT_EQ(CountOf(Cache(), "log_as"), 0) << "the transfer takes the cache in use";
  LogTimes(log, Verdict());
  EXPECT_EQ(CountOf(Cache(), "log_as"), 1);

  std::filesystem::rename(DataFile("away"), DataFile("tmp.chc"));
  for (int i = 0; i < 2; ++i) EXPECT_EQ(manager->Transfer(), S_OK);
  LogTimes(log, Verdict());
  // The file was deleted above, so the row also shows that it has been made anew from the
  // template.
  EXPECT_EQ(CountOf(OpenFile(DataFile("cache2.chc")), "log_as"), 1);
}

TEST_F(LogTest, NoRecordGoesIntoACacheThatTakesNone) {
  const auto log = NewLog();
  const auto manager = NewManager();
  EXPECT_EQ(manager->Transfer(), S_OK);
  EXPECT_EQ(manager->Transfer(), S_OK);
  testing_support::TestClock clock;
  const auto holder = OpenFile(DataFile("cache2.chc"));
  // Others can still read this cache but not write to it, so the three records have to stay in the
  // first one.
  holder->ExecuteNative("BEGIN IMMEDIATE");
  EXPECT_EQ(manager->Transfer(), S_OK);
  LogTimes(log, Verdict(), 3);
  EXPECT_EQ(CountOf(Cache(), "log_as"), 3);
}

}  // namespace
}  // namespace datalog_testing
