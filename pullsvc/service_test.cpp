// The main loop, and what the program's arguments mean.
#include "pullsvc/service_test.h"

#include "platform/testing/clock.h"
#include "pullsvc/command_line.h"
#include "pullsvc/service_module.h"

namespace pullsvc {
namespace {

using ServiceTest = InstallationTest;

TEST_F(ServiceTest, RoundsComeAtTheStartOnRequestAndInEachPeriod) {
  const sys::RegKey requests = scheme_.ServiceKey();
  std::atomic<int> rounds = 0;
  const ScriptedPopServer server([&](const std::string& command, LineSocket&) {
    if (command == "STAT" && ++rounds == 1) requests.SetNumber(kDownloadNow, 1);
    return ScriptedPopServer::kAnswerAsUsual;
  });
  CDownConf configuration;
  configuration.ReadConfData(scheme_);
  configuration.pop_enabled = true;
  configuration.check_period = 71583;  // in 32 bits, 13 seconds
  configuration.mailboxes = {MailboxAt(server.address())};
  configuration.WriteConfData(scheme_);
  requests.SetNumber(kStopNow, 1);
  sys::MakeFolder(Path("temp/fetchwell"));
  sys::ReplaceFile(Path("temp/fetchwell/left"), "");

  testing_support::TestClock clock;
  CServiceModule service(scheme_);
  sys::Thread main([&] { EXPECT_EQ(service.Start(), 0); });
  const auto has_looked = [&] {
    requests.SetNumber(kDownloadNow, 1);
    return Within([&] { return requests.Number(kDownloadNow) == 0u; });
  };
  EXPECT_TRUE(Within([&] { return rounds == 2; }));
  clock.Sleep(71582u * 60'000);
  EXPECT_TRUE(has_looked());
  EXPECT_TRUE(Within([&] { return rounds == 3; }));
  EXPECT_FALSE(sys::WaitFor(main, 1500));
  EXPECT_EQ(rounds, 3);
  clock.Sleep(60'000);
  EXPECT_TRUE(Within([&] { return rounds == 4; }));

  requests.SetNumber(kDownloadNow, 2);
  requests.SetNumber(kStopNow, 1);
  main.Join();
  EXPECT_EQ(rounds, 4);
  EXPECT_EQ(requests.Number(kDownloadNow), 2u);
  EXPECT_EQ(requests.Number(kStopNow), 0u);
  EXPECT_FALSE(sys::FileExists(Path("temp/fetchwell/left")));
}

TEST_F(ServiceTest, AnErrorOfTheFileReachesTheMonitor) {
  sys::ReplaceFile(Path("Data/fetchwell.xml"), "<fetchwell/>");
  CServiceModule service(scheme_);
  const sys::Thread main([&] { service.Start(); });
  EXPECT_TRUE(Within([&] { return sys::ControlService(u"Fetchwell", SERVICE_CONTROL_STOP) == 0; }));
  EXPECT_THAT(Monitor(), HasSubstr("fetchwell.xml: Missing node 'fetchwell/logs'"));
}

TEST_F(ServiceTest, StopAndShutdownEndIt) {
  for (const DWORD control : {SERVICE_CONTROL_STOP, SERVICE_CONTROL_SHUTDOWN}) {
    CServiceModule service(scheme_);
    sys::Thread main([&] { service.Start(); });
    EXPECT_TRUE(Within([&] { return sys::ControlService(u"Fetchwell", control) == 0; }));
    EXPECT_TRUE(sys::WaitFor(main, 30'000)) << control;
    scheme_.ServiceKey().SetNumber(kStopNow, 1);  // so that a failure does not hang
  }
}

TEST(CommandLineTest, WordsAndDependencies) {
  const std::pair<std::string, CommandLine> kCases[] = {
      {"", {}},
      {"install -other", {}},
      {"/INSTALLing -service", {CommandLine::kInstall}},
      {"-unregserver", {CommandLine::kRemove}},
      {"--reinstall", {CommandLine::kReinstall}},
      {"-dependencies:A, B c,, -install", {CommandLine::kInstall, {u"A", u"B c"}}},
      {"-install -deinstall -install", {CommandLine::kIncompatible}},
      {"-install -dependencies:" + std::string(200, 'x'), {CommandLine::kInvalid}},
  };
  for (const auto& [arguments, line] : kCases) EXPECT_EQ(ParseCommandLine(arguments), line) << arguments;
}

}  // namespace
}  // namespace pullsvc
