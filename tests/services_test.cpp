// ./quillon serve and the installation's other services.
#include "command/product.h"
#include "platform/system/error.h"
#include "platform/system/named_event.h"
#include "platform/system/named_mutex.h"
#include "platform/system/service_keeping.h"
#include "tests/serve_test.h"

namespace {

using suite_testing::Program;
using suite_testing::Service;
using testing::HasSubstr;
using testing::Not;

// Puts a small test program into the registry as an automatic service and watches how ./quillon
// serve looks after it: starting it, starting it again after ever longer pauses, stopping it, and
// killing it when it hangs. The fixture registers the program before a test creates its Service,
// so the server finds it on coming up. From then on a test follows two signs, the process number
// the program leaves in a file and the state kept for the service. The server's printed messages
// tell the rest.
constexpr char16_t kName[] = u"Test Service";

class ServicesTest : public suite_testing::ServeTest {
 protected:
  // The base class is built first, so the installation's folder exists by now.
  ServicesTest() { Register(kName, SERVICE_TEST_PROGRAM); }

  // The program may carry arguments, as in " fail". Start = 2 marks a service that starts
  // automatically. Tests that want another program under the same name delete the service first.
  void Register(const char16_t* name, const std::string& program) const {
    const std::string seed =
        text::Format("[SYSTEM\\CurrentControlSet\\Services\\%S]\nImagePath = \"%s\"\nStart = 2\n", name, program);
    setup::AddRegistryValues({"test.registry", seed}, installation_.folder());
  }
  static DWORD StateOf(const char16_t* name) {
    sys::ServiceStatus status;
    EXPECT_EQ(sys::QueryServiceStatus(name, &status), 0u);
    return status.state;
  }
  // Its process.
  pid_t WaitUntilItRuns(pid_t other_than = 0) const {
    // A file that is missing or empty gives 0, which equals the default of other_than and so
    // counts as not running. After a restart, the old number passed as other_than keeps a file not
    // yet rewritten from being taken for the new process.
    const auto process = [] {
      return std::atoi(sys::ReadWholeFile(sys::JoinPath(sys::TempFolder(), "arguments")).value_or("").c_str());
    };
    // The number alone is not enough, as the program may have written it before it is reported as
    // running.
    const bool runs =
        installation_.Within([&] { return process() != other_than && StateOf(kName) == SERVICE_RUNNING; });
    // An ASSERT cannot be used in a function that returns a value; the exception ends the test
    // just as well.
    if (!runs) throw std::runtime_error("the service does not run");
    return process();
  }
};

TEST_F(ServicesTest, OneThatDiedComesBackLaterEachTime) {
  Service service;
  pid_t process = WaitUntilItRuns();
  // The pause doubles with each death: 1 s after the first, 2 s after the second.
  for (const std::string pause : {"1 s", "2 s"}) {
    kill(process, SIGKILL);
    WaitFor(service, "The service Test Service has died. It is started again in " + pause);
    process = WaitUntilItRuns(process);
  }
  EXPECT_EQ(service.End(SIGINT), 0);
  EXPECT_EQ(StateOf(kName), SERVICE_STOPPED);
  // The server speaks of killing only when a service has not stopped in time, so this end was an
  // orderly one.
  EXPECT_THAT(service.Output(), Not(HasSubstr("killed")));
}

TEST_F(ServicesTest, ARestartGoesThroughAnOrderlyEndAndKeepsTheProcess) {
  // With no server running there is nothing to restart, and the caller is told so.
  EXPECT_EQ(SVCDoRestart(kMailServiceHost), ERROR_SERVICE_NOT_ACTIVE);
  Service service;
  pid_t process = WaitUntilItRuns();
  // The second round shows that a server which has restarted once can do it again. The test
  // service gets a new process each time, while the server remains the one that `service` began.
  for (int round = 0; round < 2; ++round) {
    ASSERT_EQ(SVCDoRestart(kMailServiceHost), 0u);
    process = WaitUntilItRuns(process);
  }
  EXPECT_THAT(service.Output(), HasSubstr("The service has ended.\nThe service starts again.\n"));
  EXPECT_EQ(service.End(SIGINT), 0);
  EXPECT_EQ(StateOf(kMailService), SERVICE_STOPPED);
  EXPECT_EQ(StateOf(kName), SERVICE_STOPPED);
}

TEST_F(ServicesTest, TheErrorOfOneThatGivesUpIsTold) {
  sys::DeleteService(kName);
  Register(kName, SERVICE_TEST_PROGRAM " fail");
  const Service service;
  // The first pause is 1 s, so a message with 2 s means that the program was tried again and
  // failed a second time.
  WaitFor(service, text::Format("The service Test Service has ended with the error \"%S\". It is started again in 2 s",
                                sys::ErrorText(ERROR_ACCESS_DENIED)));
}

TEST_F(ServicesTest, OneThatWasStoppedStaysSoAndIsEndedWhoeverStartsIt) {
  Service service;
  WaitUntilItRuns();
  EXPECT_EQ(sys::ControlService(kName, SERVICE_CONTROL_STOP), 0u);
  // Its failures tell that the time of a restart has passed.
  Register(u"Missing", "/missing");
  WaitFor(service, "The service Missing does not start: ");
  // The 2 s are announced after the second failure, when the first pause is over. Test Service
  // would have come back by then if its stop had been taken for a death.
  WaitFor(service, "It is started again in 2 s");
  EXPECT_THAT(service.Output(), Not(HasSubstr("Test Service")));

  // Started by the test and not by the server, which must end it all the same.
  EXPECT_EQ(sys::StartService(kName), 0u);
  EXPECT_EQ(service.End(SIGINT), 0);
  EXPECT_EQ(StateOf(kName), SERVICE_STOPPED);
}

TEST_F(ServicesTest, OneThatWasStoppedForABreakComesBackWhenThatIsOver) {
  const Service service;
  const pid_t process = WaitUntilItRuns();
  {
    // It needs a name: a temporary would be destroyed at the end of the statement, and the break
    // with it.
    const sys::ServiceBreak work(kName);
    EXPECT_EQ(sys::ControlService(kName, SERVICE_CONTROL_STOP), 0u);
    Register(u"Missing", "/missing");
    WaitFor(service, "It is started again in 2 s");
    // A restart would have been due by now, so it is the break that holds the service back.
    EXPECT_EQ(StateOf(kName), SERVICE_STOPPED);
  }
  WaitUntilItRuns(process);
  EXPECT_THAT(service.Output(), Not(HasSubstr("Test Service")));

  // The same stop without a break: the service is still down when the third pause, 4 s, is
  // announced.
  EXPECT_EQ(sys::ControlService(kName, SERVICE_CONTROL_STOP), 0u);
  WaitFor(service, "It is started again in 4 s");
  EXPECT_EQ(StateOf(kName), SERVICE_STOPPED);
}

TEST_F(ServicesTest, TheNextServerTakesOverAndKillsOneThatHangs) {
  Service first;
  const pid_t process = WaitUntilItRuns();
  // SIGKILL gives the first server no chance to stop its services, so the program lives on and the
  // second finds it with the same process number.
  first.End(SIGKILL);
  Service second;
  EXPECT_EQ(WaitUntilItRuns(), process);
  // A frozen process cannot answer the request to stop, which forces the server to kill it.
  kill(process, SIGSTOP);
  EXPECT_EQ(second.End(SIGINT), 0);
  EXPECT_THAT(second.Output(), HasSubstr("The service Test Service has not stopped in time and is killed."));
  EXPECT_EQ(StateOf(kName), SERVICE_STOPPED);
}

TEST_F(ServicesTest, OneThatComesUpWhileTheOthersEndIsAskedToStopToo) {
  sys::DeleteService(kName);
  Register(kName, SERVICE_TEST_PROGRAM " late");
  // Created before the server, so that it is there when the program starts.
  const auto begin = sys::NamedEvent::Create(u"begin", true);
  const std::vector<std::u16string> names = sys::AutomaticServices();
  const std::u16string &slow = names.at(0), &quick = names.at(1);
  Service service;
  ASSERT_TRUE(installation_.Within([] { return sys::FileExists(sys::JoinPath(sys::TempFolder(), "arguments")); }));

  // The frozen service keeps the server busy with its shutdown for as long as the test needs.
  ASSERT_TRUE(sys::SignalService(slow, SIGSTOP));
  EXPECT_EQ(sys::ControlService(kMailService, SERVICE_CONTROL_STOP), 0u);
  // Signal 0 only asks whether the process exists. Once quick is gone, the shutdown is known to be
  // under way.
  EXPECT_TRUE(installation_.Within([&] { return !sys::SignalService(quick, 0); }));
  begin->Set();
  const auto was_stopped = [] { return sys::FileExists(sys::JoinPath(sys::TempFolder(), "control")); };
  // The running state may pass too fast to be seen, so a stop already received counts as well.
  EXPECT_TRUE(installation_.Within([&] { return StateOf(kName) == SERVICE_RUNNING || was_stopped(); }));
  sys::SignalService(slow, SIGCONT);
  service.End(0);
  EXPECT_TRUE(was_stopped());
}

TEST_F(ServicesTest, OneThatHangsAsItStartsDoesNotOutlastTheServer) {
  sys::DeleteService(kName);
  Register(kName, SERVICE_TEST_PROGRAM " hang");
  Service service;
  // WaitUntilItRuns() would fail here, as a program that hangs at its start does not get to the
  // running state.
  ASSERT_TRUE(installation_.Within([] { return sys::FileExists(sys::JoinPath(sys::TempFolder(), "arguments")); }));
  EXPECT_EQ(service.End(SIGINT), 0);
  // The lock can be had only if no living process holds it any more.
  EXPECT_TRUE(sys::NamedMutex(u"hanging").Lock(1000));
}

TEST_F(ServicesTest, TheServerIsOneItself) {
  EXPECT_EQ(StateOf(kMailService), SERVICE_STOPPED);
  Service service;
  EXPECT_EQ(StateOf(kMailService), SERVICE_RUNNING);
  WaitUntilItRuns();

  Program second({"quillon-serve"});
  EXPECT_EQ(second.End(0), 1);
  EXPECT_THAT(second.Output(), HasSubstr("it runs already"));
  // The second server has to leave without touching the services of the first.
  EXPECT_EQ(StateOf(kName), SERVICE_RUNNING);

  // Stopping the server as a service has the same result as a signal: it ends with exit code 0.
  EXPECT_EQ(sys::ControlService(kMailService, SERVICE_CONTROL_STOP), 0u);
  EXPECT_EQ(service.End(0), 0);
  EXPECT_EQ(StateOf(kMailService), SERVICE_STOPPED);
}

}  // namespace
