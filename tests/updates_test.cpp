// Updates reach the running filters, and their mails the administrator.
#include <gmock/gmock.h>

#include <random>

#include "common/blocklist/testing/records.h"
#include "outside/scoring/scoring_testing.h"
#include "outside/spamcore/testing/training.h"
#include "outside/taskhost/task.h"
#include "platform/ado/open_file.h"
#include "platform/system/service.h"
#include "platform/testing/files.h"
#include "platform/testing/measure.h"
#include "platform/testing/occurrences.h"
#include "platform/text/convert.h"
#include "tests/served_suite.h"
#include "update/engineupdate/engineupdate.h"
#include "update/testing/tasks.h"
#include "update/testing/update_server.h"

namespace {

using namespace spamcore_testing;
using namespace update_testing;
using blocklist_testing::Record;
using suite_testing::IsTagged;
using suite_testing::ServedSuite;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing_support::ScriptedWebServer;

// Publishes lists, tokens, rules and patches on local servers and checks that the tasks of the
// task host fetch them, that the running filter works with them and that the administrator gets
// his mail. As each task checks when it starts, a test publishes something, restarts the task host
// and then delivers mail until the filter catches it. Where the order matters, the helpers wait
// for the state of the host before the next step. Other tests lock the settings, kill the host or
// let a server keep silent, and then look at the logs and files left behind.
class UpdatesTest : public testing::Test {
 protected:
  // A static helper, so that the waits below can ask for it without a capture.
  static DWORD HostState() {
    sys::ServiceStatus status;
    sys::QueryServiceStatus(taskhost::kService, &status);
    return status.state;
  }
  // A host that is just ending keeps the next one out for a moment.
  static void StartTasks() {
    // The comma drops the result of the start and lets the state decide, so a failed attempt is
    // simply repeated.
    ASSERT_TRUE(
        ServedSuite::Within([] { return sys::StartService(taskhost::kService), HostState() == SERVICE_RUNNING; }));
  }
  // Each task checks at its start.
  static void RestartTasks() {
    // The stop is sent only once the host is running. The wait for the stopped state then makes
    // sure that a new host is started and the old one not mistaken for it.
    ASSERT_TRUE(ServedSuite::Within([] { return HostState() == SERVICE_RUNNING; }));
    sys::ControlService(taskhost::kService, SERVICE_CONTROL_STOP);
    ASSERT_TRUE(ServedSuite::Within([] { return HostState() == SERVICE_STOPPED; }));
    StartTasks();
  }

  // The address goes into the SQL text as it is, so it must not contain a single quote.
  static void FetchRulesFrom(const std::string& url) {
    Configure("REPLACE INTO antispam2_spamscore VALUES ('livefeed', '" + url + "')");
    Configure("UPDATE au_profiles SET enabled = 1 WHERE Id = 'spamscore'");
  }

  // Delivers a new mail at every call, so a wait around it sends several.
  bool Catches(const std::string& text) const { return IsTagged(suite_.Deliver({.body = text + "\r\n"})); }

  // Declared before the update server, so the installation is there first and goes last.
  ServedSuite suite_;
  UpdateServer server_;
};

TEST_F(UpdatesTest, TasksThatFindTheSettingsLockedComeUpAfterwards) {
  suite_.LogAll();
  com::Ptr<_Connection> holder = ado::OpenConfiguration();
  // Holds the lock over the whole settings database, so the tasks cannot read their settings while
  // `holder` lives.
  holder->Execute(u"BEGIN EXCLUSIVE");
  // Counts how often a task's name stands in the task host's log. The log goes on growing, so a
  // first start needs one mention and the restart a second.
  const auto have_met_the_lock = [](size_t times) {
    const auto has = [&](const char* task) {
      return ServedSuite::Within(
          [&] { return testing_support::Occurrences(ServedSuite::Log("taskhost"), task) >= times; });
    };
    return has("phishupdate") && has("spamupdate") && has("patchcheck") && has("engineupdate");
  };
  StartTasks();
  EXPECT_TRUE(have_met_the_lock(1));
  RestartTasks();  // the wait does not keep them from stopping
  EXPECT_TRUE(have_met_the_lock(2));
  // Closing the connection ends the transaction and with it the lock, and the waiting tasks go on.
  holder.Reset();

  for (const Task& task : {kPhishUpdate, kSpamUpdate, kPatchCheck}) WaitForLine(task, "Update disabled");
  WaitForLine(kEngineUpdate, "skipped [not enabled]");
  // Waiting for the settings must not have been taken for a failure of the task.
  EXPECT_THAT(ServedSuite::Log("taskhost"), Not(HasSubstr("does not run")));
}

TEST_F(UpdatesTest, ANewInstallationsTasksRunAndDoNothing) {
  std::atomic<bool> is_asked = false;
  // Any request at all sets the flag; what is asked for does not matter.
  const ScriptedWebServer watch([&](const std::string&, testing_support::LineSocket&) { is_asked = true; });
  // Both the update server and the patch list lead to the watching server, so a task that asks for
  // something in spite of its settings is noticed.
  UseServer(watch.port());
  Key(u"\\Config").SetText(u"PatchListUrl", text::FromUtf8(watch.Url()));
  suite_.LogAll();
  suite_.Start();
  for (const Task& task : {kPhishUpdate, kSpamUpdate, kPatchCheck}) WaitForLine(task, "Update disabled");
  WaitForLine(kEngineUpdate, "skipped [not enabled]");
  // Stopped before the flag is read, so no late request can slip past the check.
  suite_.Stop();
  EXPECT_FALSE(is_asked);
  EXPECT_EQ(ServedSuite::Log("taskhost").find("error"), std::string::npos);
  EXPECT_THAT(TakeSubmittedMails(), IsEmpty());
  EXPECT_THAT(suite_.service().Output(), Not(testing::ContainsRegex("Attendant|task|update")));
}

TEST_F(UpdatesTest, AFullPhishingListAndItsRevisionsReachTheRunningFilter) {
  Configure("UPDATE edt SET phishcheck = 1, blocklist = 1");
  Configure("UPDATE au_profiles SET enabled = 1 WHERE Id = 'phishupdate'");
  UseServer(server_.port());
  // At first there is no list to fetch, so the first link must not be caught.
  server_.PublishNumber("0");
  suite_.Start();
  EXPECT_FALSE(Catches("http://one.example.net/login"));

  const std::string first = Record("one.example.net", "/login");
  // The full list has the number 100, and the revisions published below go on from there.
  server_.PublishFullList(100, first);
  RestartTasks();
  EXPECT_TRUE(suite_.Within([&] { return Catches("http://one.example.net/login"); }));
  EXPECT_FALSE(Catches("http://two.example.net/login"));

  // The first entry's key followed by a tab and nothing else takes that entry out of the list
  // again.
  server_.PublishRevision(101, first.substr(0, first.find('\t')) + "\t\n");
  server_.PublishRevision(102, Record("two.example.net", "/login"));
  // One restart has to bring both revisions, 101 and 102.
  RestartTasks();
  // Waited for first, since it comes with the later revision. The removal in 101 is then in force
  // too and needs no wait.
  EXPECT_TRUE(suite_.Within([&] { return Catches("http://two.example.net/login"); }));
  EXPECT_FALSE(Catches("http://one.example.net/login"));
}

TEST_F(UpdatesTest, PublishedTokensTeachTheBayesianFilterAndAreFetchedOnce) {
  SwitchUpdatesOn();
  Configure("UPDATE au_profiles SET enablenotifyonsuccess = 1 WHERE Id = 'bayesian'");
  Configure("UPDATE antispam2_spamfilter SET enable = 1");
  Configure("UPDATE edt SET spamscore = 0");  // which knows such spam untaught
  // Only good mail is taught here, so what the filter knows of spam can come from the published
  // tokens alone.
  ASSERT_EQ(Teach(Files().good, Texts(GoodText, 100)), S_OK);
  suite_.Start();
  EXPECT_FALSE(Catches(SpamText(1000)));

  server_.PublishTokens(ForeignTokens(Texts(SpamText, 100)));
  UseServer(server_.port());
  RestartTasks();
  // The success notice was switched on above, so its arrival shows that the update is finished.
  const std::string mail = suite_.Receive(kAdministrator);
  EXPECT_THAT(mail, HasSubstr("\nSubject: The spam tokens have been updated\r\n"));
  EXPECT_TRUE(suite_.Within([&] { return Catches(SpamText(1000)); }));
  EXPECT_FALSE(Catches(GoodText(1000)));

  // With the archive gone, a second download would fail. The task still has to find its files up
  // to date.
  sys::DeleteFile(server_.folder() + "/quillon/spam.zip");
  RestartTasks();
  WaitForLine(kSpamUpdate, "Local files already up to date");
}

TEST_F(UpdatesTest, NewRulesReachTheRunningFilterAndBadOnesLeaveTheOldAtWork) {
  // Asks the database anew each time. A row that has the version means that the task has recorded
  // the update.
  const auto has_version = [&](const char16_t* version) {
    return suite_.Within([&] {
      return !suite_.Connect()
                  ->Execute(u"SELECT * FROM au_profiles WHERE currentversion = '" + std::u16string(version) + u"'")
                  ->Eof();
    });
  };
  const scoring_testing::RuleServer rules;
  Configure("UPDATE edt SET spamscore = 1");
  Configure(std::string("UPDATE administrator SET Object_ID = '") + kAdministrator + "'");
  // A single failure is enough for a mail to the administrator.
  Configure("UPDATE au_settings SET consec_failures = 1");
  // Shortens the pauses of the task, which would otherwise hold up the test.
  Key(taskhost::kTasksKey + std::u16string(u"\\engineupdate")).SetNumber(taskhost::kTickValue, 100);
  suite_.Start();
  EXPECT_FALSE(Catches("watches"));

  // The first line of the file is its version, and each line after it is a rule.
  rules.PublishRules("sc12.rules", "one\nWATCHES 90 text watches\n");
  FetchRulesFrom(rules.livefeed());
  RestartTasks();
  EXPECT_TRUE(has_version(u"one"));
  // No wait here: once the version is recorded, the filter must already be using the rules.
  EXPECT_TRUE(Catches("watches"));

  rules.PublishRules("sc12.rules", "two\nCLOCKS 90 text (clocks\n");
  EXPECT_TRUE(engineupdate::TriggerUpdate());
  const std::string mail = suite_.Receive(kAdministrator);
  EXPECT_THAT(mail, HasSubstr("\nSubject: The scoring rules could not be loaded\r\n"));
  EXPECT_THAT(ServedSuite::Log("scoring"), HasSubstr("sc12.rules, line 2"));
  // The rules of version one stay at work, as the whole new file was refused.
  EXPECT_TRUE(Catches("watches"));

  // A good file replaces all the rules before it, so "clocks" is caught now and "watches" no
  // longer.
  rules.PublishRules("sc12.rules", "three\nCLOCKS 90 text clocks\n");
  EXPECT_TRUE(engineupdate::TriggerUpdate());
  EXPECT_TRUE(has_version(u"three"));
  EXPECT_TRUE(Catches("clocks"));
  EXPECT_FALSE(Catches("watches"));
}

TEST_F(UpdatesTest, RulesFetchedByAKilledTaskHostStillArrive) {
  const scoring_testing::RuleServer rules;
  constexpr char kRules[] = "one\nWATCHES 90 text watches\n";
  rules.PublishRules("sc12.rules", kRules);
  Configure("UPDATE edt SET spamscore = 1");
  FetchRulesFrom(rules.livefeed());
  const sys::RegKey task = Key(taskhost::kTasksKey + std::u16string(u"\\engineupdate"));
  task.SetNumber(taskhost::kTickValue, 3'600'000);  // it pauses between fetching and telling
  StartTasks();
  // The file must be there in full before the kill, so that the host dies after fetching and
  // before telling anyone.
  ASSERT_TRUE(suite_.Within([&] { return FileOf("spamscore/updates/sc12.rules") == kRules; }));
  // The kill is repeated until no process is left, which also gets one that was just being
  // started.
  ASSERT_TRUE(suite_.Within([&] { return testing_support::KillServicesOf(suite_.folder()), suite_.Hosts().empty(); }));

  // Without the short pause the new task host would wait for an hour as well.
  task.SetNumber(taskhost::kTickValue, 100);
  suite_.Start();
  EXPECT_TRUE(suite_.Within([&] { return Catches("watches"); }));
}

TEST_F(UpdatesTest, AnnouncedPatchesAreMailedAlsoWhenAnotherTaskCannotStart) {
  SwitchUpdatesOn();
  // Without its profile this task cannot start, and the patch check beside it must not suffer from
  // that.
  Configure("DELETE FROM au_profiles WHERE Id = 'phishupdate'");
  server_.PublishPatches(R"(<?xml version="1.0" encoding="UTF-8"?>
    <patches>
      <patch>
        <patchnameid>Größe 1</patchnameid>
        <patchcreationdate>2026-12-01</patchcreationdate>
        <patchlink>https://updates.example.com/quillon/patch-1.tar.gz</patchlink>
        <lastbuild>1000000</lastbuild>
      </patch>
    </patches>)");
  suite_.Start();
  // The mail is sent as UTF-8 in quoted-printable form, where ö becomes =C3=B6 and ß becomes
  // =C3=9F.
  EXPECT_THAT(suite_.Receive(kAdministrator),
              testing::AllOf(HasSubstr("\nSubject: Patches for Quillon are available\r\n"),
                             HasSubstr("charset=\"utf-8\""), HasSubstr("\nPatch: Gr=C3=B6=C3=9Fe 1\r\n")));
  EXPECT_TRUE(suite_.Within([] { return ServedSuite::Log("taskhost").find("phishupdate") != std::string::npos; }));
}

TEST_F(UpdatesTest, CtrlCEndsTasksThatWaitForASilentServer) {
  // Atomic and declared before the servers, because their handlers raise it from other threads.
  std::atomic<int> waiting = 0;
  const auto keep_silent = [&](const std::string& request, testing_support::LineSocket& client) {
    ++waiting;
    ScriptedWebServer::KeepSilent(request, client);
  };
  // One server for each of the four tasks, so that the count shows whether all of them have asked.
  const ScriptedWebServer lists(keep_silent), tokens(keep_silent), patches(keep_silent), rules(keep_silent);
  SwitchUpdatesOn();
  FetchRulesFrom(rules.Url());
  UseServer(tokens.port());
  Configure("INSERT INTO au_servers (server, port, type, preferred) VALUES ('127.0.0.1', " +
            std::to_string(lists.port()) + ", 0, 1)");
  Key(u"\\Config").SetText(u"PatchListUrl", text::FromUtf8(patches.Url()));
  suite_.Start();
  // Once it is 4, every task is in the middle of a request, and the stop has to interrupt them
  // all.
  EXPECT_TRUE(suite_.Within([&] { return waiting == 4; }));
  suite_.Stop();
  // The tasks must have ended by themselves, which their last log lines confirm.
  EXPECT_THAT(suite_.service().Output(), Not(HasSubstr("killed")));
  for (const Task& task : {kPhishUpdate, kSpamUpdate, kPatchCheck}) EXPECT_THAT(LogOf(task), HasSubstr("*** Ending"));
  EXPECT_THAT(LogOf(kEngineUpdate), HasSubstr("Ending update thread"));
}

TEST_F(UpdatesTest, AKilledTaskHostLeavesWholeFilesAndLosesNoUpdate) {
  SwitchUpdatesOn();
  UseServer(server_.port());
  std::string lines;
  // Makes 20,000 lines, about 1.3 million bytes in all, so that writing the list takes long enough
  // for a kill to fall into it.
  for (int i = 0; i < 20'000; ++i) lines += std::to_string(i) + "\t" + std::string(60, 'x') + "\n";
  const auto files = [] { return std::array{FileOf("Data/blocklist.txt"), FileOf("Data/spam.tok")}; };
  std::minstd_rand random(std::random_device{}());
  // In milliseconds, the span within which the kill may come; it grows with the checks measured
  // below.
  double longest = 50;
  for (DWORD round = 1; round <= 12; ++round) {
    // A higher number in each round, from 100 to 1200, so there is always something new to fetch.
    server_.PublishFullList(100 * round, lines);
    server_.PublishTokens(ForeignTokens(Texts(SpamText, 50)));
    const auto before = files();
    StartTasks();
    // Waits for a random time below `longest`, in the first round between 0 and 49,999
    // microseconds, so the kills hit different steps of the update.
    usleep(random() % DWORD(1000 * longest));
    ASSERT_TRUE(
        suite_.Within([&] { return testing_support::KillServicesOf(suite_.folder()), suite_.Hosts().empty(); }));
    const auto killed = files();

    // Repeats the interrupted check in full. If it takes longer than any before, later kills may
    // come later too.
    longest = std::max(longest, testing_support::Milliseconds([] { CheckOnce(kPhishUpdate); }));
    CheckOnce(kSpamUpdate);
    const auto after = files();
    for (size_t i = 0; i < after.size(); ++i) {
      // An update cut short by the kill must not be taken for done: after the next check the file
      // has to be new.
      EXPECT_TRUE(after[i] != before[i]) << round << " " << i;
      // Right after the kill, each file is either wholly the old one or wholly the new one, never
      // a part of it.
      EXPECT_TRUE(killed[i] == before[i] || killed[i] == after[i]) << round << " " << i;
    }
  }
}

}  // namespace
