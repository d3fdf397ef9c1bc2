// The scan host as a program, called from outside.
#include <gmock/gmock.h>
#include <signal.h>

#include <cstdlib>

#include "mta/mta.h"
#include "platform/com/local_server.h"
#include "platform/system/break_off.h"
#include "platform/system/service.h"
#include "platform/testing/child.h"
#include "platform/testing/clock.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "scanhost/module.h"
#include "scanhost/registration.h"
#include "scanhost/testing/host_installation.h"

namespace {

using namespace scanhost_testing;

// gtest builds a new fixture for each test, so each has an installation_ of its own. The engines
// are locals of the test bodies and are released before it goes.
class ScanHostTest : public testing::Test {
 protected:
  // Init comes first because a scan for a source that the engine doesn't know ends in E_FAIL. The
  // context it returns is the source's own id, which is why the tests pass kSourceSubmission to
  // Scan.
  static com::Ptr<IScanEngine> NewEngine() {
    const auto engine = CreateRemote<IScanEngine>(CLSID_ScanEngine);
    DWORD context = 0;
    EXPECT_EQ(engine->Init(Source(kSourceSubmission).get(), &context), S_OK);
    EXPECT_EQ(context, kSourceSubmission);
    return engine;
  }

  // What it ends with.
  int RunProgram(const std::string& options) const {
    // A shell runs this line. The quotes hold a folder with spaces together, while the options
    // stay bare, so that "x -RegServer" arrives as two arguments. WEXITSTATUS gives just the low
    // eight bits of the exit code.
    const int status = std::system(("'" + installation_.folder() + "/scanhost' " + options).c_str());
    return WEXITSTATUS(status);
  }

  const HostInstallation installation_;
};

// The first line break is the empty line that ends the headers of kMail. A header added by a scan
// therefore goes in front of kBody, and the changed mail must still end with it.
const std::string kBody = "\r\n" + std::string(3'000'000, 'x') + "\r\n";
const std::string kMail = "Message-ID: <1@example.com>\r\nSubject: hello\r\n" + kBody;

TEST_F(ScanHostTest, ScansMailOfOtherProcesses) {
  const auto engine = NewEngine();
  ScannedMail deleted(kMail, u"delete@example.com"), changed(kMail, u"change@example.com"), passed(kMail);
  EXPECT_EQ(deleted.Scan(engine, kSourceSubmission), S_OK);
  EXPECT_EQ(deleted.flags, kScanDelete);
  // The comparison stands inside EXPECT_TRUE so that a failure doesn't print two mails of three
  // megabytes.
  EXPECT_TRUE(deleted.Text() == kMail);
  EXPECT_EQ(changed.Scan(engine, kSourceSubmission), S_OK);
  EXPECT_EQ(changed.flags, kScanModified);
  EXPECT_TRUE(changed.Text().find("\r\nX-Changed: yes\r\n") != std::string::npos);
  EXPECT_TRUE(changed.Text().ends_with(kBody));
  EXPECT_EQ(changed.Property(CSEC_PROP_SENDER_EMAIL).Text(), u"change@example.com");
  EXPECT_EQ(passed.Scan(engine, kSourceSubmission), S_OK);
  EXPECT_EQ(passed.flags, 0);
  EXPECT_EQ(installation_.Hosts().size(), 1);
}

TEST_F(ScanHostTest, ABurstOfScansLeavesNoThreadsForEachOfThem) {
  constexpr long kScans = 100;
  const auto engine = NewEngine();
  // Linux keeps one directory here for each thread of the process, so counting the entries counts
  // the host's threads.
  const std::string tasks = "/proc/" + std::to_string(installation_.Hosts().at(0)) + "/task";
  const auto threads = [&] { return std::distance(std::filesystem::directory_iterator(tasks), {}); };
  const auto scan = [&](const char16_t* sender) {
    EXPECT_EQ(ScannedMail("Subject: x\r\n\r\n", sender).Scan(engine, kSourceSubmission), S_OK);
  };
  // Taken once the engine exists, so that the threads the host keeps anyway are part of the base.
  const long before = threads();
  {
    // A jthread joins when it is destroyed, so the end of this block waits for all 100 callers.
    // LetScanEnd has to come before it, or the scan that is held would block the test here.
    std::vector<std::jthread> callers;
    callers.emplace_back(scan, u"wait@example.com");
    installation_.WaitForScan();
    while (callers.size() < kScans) callers.emplace_back(scan, u"ann@example.com");
    EXPECT_TRUE(installation_.Within([&] { return threads() >= kScans; }));
    installation_.LetScanEnd();
  }
  // The threads may end a little after their answers, hence the wait. With 10 threads before the
  // burst, fewer than 60 may be left.
  EXPECT_TRUE(installation_.Within([&] { return threads() < before + kScans / 2; })) << threads();
}

TEST_F(ScanHostTest, FailsInWaysThatCallersKnow) {
  const auto engine = NewEngine();
  ScannedMail none(kMail), crash(kMail, u"crash@example.com"), next(kMail);
  // Without a mail stream the engine raises an exception. It can't cross to the caller, who gets
  // RPC_E_SERVERFAULT.
  none.mail.Reset();
  EXPECT_EQ(none.Scan(engine, kSourceSubmission), RPC_E_SERVERFAULT);
  EXPECT_EQ(none.flags, 0);
  EXPECT_EQ(none.Scan(engine, 99), E_FAIL);
  // Init leaves the context alone when the bag holds no source id. The 0 that replaces the 7 comes
  // from the call between the processes.
  DWORD context = 7;
  EXPECT_EQ(engine->Init(Bag({}).get(), &context), E_FAIL);
  EXPECT_EQ(context, 0);

  // This scan takes the host down while the call runs, so it may have had effects. The next call
  // on the same engine finds no process and surely did not execute, which callers can tell by the
  // other error. A new engine brings a new host.
  EXPECT_EQ(crash.Scan(engine, kSourceSubmission), RPC_S_CALL_FAILED);
  EXPECT_EQ(crash.flags, 0);
  EXPECT_TRUE(crash.Text() == kMail);
  EXPECT_EQ(next.Scan(engine, kSourceSubmission), RPC_S_CALL_FAILED_DNE);
  EXPECT_EQ(next.Scan(NewEngine(), kSourceSubmission), S_OK);
}

TEST_F(ScanHostTest, AStoppedOneFinishesItsScansWhileTheNextBegins) {
  const auto engine = NewEngine();
  ScannedMail waiting(kMail, u"wait@example.com"), refused(kMail), next(kMail);
  std::thread scan([&] { EXPECT_EQ(waiting.Scan(engine, kSourceSubmission), S_OK); });
  installation_.WaitForScan();
  const pid_t process = installation_.Hosts().at(0);
  com::Ptr<IScanEngine> next_engine;
  // The signal takes effect some time after kill returns, and until then NewEngine may still reach
  // the old host. So each pass sends it again and asks for another engine, until a second process
  // stands beside the one that is held by its scan.
  EXPECT_TRUE(installation_.Within([&] {
    kill(process, SIGTERM);
    next_engine = NewEngine();
    return installation_.Hosts().size() == 2;
  }));
  // The scan engine's own answer, or that of a process that takes no more connections.
  EXPECT_THAT(refused.Scan(engine, kSourceSubmission),
              testing::AnyOf(RPC_S_SERVER_UNAVAILABLE, RPC_S_CALL_FAILED_DNE, RPC_E_DISCONNECTED));
  EXPECT_EQ(next.Scan(next_engine, kSourceSubmission), S_OK);
  installation_.LetScanEnd();
  scan.join();
  EXPECT_TRUE(installation_.Within([&] { return installation_.Hosts().size() == 1; }));
  EXPECT_EQ(next.Scan(next_engine, kSourceSubmission), S_OK);
}

// The thirty seconds pass at once.
TEST_F(ScanHostTest, DoesNotWaitForeverForAScan) {
  // The caller sees nothing but a broken call, so this file is how the child tells that Start gave
  // up with ERROR_TIMEOUT.
  const std::string mark = sys::JoinPath(installation_.folder(), "timed-out");
  testing_support::Child host([&] {
    const testing_support::TestClock clock;
    // Start doesn't return before the host is stopped, so another thread has to send the signal,
    // and not before the scan is running.
    std::thread stopper([&] {
      installation_.WaitForScan();
      kill(getpid(), SIGTERM);
    });
    if (CScanHostModule().Start() == ERROR_TIMEOUT) sys::ReplaceFile(mark, "");
    stopper.join();
    // Ends the child although its scan is still waiting, which the caller sees as
    // RPC_S_CALL_FAILED. The mark is written before, so it is there once that call has returned.
    sys::BreakOff(0);
    return true;
  });
  // The child must be serving before NewEngine looks for a host.
  EXPECT_TRUE(installation_.Within([] { return !sys::FindFiles(sys::RunFolder(), "server-*")->empty(); }));
  ScannedMail waiting(kMail, u"wait@example.com");
  EXPECT_EQ(waiting.Scan(NewEngine(), kSourceSubmission), RPC_S_CALL_FAILED);
  EXPECT_TRUE(sys::FileExists(mark));
}

TEST_F(ScanHostTest, RunsAsAService) {
  const auto state = [] {
    sys::ServiceStatus status;
    EXPECT_EQ(sys::QueryServiceStatus(kScanHostService, &status), ERROR_SUCCESS);
    return status.state;
  };
  ASSERT_EQ(RunProgram("/SERVICE"), 0);
  EXPECT_EQ(state(), SERVICE_STOPPED);
  // The engine is released at once, so the service has no client when its state is read.
  NewEngine();
  EXPECT_EQ(state(), SERVICE_RUNNING) << "also without clients";

  const auto engine = NewEngine();
  ScannedMail waiting(kMail, u"wait@example.com");
  std::thread scan([&] { EXPECT_EQ(waiting.Scan(engine, kSourceSubmission), S_OK); });
  installation_.WaitForScan();
  EXPECT_EQ(sys::ControlService(kScanHostService, SERVICE_CONTROL_STOP), ERROR_SUCCESS);
  EXPECT_TRUE(installation_.Within([&] { return state() == SERVICE_STOP_PENDING; }));
  // While the last scan runs, the service takes no new clients.
  CreateRemote<IScanEngine>(CLSID_ScanEngine, RPC_S_SERVER_UNAVAILABLE);
  installation_.LetScanEnd();
  scan.join();
  EXPECT_TRUE(installation_.Within([&] { return state() == SERVICE_STOPPED; }));
  NewEngine();
  EXPECT_EQ(state(), SERVICE_RUNNING);

  // Registering as a plain program removes the service, and the option counts even behind another
  // argument. The deletion may take a moment, so the test waits for it.
  ASSERT_EQ(RunProgram("x -RegServer"), 0);
  sys::ServiceStatus status;
  EXPECT_TRUE(installation_.Within(
      [&] { return sys::QueryServiceStatus(kScanHostService, &status) == ERROR_SERVICE_DOES_NOT_EXIST; }));
  NewEngine();
}

// What other programs look up, and what they find after `-UnregServer`.
TEST_F(ScanHostTest, IsRegistered) {
  // The ids are written out instead of taken from the constants, so that a changed constant fails
  // here. Other programs look for these very texts.
  const std::u16string application = u"{E11E52AF-2FF5-47EB-B83A-9978196A5EFA}";
  const std::u16string engine = u"{9E2F5A38-F45C-48FE-A62E-238D69CE6637}";
  const std::u16string program = text::FromUtf8(sys::JoinPath(installation_.folder(), "scanhost"));
  const struct {
    std::u16string key, name, value;
  } texts[] = {
      {u"AppID\\" + application, u"", u"scanhost"},
      {u"AppID\\scanhost.EXE", u"AppID", application},
      {u"scanhost.ScanEngine.1", u"", u"ScanEngine Class"},
      {u"scanhost.ScanEngine.1\\CLSID", u"", engine},
      {u"scanhost.ScanEngine\\CurVer", u"", u"scanhost.ScanEngine.1"},
      {u"CLSID\\" + engine, u"AppID", application},
      {u"CLSID\\" + engine + u"\\LocalServer32", u"", program},
      {u"CLSID\\" + engine + u"\\TypeLib", u"", u"{3D786968-E240-44BB-997F-C82E06958B09}"},
      {u"scanhost.ListRouteWrapper\\CLSID", u"", u"{9DE1008F-1451-4E2E-8767-A1DAF9BE3560}"},
  };
  const auto read = [](const std::u16string& key_path, const std::u16string& name) {
    sys::RegKey key;
    key.Open(sys::RegRoot::kClassesRoot, key_path);
    return key.Text(name);
  };
  for (const auto& text : texts) EXPECT_EQ(read(text.key, text.name), text.value) << text::ToUtf8(text.key);

  sys::RegKey key;
  key.Open(sys::RegRoot::kClassesRoot, ScanHostKeyPath());
  BYTE permission[200];
  DWORD type = 0, size = sizeof permission;
  // The size goes in as the room in the buffer and comes out as the length of the value, which
  // then bounds the loop.
  ASSERT_EQ(key.Query(u"AccessPermission", &type, permission, &size), ERROR_SUCCESS);
  std::string digits;
  for (DWORD i = 0; i < size; ++i) digits += text::Format("%02X", permission[i]);
  EXPECT_EQ(digits,
            "0100048070000000800000000000000014000000"
            "02005C0004000000"
            "0000140003000000010100000000000512000000"
            "0000140003000000010100000000000514000000"
            "000018000700000001020000000000052000000020020000"
            "0000140007000000010100000000000504000000"
            "01020000000000052000000020020000"
            "01020000000000052000000020020000");

  ASSERT_EQ(RunProgram("-unregserver"), 0);
  for (const auto& text : texts) EXPECT_FALSE(read(text.key, text.name)) << text::ToUtf8(text.key);
  // Without its registration the program refuses to serve, and the error number is its exit code.
  EXPECT_EQ(RunProgram(""), ERROR_FILE_NOT_FOUND);
}

}  // namespace
