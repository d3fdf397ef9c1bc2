// Tests of how services are configured, started, stopped and deleted.
#include "platform/system/service.h"

#include <gmock/gmock.h>
#include <signal.h>

#include <filesystem>
#include <thread>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/named_mutex.h"
#include "platform/system/path.h"
#include "platform/system/service_launch.h"
#include "platform/system/wait.h"
#include "platform/testing/installation.h"

namespace {

using sys::ServiceConfig;
using sys::ServiceHost;
using sys::ServiceStatus;
using testing::ElementsAre;

// service_test_program.cpp spells the same name out for its ServiceHost, so the two have to change
// together.
constexpr char16_t kName[] = u"Test Service";

// Each test works in an installation of its own. A member is destroyed after the destructor's
// body, so the service is stopped while that installation is still there.
class ServiceTest : public testing::Test {
 protected:
  ~ServiceTest() override {
    // The result is not checked, because some tests have stopped or deleted the service by now, or
    // never made it.
    sys::ControlService(kName, SERVICE_CONTROL_STOP);
    EXPECT_TRUE(Reaches(SERVICE_STOPPED));
    // TellsWhyItDidNotStart lowers this to 200; tests that follow in the same process need the
    // longer time.
    sys::SetServiceStartTimeOut(30'000);
  }

  // The program is looked for beside the running test, so the current folder doesn't matter.
  static std::string Program() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "service_test_program";
  }
  // A failed ASSERT leaves only this function, and the test that called it goes on.
  static void Register(const std::string& program) {
    ASSERT_EQ(sys::CreateService(kName, {.program = program}), ERROR_SUCCESS);
  }
  // What the program wrote.
  static std::string Read(const std::string& file) {
    return sys::ReadWholeFile(sys::TempFolder() + "/" + file).value_or("");
  }
  static DWORD State() {
    ServiceStatus status;
    sys::QueryServiceStatus(kName, &status);
    return status.state;
  }
  // Asks up to 10000 times with a pause of 1 ms, which gives a slow process at least ten seconds,
  // and asks once more for the result.
  static bool Reaches(DWORD state) {
    for (int i = 0; i < 10000 && State() != state; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return State() == state;
  }
  // The thread sanitizer may hold a signal back for as long as a thread waits, so it is sent again.
  static bool StopsAfter(int signal) {
    // The program writes its process id in the first line, and stoi stops at the line's end:
    // "4711\nrun" gives 4711.
    const pid_t process = std::stoi(Read("arguments"));
    for (int i = 0; i < 1000 && State() != SERVICE_STOPPED; ++i) {
      kill(process, signal);
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return State() == SERVICE_STOPPED;
  }

 private:
  testing_support::TestInstallation installation_;
};

TEST_F(ServiceTest, KeepsItsConfiguration) {
  const ServiceConfig config = {.display_name = u"Täst",
                                .program = "/bin/test -service",
                                .start_type = SERVICE_AUTO_START,
                                .account = u"mail",
                                .depends_on = {u"a", u"b c"},
                                .description = u"Tests"};
  ServiceConfig read;
  EXPECT_EQ(sys::QueryServiceConfig(kName, &read), ERROR_SERVICE_DOES_NOT_EXIST);
  EXPECT_EQ(sys::CreateService(kName, config), ERROR_SUCCESS);
  // Names are compared without regard to case, so this one is taken already, and the query below
  // finds the service in capitals.
  EXPECT_EQ(sys::CreateService(u"test service", config), ERROR_SERVICE_EXISTS);
  EXPECT_EQ(sys::QueryServiceConfig(u"TEST SERVICE", &read), ERROR_SUCCESS);
  EXPECT_EQ(read.display_name, config.display_name);
  EXPECT_EQ(read.program, config.program);
  EXPECT_EQ(read.start_type, config.start_type);
  EXPECT_EQ(read.account, config.account);
  EXPECT_EQ(read.depends_on, config.depends_on);
  EXPECT_EQ(read.description, config.description);

  // An empty configuration replaces everything instead of leaving fields as they are; the display
  // name then falls back to the service's name.
  EXPECT_EQ(sys::ChangeServiceConfig(kName, {}), ERROR_SUCCESS);
  EXPECT_EQ(sys::QueryServiceConfig(kName, &read), ERROR_SUCCESS);
  EXPECT_EQ(read.display_name, kName);
  EXPECT_EQ(read.account, u"");
  EXPECT_THAT(read.depends_on, ElementsAre());
  EXPECT_EQ(sys::DeleteService(kName), ERROR_SUCCESS);
  EXPECT_EQ(sys::DeleteService(kName), ERROR_SERVICE_DOES_NOT_EXIST);
  EXPECT_EQ(sys::CreateService(u"a\\b", config), ERROR_INVALID_PARAMETER);
}

TEST_F(ServiceTest, ListsDependentsInTheOrderOfStopping) {
  // The needs form a circle, base - loop - top - left and right - base, and one of them is written
  // in capitals. The search has to end all the same and must not list base as its own dependent.
  const std::pair<const char16_t*, std::vector<std::u16string>> services[] = {
      {u"base", {u"loop"}},  {u"left", {u"BASE"}}, {u"top", {u"right", u"left"}},
      {u"right", {u"base"}}, {u"loop", {u"top"}},  {u"other", {}},
  };
  for (const auto& [name, needs] : services) sys::CreateService(name, {.depends_on = needs});
  // Whoever needs another stops before it: loop needs top, and top needs both left and right.
  EXPECT_THAT(sys::DependentServices(u"base"), ElementsAre(u"loop", u"top", u"left", u"right"));
  EXPECT_THAT(sys::DependentServices(u"other"), ElementsAre());
}

TEST_F(ServiceTest, RunsUntilItIsStopped) {
  // No shell may take part: the quoted words arrive as one argument, while $(exit) and the
  // semicolon arrive as they are written.
  Register('"' + Program() + "\" run \"two words\" $(exit) ;");
  EXPECT_EQ(sys::ControlService(kName, 200), ERROR_SERVICE_NOT_ACTIVE);
  EXPECT_EQ(State(), SERVICE_STOPPED);
  ASSERT_EQ(sys::StartService(kName), ERROR_SUCCESS);
  // StartService returns after the program has reported, so there is no need to wait for this
  // state.
  EXPECT_EQ(State(), SERVICE_RUNNING);
  // Only the end is compared, because the first line is a process id.
  EXPECT_THAT(Read("arguments"), testing::EndsWith("\nrun\ntwo words\n$(exit)\n;"));
  EXPECT_EQ(sys::StartService(kName), ERROR_SERVICE_ALREADY_RUNNING);

  EXPECT_EQ(sys::ControlService(kName, 200), ERROR_SUCCESS);
  EXPECT_EQ(Read("control"), "200");
  // A service's own controls go from 128 to 255, so 200 reaches the handler and 256 is just
  // outside.
  EXPECT_EQ(sys::ControlService(kName, 256), ERROR_INVALID_PARAMETER);
  EXPECT_EQ(sys::ControlService(kName, SERVICE_CONTROL_INTERROGATE), ERROR_SUCCESS);
  EXPECT_EQ(sys::ControlService(kName, SERVICE_CONTROL_STOP), ERROR_SUCCESS);
  // The program reports SERVICE_STOP_PENDING before it ends, so the stopped state may take a
  // moment.
  EXPECT_TRUE(Reaches(SERVICE_STOPPED));
}

TEST_F(ServiceTest, IsStoppedBySignals) {
  Register(Program());
  ASSERT_EQ(sys::StartService(kName), ERROR_SUCCESS);
  EXPECT_TRUE(StopsAfter(SIGTERM));
  // SIGTERM reaches the handler as SERVICE_CONTROL_STOP, which is 1.
  EXPECT_EQ(Read("control"), "1");
  // This start writes "arguments" anew, and StopsAfter takes the new process id from there. After
  // SIGKILL the program can't report anything, yet the service must count as stopped.
  ASSERT_EQ(sys::StartService(kName), ERROR_SUCCESS);
  EXPECT_TRUE(StopsAfter(SIGKILL));
}

TEST_F(ServiceTest, TellsWhyItDidNotStart) {
  // The program that hangs uses up the whole time, so it is kept short.
  sys::SetServiceStartTimeOut(200);
  const struct {
    std::string program;
    DWORD start_type, error;
  } cases[] = {
      {Program(), SERVICE_DISABLED, ERROR_SERVICE_DISABLED},
      {"/nowhere/service", SERVICE_DEMAND_START, ERROR_PATH_NOT_FOUND},
      {Program() + " quit", SERVICE_DEMAND_START, ERROR_SERVICE_REQUEST_TIMEOUT},
      {Program() + " hang", SERVICE_DEMAND_START, ERROR_SERVICE_REQUEST_TIMEOUT},
  };
  Register(Program());
  for (const auto& [program, start_type, error] : cases) {
    sys::ChangeServiceConfig(kName, {.program = program, .start_type = start_type});
    EXPECT_EQ(sys::StartService(kName), error) << program;
  }
  // The hanging program holds this mutex while it sleeps for 60 seconds. Getting it sooner shows
  // that its process was ended when the start failed.
  EXPECT_TRUE(sys::NamedMutex(u"hanging").Lock(10000)) << "a program that doesn't report goes on";
}

TEST_F(ServiceTest, IsKnownToWhoeverLaunchedItHoweverSoonItReports) {
  std::vector<std::thread> launching;
  // Many launches at once make it likely that some report arrives before the launcher has noted
  // the process.
  for (int i = 0; i < 100; ++i) {
    launching.emplace_back([file = "launched" + std::to_string(i)] {
      const std::string path = sys::JoinPath(sys::TempFolder(), file);
      // The shell does what a service does: four zero bytes on descriptor 3 report ERROR_SUCCESS.
      // The process id is written before that, so the file is complete when LaunchService returns,
      // and exec keeps the id for the kill below.
      const std::string script = "echo $$ > '" + path + "'; printf '\\0\\0\\0\\0' >&3; exec sleep 60";
      EXPECT_EQ(sys::LaunchService("/bin/sh -c \"" + script + "\""), ERROR_SUCCESS);
      const pid_t process = std::stoi(Read(file));
      EXPECT_TRUE(sys::WasLaunchedHere(process));
      kill(process, SIGKILL);
    });
  }
  for (std::thread& thread : launching) thread.join();
}

TEST_F(ServiceTest, DeletedWhileItRunsGoesWhenItHasStopped) {
  Register(Program());
  // The deletion must be completed after an orderly stop as well as after a kill, which leaves the
  // program no time to do it.
  for (const int signal : {SIGTERM, SIGKILL}) {
    ASSERT_EQ(sys::StartService(kName), ERROR_SUCCESS);
    EXPECT_EQ(sys::DeleteService(kName), ERROR_SUCCESS);
    EXPECT_EQ(State(), SERVICE_RUNNING);
    EXPECT_EQ(sys::StartService(kName), ERROR_SERVICE_MARKED_FOR_DELETE);
    EXPECT_EQ(sys::CreateService(kName, {}), ERROR_SERVICE_MARKED_FOR_DELETE);
    EXPECT_TRUE(StopsAfter(signal));
    // Succeeds only if the old service is gone, and sets up the next round.
    Register(Program());
  }
}

TEST_F(ServiceTest, RunsOnceAndAnswersWhileItIsBusy) {
  // The program is never started, as the test's own process is the host.
  Register("unused");
  sys::Event begun(true), go_on(true);
  // The handler blocks until the test lets it go on, which keeps the service busy for as long as
  // the checks need.
  ServiceHost host(kName, [&](DWORD) {
    begun.Set();
    WaitFor(go_on);
  });
  EXPECT_EQ(State(), SERVICE_START_PENDING);
  EXPECT_EQ(sys::ControlService(kName, 128), ERROR_SERVICE_CANNOT_ACCEPT_CTRL);
  EXPECT_FALSE(ServiceHost(u"TEST service", nullptr).is_valid());
  EXPECT_EQ(sys::LastError(), ERROR_SERVICE_ALREADY_RUNNING);

  host.Report({.state = SERVICE_RUNNING});
  // ControlService waits for the handler, so it needs a thread of its own; in this one it would
  // keep go_on from ever being set.
  std::thread caller([] { EXPECT_EQ(sys::ControlService(kName, 128), ERROR_SUCCESS); });
  WaitFor(begun);
  host.Report({.state = SERVICE_PAUSED, .check_point = 2, .wait_hint = 3});
  ServiceStatus status;
  EXPECT_EQ(sys::QueryServiceStatus(kName, &status), ERROR_SUCCESS);
  // The fields are state, check point, wait hint and exit code. They arrive while the handler
  // still blocks, so a status doesn't wait for it.
  EXPECT_THAT(status, testing::FieldsAre(SERVICE_PAUSED, 2, 3, 0));
  go_on.Set();
  caller.join();

  host.Report({.state = SERVICE_STOPPED, .exit_code = 1460});
  EXPECT_EQ(sys::QueryServiceStatus(kName, &status), ERROR_SUCCESS);
  EXPECT_THAT(status, testing::FieldsAre(SERVICE_STOPPED, 0, 0, 1460));
  EXPECT_TRUE(ServiceHost(kName, nullptr).is_valid()) << "the next instance may start before this process has ended";
}

}  // namespace
