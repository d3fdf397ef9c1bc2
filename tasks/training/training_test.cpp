// What becomes of the mail in the folders, on both roads.
#include <gmock/gmock.h>

#include <random>

#include "outside/spamcore/testing/training.h"
#include "outside/taskhost/task.h"
#include "platform/ado/open_file.h"
#include "platform/system/file.h"
#include "platform/system/loader.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"
#include "tasks/testing/training_folders.h"

namespace {

namespace fs = std::filesystem;
using namespace spamcore_testing;
using namespace training_testing;
using namespace update_testing;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing_support::TestInstallation;

// Puts mail into the training folders, lets a task make its passes, and then checks the lists, the
// token files, the log and where each mail ended up. The tests of Training run once for each road,
// those of TrainingOfTheStore for the store alone. Many of them disturb something on purpose, such
// as a lock, a damaged file or a missing table, and then check that no mail or token is lost or
// counted twice.
std::vector<std::string> RowsOf(const std::u16string& list) {
  const com::Ptr<_Connection> connection = ado::OpenFile(PathOf("config.mdb"));
  std::vector<std::string> rows;
  for (auto row = connection->Execute(u"SELECT * FROM antispam2_" + list + u" ORDER BY id"); !row->Eof();
       row->MoveNext()) {
    // The type comes first: 1 for an entry that matches a sender, 0 for a recipient.
    rows.push_back(text::ToUtf8(row->Field(u"type").Text() + u" " + row->Field(u"entry").Text()));
  }
  return rows;
}

// The size of a body is a token too: these have 100 bytes only while their lines end in LF.
TEST(TrainingRoads, GiveTheSameTokens) {
  std::vector<std::pair<DWORD, LONG>> results;
  for (const Road road : {kStore, kImap}) {
    const TestInstallation installation;
    TrainingFolders folders(road);
    for (DWORD i = 0; i < Spamcore::kLeastMails; ++i) {
      // For i = 5 the text is cut at 99 characters and gets 8 line feeds. Were these turned into
      // CRLF on one road, the size would differ there, and so would the tokens.
      folders.Put(kSpam, MailOf(SpamText(i).substr(0, 90 + i % 2 * 9) + std::string(i % 3 * 4, '\n')));
      folders.Put(kHam, MailOf(GoodText(i)));
    }
    const DWORD refreshes = RefreshCount();
    folders.Pass();
    // Both token files are saved in this pass, yet the counter rises by one: Save only sets a
    // flag, which the two kinds share.
    EXPECT_EQ(RefreshCount(), refreshes + 1);
    folders.Pass();
    // The second pass has collected nothing, so Save returns before it sets that flag.
    EXPECT_EQ(RefreshCount(), refreshes + 1);
    const Learnt learnt;
    EXPECT_EQ(learnt.spam, Spamcore::kLeastMails);
    EXPECT_EQ(learnt.good, Spamcore::kLeastMails);
    // Equal counts could still hide different tokens, so the verdict on one fixed text is compared
    // as well.
    results.emplace_back(learnt.tokens, VerdictOn("bt5$1 " + GoodText(500) + SpamText(500)));
  }
  EXPECT_EQ(results[0], results[1]);
}

class Training : public testing::TestWithParam<Road>, protected TestInstallation {};
INSTANTIATE_TEST_SUITE_P(Roads, Training, testing::Values(kStore, kImap));

TEST_P(Training, FillsTheLists) {
  Configure("INSERT INTO domain_list (entry) VALUES (' Ours.example ')");
  TrainingFolders folders(GetParam());
  const com::Ptr<_Connection> learnt = ado::OpenFile(PathOf("autoallow.mdb"));
  // The first address is to be forgotten when its sender is blocked, despite the quote and the
  // capitals. The second occurs only in that sender's display name, and so has to stay.
  learnt->Execute(u"INSERT INTO autoallow (entry) VALUES ('O''Neil@example.net'), ('service@bank.example')");
  const std::string kSenders[] = {"\"Bank <service@bank.example>\" <o'neil@example.net> (help@bank.example)",
                                  "O'NEIL@example.NET",
                                  "=?utf-8?Q?ann=40b=C3=BCcher.example?=",
                                  "*@example.org",
                                  "a?c@example.org",
                                  std::string(250, 'x') + "@example.org",
                                  "nobody",
                                  "Bob <bob@OURS.example>",
                                  "=?utf-8?Q?=00x@example.org?="};
  for (const std::string& from : kSenders) folders.Put(kBlock, "From: " + from + "\n\ntext\n");
  folders.Put(kAllow, "From: news@example.com\n\ntext\n");
  folders.Put(kAllow, "From: Bob <bob@OURS.example>\n\ntext\n");
  // Both To fields and the Cc count, but the own user and the wildcard are left out.
  folders.Put(kNewsletter,
              "To: bob@OURS.example,\n news@example.com\nTo: more@example.com\nCc: *@example.com\n\ntext\n");
  folders.Put(kNewsletter, "To: \"boss@example.com\" <only@example.com>\n\ntext\n");
  folders.Put(kNewsletter, "Cc: only@example.com, news@example.com\n\ntext\n");
  folders.Pass();
  EXPECT_THAT(RowsOf(u"blacklist"),
              ElementsAre("1 o'neil@example.net", "1 ann@xn--bcher-kva.example", "1 x@example.org"));
  EXPECT_THAT(RowsOf(u"whitelist"),
              ElementsAre("1 news@example.com", "0 news@example.com", "0 more@example.com", "0 only@example.com"));
  EXPECT_EQ(learnt->Execute(u"SELECT entry FROM autoallow")->Field(u"entry").Text(), u"service@bank.example");
  // Mails that gave no entry are moved as well, since a refused address is no failure of the
  // handler.
  EXPECT_EQ(folders.Processed(kBlock), std::size(kSenders));
  EXPECT_EQ(folders.Waiting(kBlock), 0u);

  folders.Put(kBlock, "From: News <news@example.com>\n\ntext\n");
  folders.Pass();
  // Blocking a sender removes only its sender entry from the whitelist; the recipient entry of the
  // same address stays.
  EXPECT_THAT(RowsOf(u"whitelist"), ElementsAre("0 news@example.com", "0 more@example.com", "0 only@example.com"));
  EXPECT_EQ(folders.Log(), "");
}

TEST_P(Training, PassesOverReportsAndDeletedMail) {
  TrainingFolders folders(GetParam());
  // The capitals check that the content type is compared without regard to case.
  folders.Put(kBlock, "From: daemon@example.com\nContent-Type: Multipart/REPORT; boundary=b\n\n--b\n\ntext\n--b--\n");
  // In a Maildir file name the T after the comma marks a mail as deleted, and the S as seen.
  folders.Put(kBlock, "From: friend@example.com\n\ntext\n", "cur/1.test:2,ST");
  folders.Pass();
  EXPECT_THAT(RowsOf(u"blacklist"), ElementsAre());
  EXPECT_EQ(folders.Processed(kBlock), 0u);
  EXPECT_EQ(folders.Waiting(kBlock), GetParam() == kStore ? 2u : 1u);  // closing a mailbox removes what is marked
}

TEST_P(Training, MovesAMailWhoseHandlerHasFailed) {
  TrainingFolders folders(GetParam());
  // The transaction still opens and commits; only the statement for the address fails.
  // AddUnlessListed logs that and goes on, so the handler succeeds and the mail is moved, unlike
  // one that meets a lock.
  Configure("DROP TABLE antispam2_blacklist");
  folders.Put(kBlock, MailOf("text"));
  folders.Pass();
  EXPECT_THAT(folders.Log(), HasSubstr("ProcessBList: failed to filter the recordset[ann@example.com]"));
  EXPECT_EQ(folders.Processed(kBlock), 1u);
}

TEST_P(Training, LeavesMailForALaterPassWhileTheListsAreLocked) {
  TrainingFolders folders(GetParam());
  for (int i = 0; i < 2; ++i) folders.Put(kBlock, MailOf("text"));
  {
    const com::Ptr<_Connection> holder = ado::OpenConfiguration();
    // This takes SQLite's write lock but leaves reading free, so the pass gets as far as storing
    // and fails there.
    holder->Execute(u"BEGIN IMMEDIATE");
    folders.Pass();
    EXPECT_EQ(folders.Waiting(kBlock), 2u);
    const std::string log = folders.Log(), line = "ProcessItem failed";  // once, for each would wait as long
    // First and last occurrence are the same place, for after kCannotStoreNow the second mail is
    // not even opened.
    EXPECT_EQ(log.find(line), log.rfind(line)) << log;
  }
  folders.Pass();
  EXPECT_EQ(folders.Waiting(kBlock), 0u);
  // Two mails from one sender make one row, as the second renews it.
  EXPECT_THAT(RowsOf(u"blacklist"), ElementsAre("1 ann@example.com"));
}

TEST_P(Training, SurvivesBadInput) {
  TrainingFolders folders(GetParam());
  std::string noise(100'000, '\0'), many;
  // The generator has its default seed, so the noise is the same in every run.
  std::ranges::generate(noise, std::minstd_rand());
  while (many.size() < 1 << 20) many += "a@example.net, ";
  const std::string kMails[] = {"", noise, "From: " + std::string(1 << 20, 'x') + "\n\ntext\n",
                                "From: " + many + "\n\ntext\n", MailOf(std::string(40 << 20, 'y'))};
  for (const char* name : {kSpam, kBlock}) {
    for (const std::string& mail : kMails) folders.Put(name, mail);
    // Comes after the bad ones, so its entry shows that none of them ended the pass.
    folders.Put(name, "From: last@example.net\n\nthe last one\n");
  }
  ASSERT_TRUE(sys::ReplaceFile(PathOf("outside"), "From: outside@example.net\n\ntext\n"));
  if (GetParam() == kStore) fs::create_symlink(PathOf("outside"), folders.PathOf(kBlock) / "new/link");
  folders.Pass();
  for (const char* name : {kSpam, kBlock}) EXPECT_EQ(folders.Processed(name), std::size(kMails) + 1) << folders.Log();
  EXPECT_THAT(RowsOf(u"blacklist"), testing::Contains("1 last@example.net"));
  EXPECT_THAT(RowsOf(u"blacklist"), Not(testing::Contains("1 outside@example.net")));
}

TEST_P(Training, StopsInTheMiddleOfAFolder) {
  constexpr size_t kMails = 3000;
  TrainingFolders folders(GetParam());
  const std::string mail = MailOf(SpamText(1) + std::string(20'000, ' '));
  for (size_t i = 0; i < kMails; ++i) folders.Put(kSpam, mail);
  // Only asks for the pass, so that the loop below can watch it at work and stop it after the
  // first moved mail.
  RequestPass(GetParam());
  while (folders.Processed(kSpam) == 0) usleep(1000);
  folders.Stop();
  EXPECT_LT(folders.Processed(kSpam), kMails);
  // Tokens collected before the stop have to be saved too, so each mail that was moved is also
  // learnt, and none besides.
  EXPECT_EQ(Learnt().spam, folders.Processed(kSpam));
}

class TrainingOfTheStore : public testing::Test, protected TestInstallation {};

TEST_F(TrainingOfTheStore, KeepsTokensUntilTheirFileTakesThem) {
  TrainingFolders folders(kStore);
  const std::string file = Files().spam;
  ASSERT_EQ(Teach(file, Texts(SpamText, 300)), S_OK);
  const std::string before = *sys::ReadWholeFile(file), damaged = before.substr(0, 100);
  int number = 1000;
  // Each call adds one new spam mail and expects the token file to stay as it was. The contents
  // are compared inside EXPECT_TRUE, which keeps the binary data out of a failure message.
  const auto expect_failure = [&](const std::string& content, const char* line) {
    folders.Put(kSpam, MailOf(SpamText(++number)));
    folders.Pass();
    EXPECT_THAT(folders.Log(), HasSubstr(line));
    EXPECT_TRUE(sys::ReadWholeFile(file) == content);
  };
  // This mail is learnt in the first pass, but its tokens have to wait: BayesianFlush does not try
  // the ham file once the spam file has failed.
  folders.Put(kHam, MailOf(GoodText(1)));
  {
    // One byte less than the file already has, so its new content cannot fit and the old must
    // survive.
    const testing_support::FullDisk full(before.size() - 1);
    expect_failure(before, "cannot be written");
  }
  {
    Spamcore::LockHandle lock;
    ASSERT_EQ(Spamcore::CSpamFilter::_lock(file, &lock), S_OK);
    expect_failure(before, "failed to lock spamtokfile");
    EXPECT_FALSE(sys::FileExists(Files().good));
  }
  sys::ReplaceFile(file, damaged);
  expect_failure(damaged, "is damaged");

  sys::ReplaceFile(file, before);
  const DWORD refreshes = RefreshCount();
  folders.Pass();
  EXPECT_EQ(RefreshCount(), refreshes + 1);
  // The 300 taught at first and one from each of the three failed passes.
  EXPECT_EQ(Learnt().spam, 303u);
  EXPECT_EQ(Learnt().good, 1u);

  const std::string after = *sys::ReadWholeFile(file);
  sys::ReplaceFile(file, damaged);
  expect_failure(damaged, "is damaged");
  sys::ReplaceFile(file, after);
  // No pass runs after the repair, so the 304th mail can reach the file only through the flush at
  // the end of the task.
  folders.Stop();
  EXPECT_EQ(Learnt().spam, 304u);
}

TEST_F(TrainingOfTheStore, SavesAfterAStopWhatItCouldNotSaveBefore) {
  for (const char* kind : {kSpam, kHam}) {
    const std::string file = kind == kSpam ? Files().spam : Files().good;
    // With this content Save fails, so the tokens outlive the first task only in its notes.
    sys::ReplaceFile(file, "damaged");
    {
      TrainingFolders folders(kStore);
      for (int i = 0; i < 2; ++i) folders.Put(kind, MailOf(SpamText(i)));
      folders.Pass();
      EXPECT_EQ(folders.Processed(kind), 2u);
    }
    sys::DeleteFile(file);
  }
  for (int i = 0; i < 2; ++i) {
    const TrainingFolders next(kStore);
    // Two both times: the notes bring the mails back without a pass, and Save deletes them once
    // the file has the tokens. Notes left behind would make it four at the second start.
    EXPECT_EQ(Learnt().spam, 2u);
    EXPECT_EQ(Learnt().good, 2u);
  }
}

TEST_F(TrainingOfTheStore, RunsTimedPassesAsItsSettingsSay) {
  Key(u"\\Config").SetNumber(u"Debug", 1);
  Key(u"\\Config").SetNumber(u"pfinitialwait", 0);
  // The changes add up, for each updates the same row: the third case still has the select_pf of
  // the second. Its 71,643 minutes are 4,298,580,000 milliseconds, which 32 bits would wrap to
  // 3,612,704, a value that passes the minimum unnoticed. The last shows that any number but zero
  // means enabled.
  const std::pair<const char*, const char*> kCases[] = {
      {"enabled = 0", "interval[3600000], enabled[0]"},
      {"enabled = 1, select_pf = 2, timeout = -5", "interval[3600000], enabled[0]"},
      {"timeout = 71643", "interval[4294967294], enabled[0]"},
      {"enabled = 5, select_pf = 1, timeout = 180", "interval[10800000], enabled[1]"},
  };
  for (const auto& [change, line] : kCases) {
    Configure(std::string("UPDATE pf_config SET ") + change);
    const RunningTask task(TaskOf(kStore));
    WaitForLine(TaskOf(kStore), "Process: entering wait state");
    EXPECT_THAT(LogOf(TaskOf(kStore)), HasSubstr(line));
    // A pass creates this folder and nothing here removes it, so the one case with timed passes
    // has to be the last.
    EXPECT_EQ(fs::exists(PathOf("public/.Spam filter.This is spam.Processed")), std::string(line).ends_with("[1]"));
  }
}

TEST_F(TrainingOfTheStore, ARefreshThatMeetsLockedSettingsIsNotForgotten) {
  TrainingFolders folders(kStore);
  Configure("INSERT INTO domain_list (entry) VALUES ('ours.example')");
  {
    const com::Ptr<_Connection> holder = ado::OpenConfiguration();
    // Unlike an immediate transaction this shuts out readers too, so the settings query itself
    // fails.
    holder->Execute(u"BEGIN EXCLUSIVE");
    Refresh();
    folders.Pass();
    EXPECT_THAT(folders.Log(), HasSubstr("RefreshContext: failed to execute query"));
  }
  folders.Put(kNewsletter, "To: bob@ours.example, news@example.com\n\ntext\n");
  folders.Pass();
  EXPECT_THAT(RowsOf(u"whitelist"), ElementsAre("0 news@example.com"));
}

TEST_F(TrainingOfTheStore, ReachesItsFoldersByTheFileFormToo) {
  Key(u"\\Tasks\\folderscan").SetNumber(u"UrlType", 1);
  Key(u"\\Tasks\\folderscan").SetText(u"SMTPDomain", u"example.com");
  TrainingFolders folders(kStore);
  folders.Put(kHam, MailOf(GoodText(1)));
  folders.Pass();
  EXPECT_EQ(folders.Processed(kHam), 1u);
}

TEST_P(Training, LeavesNothingBehindAFailedStart) {
  // Without this file the folder names cannot be loaded, and Init raises.
  fs::remove(PathOf("m_folderscan.strings"));
  const RunningTask task(TaskOf(GetParam()));
  EXPECT_EQ(task.start_result(), E_FAIL);
  EXPECT_THAT(LogOf(TaskOf(GetParam())), HasSubstr("Init: failed to initialize ZOR"));
  // No event may be left to signal, as the half-started task has been destroyed.
  EXPECT_FALSE(RequestPass(GetParam()));
  const sys::Module plug_in = sys::Module::Load(TaskOf(GetParam()).name);
  // The null task variable is checked before the stop event is touched, so passing null for both
  // gives a plain error code.
  EXPECT_EQ(plug_in.Find<decltype(ProcessMain)>("ProcessMain")(nullptr, nullptr), taskhost::kNoTaskVariable);
}

}  // namespace
