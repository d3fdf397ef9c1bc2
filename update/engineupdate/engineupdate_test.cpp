// Tests of the task that updates the scoring engine's rules.
#include "update/engineupdate/engineupdate.h"

#include <gmock/gmock.h>

#include "modules/scorvane/shared/update_context.h"
#include "outside/cryptolib/cryptolib.h"
#include "outside/scoring/scoring_testing.h"
#include "outside/taskhost/task.h"
#include "platform/ado/open_file.h"
#include "platform/system/loader.h"
#include "platform/testing/proxy_server.h"
#include "platform/text/convert.h"
#include "scanhost/testing/program_installation.h"
#include "update/testing/tasks.h"

namespace engineupdate {
namespace {

using namespace update_testing;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing_support::ProxyServer;
using testing_support::ScriptedWebServer;

// The first line is the version that the tests look for in Offered(), the second is a rule.
constexpr char kRules[] = "second\nLOANS 90 text loans\n";

// Gives each test an installation, a rule server and the module's event. The long interval keeps
// scheduled updates out of the way, so that updates come from TriggerUpdate unless a test changes
// that. Settings changed while the task runs need a Refresh() before it reloads them.
class EngineUpdateTest : public testing::Test, protected scanhost_testing::ProgramInstallation {
 protected:
  EngineUpdateTest() {
    SwitchUpdatesOn();
    SetProfile("interval = 1000000, enablenotifyonsuccess = 1");
    // With a threshold of 1 each failure is due for a mail, as n % 1 is 0.
    Configure("UPDATE au_settings SET consec_failures = 1");
    SetAddress(server_.livefeed());
  }

  // The values go into the SQL as they stand, so a text needs its own quotes.
  static void SetProfile(const std::string& values) {
    Configure("UPDATE au_profiles SET " + values + " WHERE Id = 'spamscore'");
  }
  static void SetAddress(const std::string& url) {
    Configure("REPLACE INTO antispam2_spamscore VALUES ('livefeed', '" + url + "')");
  }
  // Opens the file anew for each call and so reads what the task has stored, not what it holds in
  // memory.
  static std::string Profile(const char16_t* column) {
    const com::Ptr<_Connection> database = ado::OpenFile(PathOf(sys::kConfigDatabase));
    return text::ToUtf8(database->Execute(u"SELECT * FROM au_profiles WHERE Id = 'spamscore'")->Field(column).Text());
  }
  // Counts occurrences, not lines; the search goes on one character after each hit.
  static size_t Count(const std::string& line) {
    const std::string log = LogOf(kEngineUpdate);
    size_t count = 0;
    for (size_t at = 0; (at = log.find(line, at)) != log.npos; ++at) ++count;
    return count;
  }
  // The thread writes this line once at its start and once after each update. In the log of a
  // single start, more than count lines therefore mean that count updates have ended.
  static void AwaitUpdates(size_t count) {
    ASSERT_TRUE(Within([&] { return Count("SetUpdateRunning (false)") > count; })) << LogOf(kEngineUpdate);
  }
  // The mails that come of it.
  static std::vector<std::string> Update() {
    // Without an earlier update this is 0, and the wait is for a second "false" line: the first is
    // from the start, the second from this update.
    const size_t before = Count("SetUpdateRunning (true)");
    EXPECT_TRUE(TriggerUpdate());
    AwaitUpdates(before + 1);
    return TakeSubmittedMails();
  }
  std::string Offered() const { return scorvane::ReadUpdateContextFile(PathOf("spamscore/updates"))[11]; }

  scoring_testing::RuleServer server_;
  // The test takes the module's place: HandOver sets this event, and Take() tells whether it was
  // set and uses it up.
  const std::unique_ptr<sys::NamedEvent> module_event_ = scorvane::CreateUpdateEvent();
};

TEST_F(EngineUpdateTest, SwitchedOffItUpdatesOnlyOnRequest) {
  // No task holds the named event yet, so there is nothing to set.
  EXPECT_FALSE(TriggerUpdate());
  server_.PublishRules("sc12.rules", kRules);
  const RunningTask task(kEngineUpdate);
  WaitForLine(kEngineUpdate, "Enabled: no");
  EXPECT_EQ(Profile(u"lastsuccessfuldownload"), "0");

  // A "%" in the mail would be a placeholder that was not filled in.
  EXPECT_THAT(Update(), ElementsAre(AllOf(HasSubstr("have been updated"), Not(HasSubstr("%")))));
  EXPECT_TRUE(module_event_->Take());
  EXPECT_EQ(Offered(), "second");
  // File times count steps of 100 ns from 1601, so 1 << 56 lies in 1829: far above the 0 from
  // before and far below a present time.
  EXPECT_GT(std::stoll(Profile(u"lastsuccessfuldownload")), 1LL << 56);
  // The server has nothing newer now, so there is neither a mail nor a nudge for the module.
  EXPECT_THAT(Update(), IsEmpty());
  EXPECT_FALSE(module_event_->Take());
}

TEST_F(EngineUpdateTest, ARefreshSwitchesItOnAndOffAlsoWhenItIsNeverIdle) {
  server_.PublishRules("sc12.rules", kRules);
  // The two bytes are a "ü" in UTF-8: the folder has to be made and used under a name outside
  // ASCII.
  SetProfile("localpath = '" + PathOf("ne\xC3\xBC/rules") + "'");
  const RunningTask task(kEngineUpdate);
  EXPECT_EQ(Profile(u"currentversion"), "n/a");
  // With interval 0 updates follow one another without a request, so the settings have to be
  // checked before an update and not just on a quiet tick.
  SetProfile("enabled = 1, interval = 0");
  Refresh();
  AwaitUpdates(3);
  EXPECT_EQ(FileOf("ne\xC3\xBC/rules/sc12.rules"), kRules);
  // A 2 counts as switched off.
  SetProfile("enabled = 2");
  Refresh();
  WaitForLine(kEngineUpdate, "AutoUpdating State: Disabled");
}

TEST_F(EngineUpdateTest, ARefreshThatMeetsLockedSettingsIsNotForgotten) {
  const RunningTask task(kEngineUpdate);
  SetProfile("enabled = 1");
  {
    const com::Ptr<_Connection> holder = ado::OpenConfiguration();
    // The exclusive transaction keeps the task from reading its settings. It ends with the
    // connection at the end of the block, and the next tick must then reload without a second
    // Refresh().
    holder->Execute(u"BEGIN EXCLUSIVE");
    Refresh();
    WaitForLine(kEngineUpdate, "General exception caught while reloading config");
  }
  WaitForLine(kEngineUpdate, "AutoUpdating State: Enabled");
}

// With a threshold of 3, the missing rules are failure 1. The good rules neither send a mail nor
// reset the count. The broken rules are failures 2 and 3, and 3 % 3 is 0, so the last one gives
// the mail.
TEST_F(EngineUpdateTest, EverySoManyFailuresGiveAMailWhateverLiesBetween) {
  Configure("UPDATE au_settings SET consec_failures = 3");
  SetProfile("enablenotifyonsuccess = 0");
  const RunningTask task(kEngineUpdate);
  EXPECT_THAT(Update(), IsEmpty());
  EXPECT_EQ(Profile(u"lastattemptresult"), "1");
  server_.PublishRules("sc12.rules", kRules);
  EXPECT_THAT(Update(), IsEmpty());
  // The open parenthesis makes the rule unusable, so it arrives but cannot be loaded.
  server_.PublishRules("sc12.rules", "third\nLOANS 90 text (loans\n");
  EXPECT_THAT(Update(), IsEmpty());
  EXPECT_THAT(Update(), ElementsAre(HasSubstr("could not be loaded")));
  // The rules that failed must not have replaced the last good ones.
  EXPECT_EQ(FileOf("spamscore/updates/sc12.rules"), kRules);

  server_.Stop();
  // A 0 is raised to 1, so the next failure gives a mail at once.
  Configure("UPDATE au_settings SET consec_failures = 0");
  Refresh();
  EXPECT_THAT(Update(), ElementsAre(HasSubstr("could not be downloaded")));
  SetProfile("enablenotifyonfail = 0");
  Refresh();
  EXPECT_THAT(Update(), IsEmpty());
}

TEST_F(EngineUpdateTest, ACheckThatFindsNothingNewerEndsAFailedDownloadAndNoOtherFailure) {
  const RunningTask task(kEngineUpdate);
  server_.PublishRules("sc12.rules", kRules);
  Update();
  // A failed download leaves 1, and this alone is cleared when the server answers that nothing is
  // newer.
  for (const auto& [before, after] : {std::pair("1", "0"), {"2", "2"}, {"-1", "-1"}}) {
    SetProfile(std::string("lastattemptresult = ") + before);
    Update();
    EXPECT_EQ(Profile(u"lastattemptresult"), after);
  }
}

TEST_F(EngineUpdateTest, RulesOfWhichTheModuleCouldNotBeToldAreHandedOverLater) {
  server_.PublishRules("sc12.rules", kRules);
  const std::string obstacle = PathOf(std::string("spamscore/updates/") + scorvane::kUpdateContextFile);
  {
    const RunningTask task(kEngineUpdate);
    // A folder with the context file's name makes writing that file fail, although the rules
    // themselves have arrived.
    sys::MakeFolder(obstacle);
    EXPECT_THAT(Update(), ElementsAre(HasSubstr("could not be loaded")));
    EXPECT_FALSE(module_event_->Take());
  }
  sys::RemoveFolder(obstacle);
  const RunningTask task(kEngineUpdate);
  // The server has nothing newer this time; the module is told because the context file does not
  // match the rules in the folder.
  Update();
  EXPECT_TRUE(module_event_->Take());
  EXPECT_EQ(Offered(), "second");
}

TEST_F(EngineUpdateTest, WithoutDebugItsLogHasTheFailuresAndNothingElse) {
  Key(u"\\Config").SetNumber(u"Debug", 0);
  server_.PublishRules("sc12.rules", kRules);
  // Without an address the mail fails as well, which gives the second failure to look for.
  Configure("UPDATE administrator SET Object_ID = ''");
  {
    const RunningTask task(kEngineUpdate);
    sys::MakeFolder(PathOf(std::string("spamscore/updates/") + scorvane::kUpdateContextFile));
    // Update() would wait for lines that are not written without Debug, so the test waits for the
    // failures themselves.
    TriggerUpdate();
    WaitForLine(kEngineUpdate, "Failed to create update context file in " + PathOf("spamscore/updates"));
    WaitForLine(kEngineUpdate, "No administrator address is set");
  }
  // Ordinary lines such as "Update thread initialized" must be absent.
  EXPECT_THAT(LogOf(kEngineUpdate), Not(HasSubstr("thread")));
}

TEST_F(EngineUpdateTest, AHeldLockFileCostsOneUpdate) {
  server_.PublishRules("sc12.rules", kRules);
  const RunningTask task(kEngineUpdate);
  sys::File lock;
  // The task asks for this file unshared, so a handle held by the test is enough to turn it away.
  ASSERT_TRUE(lock.Open(PathOf("spamscore/engupd.lock"), {.disposition = sys::Disposition::kOpenAlways}));
  EXPECT_THAT(Update(), IsEmpty());
  EXPECT_EQ(Count("Cannot lock download process"), 1u);
  EXPECT_FALSE(IsUpdateInProgress());
  lock.Close();
  Update();
  EXPECT_EQ(Offered(), "second");
}

TEST_F(EngineUpdateTest, ItGoesThroughTheProxyAndLogsNoPassword) {
  const ProxyServer proxy;
  char16_t stored[250];
  DWORD size = std::size(stored);
  // The password is stored encrypted under the key with which the task decrypts it.
  SimpleEncryptW(cryptolib::ProxyPasswordKey().c_str(), text::FromUtf8(proxy.kPassword).c_str(), stored, &size);
  server_.PublishRules("sc12.rules", kRules);
  SetAddress("http://ann:hidden@" + server_.livefeed().substr(7));
  const RunningTask task(kEngineUpdate);
  // The proxy is set after the start, so it can reach the engine through the refresh alone.
  Configure(
      text::Format("UPDATE proxy_settings SET proxy_enabled = 1, proxy_address = '127.0.0.1', proxy_port = %d, "
                   "use_credentials = 1, proxy_username = '%s', proxy_password = '%S'",
                   proxy.port(), proxy.kUser, stored));
  Refresh();
  Update();
  EXPECT_EQ(Offered(), "second");
  EXPECT_THAT(proxy.Log(), HasSubstr("/sc12.rules"));
  EXPECT_THAT(testing_support::FilesIn(sys::LogFolder()), Each(Not(testing::ContainsRegex("hidden|proxy-secret"))));
}

TEST_F(EngineUpdateTest, AProxyOfItsOwnCountsBeforeAndAfterARefreshWhateverTheOtherUpdatesUse) {
  std::atomic<bool> is_asked = false;
  const ScriptedWebServer own([&](const std::string& request, testing_support::LineSocket&) {
    // A client names the full address in its GET line when it talks to a proxy, so this match
    // shows that the request was meant for one.
    is_asked = request.starts_with("GET " + server_.livefeed());
  });
  Configure("REPLACE INTO antispam2_spamscore VALUES ('proxy_host', '" + own.address() + "')");
  server_.PublishRules("sc12.rules", kRules);
  const RunningTask task(kEngineUpdate);
  for (const char* others : {"proxy_enabled = 0", "proxy_enabled = 1, proxy_address = '127.0.0.1', proxy_port = 9"}) {
    Update();
    // The exchange also clears the flag, so the next check needs a new request.
    EXPECT_TRUE(is_asked.exchange(false));
    Configure(std::string("UPDATE proxy_settings SET ") + others);
    Refresh();
    Update();
    EXPECT_TRUE(is_asked.exchange(false)) << others;
  }
  // The scripted proxy hands out no rules, so nothing may have been offered to the module.
  EXPECT_EQ(Offered(), "");
}

TEST_F(EngineUpdateTest, AStopEndsTheWaitForASilentServerAndCountsAsNoFailure) {
  sys::Event is_asked(true);
  const ScriptedWebServer silent([&](const std::string& request, testing_support::LineSocket& client) {
    is_asked.Set();
    ScriptedWebServer::KeepSilent(request, client);
  });
  SetAddress(silent.Url());
  // The long timeout leaves the stop as what ends the wait.
  Configure("REPLACE INTO antispam2_spamscore VALUES ('sntimeout', '3600')");
  SetProfile("enabled = 1");
  {
    const RunningTask task(kEngineUpdate);
    sys::WaitFor(is_asked);
    EXPECT_TRUE(IsUpdateInProgress());
    WaitForLine(kEngineUpdate, "Update is underway");
  }
  EXPECT_FALSE(IsUpdateInProgress());
  EXPECT_THAT(TakeSubmittedMails(), IsEmpty());
  // A stopped update writes no result, so the value from before is still there.
  EXPECT_EQ(Profile(u"lastattemptresult"), "-1");
}

TEST_F(EngineUpdateTest, AColumnThatCannotBeWrittenIsLoggedAndTheUpdateGoesOn) {
  server_.PublishRules("sc12.rules", kRules);
  const RunningTask task(kEngineUpdate);
  // Without its row no column can be written. The task goes on with the profile that it read at
  // the start, as no Refresh() follows.
  Configure("DELETE FROM au_profiles");
  Update();
  EXPECT_EQ(Count("lastsuccessfuldownload was not written"), 1u);
  EXPECT_EQ(Offered(), "second");
}

TEST_F(EngineUpdateTest, WithoutItsDatabaseItDoesNotStart) {
  Key(u"\\Config").SetNumber(u"Debug", 0);
  sys::DeleteFile(PathOf(sys::kConfigDatabase));
  // The plug-in is loaded directly, so that the test sees the codes a host would get.
  const sys::Module plug_in = sys::Module::Load("engineupdate");
  void* task = nullptr;
  EXPECT_EQ(plug_in.Find<decltype(ProcessInit)>("ProcessInit")(&task, u"", u"", u""), E_FAIL);
  EXPECT_THAT(LogOf(kEngineUpdate), HasSubstr("OpenDbConnection"));
  sys::Event stop(true);
  // The failed start left the pointer null, which is told apart from a missing variable in the
  // next call.
  EXPECT_EQ(plug_in.Find<decltype(ProcessMain)>("ProcessMain")(&stop, &task), taskhost::kNoTask);
  EXPECT_EQ(plug_in.Find<decltype(ProcessMain)>("ProcessMain")(&stop, nullptr), taskhost::kNoTaskVariable);
}

}  // namespace
}  // namespace engineupdate
