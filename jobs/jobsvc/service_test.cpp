// Tests of the service that runs the jobs: its timers, its requests and its installation.
#include "jobs/jobsvc/service.h"

#include <random>

#include "jobs/jobsvc/timers.h"
#include "jobs/testing/group.h"
#include "platform/system/named_event.h"
#include "platform/testing/clock.h"
#include "platform/testing/occurrences.h"

namespace {

using namespace jobs;
using namespace jobs_testing;
using namespace testing;

TEST(Timers, Periods) {
  const struct {
    LONG upload, download, merge;
    std::array<DWORD, kChains> seconds;  // 0 for no timer
  } kCases[] = {
      {24, 12, 30, {86415, 43235, 1805}},
      {6, 6, 1, {21635, 21615, 65}},
      {0, -1, 0, {0, 0, 0}},
      {1194, 0x7FFFFFFF, 0x7FFFFFFF, {4233600, 4233600, 4233600}},
  };
  for (const auto& [upload, download, merge, seconds] : kCases) {
    for (const Chain chain : {kUpload, kDownload, kMerge}) {
      EXPECT_EQ(PeriodMilliseconds(chain, {true, upload, download, merge}).value_or(0), seconds[chain] * 1000)
          << upload;
    }
  }
}

// A master that is its own slave, with the service in the test's process and under its clock.
class TimedService : public Test {
 protected:
  TimedService() {
    server_.BecomeMaster("self");
    server_.BecomeSlave(server_.address(), "self");
    server_.Set("upload_period_hrs = 1, merge_period_mins = 70, download_period_hrs = 2");
    clock_.emplace(sys::Now());
    service_.emplace([] { EXPECT_EQ(QLS_TransferService_Main(), 0u); });
    EXPECT_TRUE(server_.Within([&] { return server_.StateOf(kService) == SERVICE_RUNNING; }));
  }
  ~TimedService() override { Control(SERVICE_CONTROL_STOP); }

  void Control(DWORD control) { EXPECT_EQ(sys::ControlService(kService, control), 0u); }
  void PassMinutes(DWORD minutes) { clock_->Sleep(minutes * 60'000); }
  size_t Times(const std::string& log, const std::string& text) const {
    return testing_support::Occurrences(server_.LogOf(log), text);
  }
  void Await(const std::string& log, const std::string& text, size_t times) const {
    EXPECT_TRUE(server_.Within([&] { return Times(log, text) >= times; })) << text << server_.LogOf(log);
  }
  // The service has then taken the requests before it.
  void Refresh() {
    const size_t before = Times("jobsvc", "SVC_EV_MERGETIMER");
    Control(SERVICE_CONTROL_REFRESH);
    Await("jobsvc", "SVC_EV_MERGETIMER", before + 1);
  }
  // Until the chain's thread has ended too: before that the next request would be dropped.
  void RunByTimer(DWORD minutes) {
    const size_t threads = Threads(), before = Times(kLibraryLog, kCompleted);
    PassMinutes(minutes);
    Await(kLibraryLog, kCompleted, before + 1);
    server_.Within([&] { return Threads() <= threads; });
  }
  static size_t Threads() { return sys::FindFiles("/proc/self/task", "*")->size(); }

  Server server_;
  std::optional<testing_support::TestClock> clock_;
  std::optional<sys::Thread> service_;
};

TEST_F(TimedService, TheTimersRunAWholeRound) {
  server_.Block("('eve@example.net', 5, '')");
  RunByTimer(61);
  server_.Sql("config.mdb", "DELETE FROM antispam2_blacklist");
  server_.Set("upload_period_hrs = 0");
  Refresh();
  RunByTimer(10);
  RunByTimer(50);
  EXPECT_THAT(server_.Blocked(), ElementsAre("eve@example.net|5|"));
  EXPECT_EQ(Times("jobsvc", "UpMgr"), 1u);
}

TEST_F(TimedService, WithoutAutomaticTransferOnlyTheMergeRuns) {
  server_.Set("autotrx_enabled = 0");
  PassMinutes(121);
  Await("jobsvc", "auto trx disabled", 2);
  Await("jobsvc", "MergeMgr starting", 1);
  EXPECT_THAT(server_.LogOf("jobsvc"), Not(ContainsRegex("UpMgr|DownMgr")));
}

// As while it starts: the timers are armed when the settings can be read again.
TEST_F(TimedService, LockedSettingsAreReadLater) {
  server_.Set("merge_period_mins = 5");
  {
    const auto settings = ado::OpenFile(server_.Path("Data/qlstrx.mdb"));
    settings->ExecuteNative("BEGIN EXCLUSIVE");
    Control(SERVICE_CONTROL_REFRESH);
    Await("jobsvc", "Cannot set timer events", 1);
  }
  PassMinutes(1);
  Await("jobsvc", "SVC_EV_MERGETIMER to a period of 5 mins", 1);
}

TEST_F(TimedService, RequestsWaitWhileItIsPaused) {
  Control(SERVICE_CONTROL_CONTINUE);
  Control(SERVICE_CONTROL_PAUSE);
  Control(SERVICE_CONTROL_PAUSE);
  Control(SERVICE_CONTROL_REFRESH);
  Control(SERVICE_CONTROL_UPLOAD);
  EXPECT_EQ(server_.StateOf(kService), SERVICE_PAUSED);
  EXPECT_THAT(server_.Command("").text, HasSubstr("missing: self"));
  EXPECT_TRUE(sys::NamedEvent::Open(u"ORVEL_QLTRXSVC_EV_UPLOAD")->IsSet());
  Control(SERVICE_CONTROL_CONTINUE);
  Await(kLibraryLog, kCompleted, 1);
  Await("jobsvc", "No change in merge period", 1);
  Control(SERVICE_CONTROL_PAUSE);  // and so it is stopped
}

TEST(ServiceProgram, InstallsRemovesAndTellsItsFailures) {
  Server server;
  const auto run = [&](const std::string& arguments) { return Shell("'" + server.Path("jobsvc") + "' " + arguments); };
  EXPECT_THAT(run("-INSTALL"), FieldsAre(1, StartsWith("Usage:")));
  EXPECT_THAT(run("-install"), FieldsAre(1, HasSubstr("cannot be installed")));
  server.StartService(kService);
  EXPECT_THAT(run(""), FieldsAre(1, HasSubstr("does not start")));
  EXPECT_EQ(run("-remove").exit_code, 0);
  EXPECT_TRUE(server.Within([&] { return server.Hosts().empty(); }));
  EXPECT_EQ(run("-remove").exit_code, 1);
  EXPECT_EQ(run("-install").exit_code, 0);
  EXPECT_THAT(sys::AutomaticServices(), Contains(kService));
  server.StartService(kService);
}

using KilledServices = Group;

TEST_F(KilledServices, TheNextRoundEndsAsIfNothingHadHappened) {
  one_.FillLists(0, 3000);
  one_.LearnSpam(3, 0);
  two_.LearnSpam(4, 10);
  const auto lists = one_.Lists();
  std::minstd_rand random(std::random_device{}());
  const auto interrupt = [&](Server& server, DWORD control, std::string (Server::*whole)()) {
    for (const bool is_web_server : {false, true}) {
      server.StartService(kService);
      sys::ControlService(kService, control);
      usleep(random() % 80'000);
      if (is_web_server) master_.EndService(publisher::kService, SIGKILL);
      server.EndService(kService, SIGKILL);
      master_.StartService(publisher::kService);
      EXPECT_THAT(two_.KnownSpam(), AnyOf(4u, 7u));
      EXPECT_THAT(two_.Sql("config.mdb", "PRAGMA integrity_check", {u"integrity_check"}), ElementsAre("ok"));
    }
    (server.*whole)();
  };
  for (int round = 0; round < 3; ++round) {
    two_.Sql("config.mdb", "DELETE FROM antispam2_blacklist");
    interrupt(one_, SERVICE_CONTROL_UPLOAD, &Server::Upload);
    two_.Upload();
    interrupt(master_, SERVICE_CONTROL_MERGE, &Server::Merge);
    interrupt(two_, SERVICE_CONTROL_DOWNLOAD, &Server::Download);
    EXPECT_THAT(two_.Blocked(), SizeIs(3000));
  }
  Round();
  EXPECT_TRUE(one_.Lists() == lists && two_.Lists() == lists);
  EXPECT_EQ(two_.KnownSpam(), 7u);
  EXPECT_THAT(master_.Published(), SizeIs(2));
}

}  // namespace
