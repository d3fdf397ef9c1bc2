// Tests of calls to an object in another process, and of how they fail.
#include "platform/com/local_server.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include <list>
#include <random>
#include <thread>

#include "platform/com/ending_servers.h"
#include "platform/com/remote/test_worker.h"
#include "platform/com/stream.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/long_wait.h"
#include "platform/system/registry.h"
#include "platform/system/service.h"
#include "platform/testing/child.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

using com::Ptr;

class LocalServerTest : public testing::Test {
 protected:
  LocalServerTest() { Register(TEST_WORKER_PROGRAM); }
  ~LocalServerTest() override { sys::SetServiceStartTimeOut(30'000); }

  static void Register(const std::string& program) {
    const std::u16string key = u"CLSID\\" + sys::GuidText(CLSID_TestWorker);
    sys::RegKey type, server;
    type.Create(sys::RegRoot::kClassesRoot, key);
    type.SetText(u"AppID", sys::GuidText(kTestApplication));
    server.Create(sys::RegRoot::kClassesRoot, key + u"\\LocalServer32");
    server.SetText(u"", text::FromUtf8(program));
  }

  static Ptr<ITestWorker> NewWorker(HRESULT expected = S_OK) {
    Ptr<ITestWorker> worker;
    EXPECT_EQ(CoCreateInstance(CLSID_TestWorker, nullptr, CLSCTX_LOCAL_SERVER, ITestWorker::kId, worker.OutVoid()),
              expected);
    return worker;
  }
  static HRESULT Work(const Ptr<ITestWorker>& worker, TestJob job, DWORD* result, IStream* stream = nullptr) {
    return worker->Work(DWORD(job), stream, result);
  }
  static pid_t ProcessOf(const Ptr<ITestWorker>& worker) {
    DWORD process = 0;
    EXPECT_EQ(Work(worker, TestJob::kTellProcess, &process), S_OK);
    return pid_t(process);
  }
  // Its parent takes note of an ended process at some later moment.
  static bool Ends(pid_t process) {
    const auto runs = [process] {
      const std::string state = sys::ReadWholeFile("/proc/" + std::to_string(process) + "/stat").value_or(") Z");
      return !state.substr(state.rfind(')')).starts_with(") Z");
    };
    for (int i = 0; i < 2000 && runs(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return !runs();
  }

 private:
  testing_support::TestInstallation installation_;
};

// Blocks whoever reads it, or fails whoever writes into it.
class TestStream final : public com::StreamBase {
 public:
  sys::Event reached{true}, may_go_on{true};

 protected:
  HRESULT ReadAt(ULONGLONG, void*, ULONG, ULONG* read) override {
    reached.Set();
    WaitFor(may_go_on);
    *read = 0;
    return S_OK;
  }
  HRESULT WriteAt(ULONGLONG position, const void*, ULONG) override { return position ? STG_E_MEDIUMFULL : S_OK; }
  HRESULT Resize(ULONGLONG) override { return S_OK; }
  ULONGLONG Size() override { return 0; }
};

TEST_F(LocalServerTest, ACallerHearsThatACallWaitsForAnotherMachine) {
  const Ptr<ITestWorker> worker = NewWorker();
  std::vector<bool> told;
  const sys::LongWaitListener listener([&](bool waits) { told.push_back(waits); });
  DWORD number = 0;
  EXPECT_EQ(Work(worker, TestJob::kCount, &number), S_OK);
  EXPECT_EQ(told, std::vector<bool>());
  EXPECT_EQ(Work(worker, TestJob::kWait, &number), S_OK);
  EXPECT_EQ(told, std::vector({true, false, true, false}));
  told.clear();
  {
    const sys::LongWait wait;
    EXPECT_EQ(Work(worker, TestJob::kWait, &number), S_OK);
  }
  EXPECT_EQ(told, std::vector({true, false})) << "it is one wait";
}

TEST_F(LocalServerTest, PassesValuesBothWays) {
  const Ptr<ITestWorker> worker = NewWorker();
  DWORD number = 41;
  EXPECT_EQ(Work(worker, TestJob::kCount, &number), S_OK);
  EXPECT_EQ(number, 42);
  EXPECT_EQ(Work(worker, TestJob::kCountAndFail, &number), E_ACCESSDENIED);
  EXPECT_EQ(number, 43);
  EXPECT_EQ(worker->Measure(com::Bstr(std::u16string(100'000, u'\0')).get(), &number), S_OK);
  EXPECT_EQ(number, 100'000);
  EXPECT_EQ(worker->Measure(com::Bstr(u"").get(), &number), S_OK);
  EXPECT_EQ(worker->Measure(nullptr, &number), S_FALSE);
  EXPECT_EQ(number, 0);

  EXPECT_TRUE(worker.As<IDispatch>());
  EXPECT_FALSE(worker.As<IStream>());
  EXPECT_EQ(ProcessOf(NewWorker()), ProcessOf(worker));
  EXPECT_TRUE(com::Create<ITestWorker>(CLSID_TestWorker));
}

TEST_F(LocalServerTest, KeepsNoMemoryOfALargeCall) {
  const Ptr<ITestWorker> worker = NewWorker();
  DWORD before = 0, length = 0, after = 0;
  EXPECT_EQ(Work(worker, TestJob::kTellMemory, &before), S_OK);
  EXPECT_EQ(worker->Measure(com::Bstr(std::u16string(1'000'000, u'x')).get(), &length), S_OK);
  EXPECT_EQ(Work(worker, TestJob::kTellMemory, &after), S_OK);
  EXPECT_LT(after, before + 500'000);
}

// The same script runs over a stream of this process and, from the other one, over another that holds the same.
TEST_F(LocalServerTest, StreamsBehaveAsTheirOwn) {
  const Ptr<ITestWorker> worker = NewWorker();
  for (DWORD seed = 0; seed < 20; ++seed) {
    // Shorter and longer than what comes with the call, and standing within that, at its end or behind it.
    std::string content(std::array{7, 0, 65'536, 100'000}[seed % 4], '\0');
    std::ranges::generate(content, std::minstd_rand(seed));
    const Ptr<IStream> own = com::NewMemoryStream(content), given = com::NewMemoryStream(content);
    for (const auto& stream : {own, given}) {
      stream->Seek(std::array{0, 3, 7, 65'536, 70'000}[seed % 5], STREAM_SEEK_SET, nullptr);
    }
    const Ptr<IStream> report = com::NewMemoryStream();
    ASSERT_EQ(worker->RunScript(seed, given.get(), report.get()), S_OK);
    const std::string expected_report = RunStreamScript(seed, own.get());
    std::string text, expected;
    com::ReadAll(report.get(), &text);
    ASSERT_EQ(text, expected_report);
    ULONGLONG position = 0, expected_position = 0;
    own->Seek(0, STREAM_SEEK_CUR, &expected_position);
    given->Seek(0, STREAM_SEEK_CUR, &position);
    EXPECT_EQ(position, expected_position);
    com::ReadAll(own.get(), &expected);
    com::ReadAll(given.get(), &text);
    EXPECT_TRUE(text == expected);
  }
}

TEST_F(LocalServerTest, AWriteThatDoesNotArriveFailsTheCall) {
  const Ptr<ITestWorker> worker = NewWorker();
  for (const TestJob job : {TestJob::kWrite, TestJob::kCommit}) {
    DWORD written;
    EXPECT_EQ(Work(worker, job, &written, com::Make<TestStream>().get()), STG_E_MEDIUMFULL);
  }
}

TEST_F(LocalServerTest, TellsHowACallDied) {
  const Ptr<IStream> stream = com::NewMemoryStream();
  const Ptr<ITestWorker> worker = NewWorker();
  DWORD number = 1;
  EXPECT_EQ(Work(worker, TestJob::kThrow, &number), HRESULT(0x80010105));
  EXPECT_EQ(number, 0);
  EXPECT_EQ(Work(worker, TestJob::kKeep, &number, stream.get()), S_OK);
  EXPECT_EQ(Work(worker, TestJob::kUseKept, &number), S_OK);
  EXPECT_EQ(number, 0x80010108);

  const pid_t process = ProcessOf(worker);
  EXPECT_EQ(Work(worker, TestJob::kExit, &number), HRESULT(0x800706BE));
  EXPECT_EQ(number, 0);
  number = 1;
  EXPECT_EQ(Work(worker, TestJob::kCount, &number), HRESULT(0x800706BF));
  EXPECT_EQ(number, 0);

  // The socket's file is still there, and nobody listens.
  EXPECT_NE(ProcessOf(NewWorker()), process);
  EXPECT_EQ(Work(NewWorker(), TestJob::kWaitAndExit, &number), HRESULT(0x8007071A));
}

// The others' callers can begin again without a doubt.
TEST_F(LocalServerTest, ACallThatEndsTheProcessTakesNoOtherAlong) {
  constexpr int kOthers = 5;
  const struct {
    TestJob job;
    HRESULT result;
  } cases[] = {{TestJob::kOverdraw, HRESULT(0x80070718)},
               {TestJob::kCrash, HRESULT(0x8007042B)},
               {TestJob::kCrashLater, HRESULT(0x8007042B)}};
  for (const auto& c : cases) {
    const Ptr<ITestWorker> worker = NewWorker();
    std::list<Ptr<TestStream>> streams;
    std::list<std::jthread> others;
    for (int i = 0; i < kOthers; ++i) {
      streams.push_back(com::Make<TestStream>());
      others.emplace_back([&worker, stream = streams.back()] {
        DWORD read;
        EXPECT_EQ(Work(worker, TestJob::kReadAndStay, &read, stream.get()), HRESULT(0x8007071A));
      });
      WaitFor(streams.back()->reached);
      streams.back()->may_go_on.Set();
    }
    for (int i = 0; i < kOthers; ++i) {  // whose next call meets the end at any moment
      others.emplace_back([&worker] {
        DWORD number;
        HRESULT result = S_OK;
        while (result == S_OK) result = Work(worker, TestJob::kCount, &number);
        EXPECT_TRUE(result == HRESULT(0x8007071A) || result == HRESULT(0x800706BF)) << result;
      });
    }
    DWORD number = 0;
    EXPECT_EQ(Work(worker, c.job, &number), c.result);
  }
}

TEST_F(LocalServerTest, APlaceHasAProcessOfItsOwn) {
  const Ptr<ITestWorker> usual = NewWorker();
  const auto process_at = [](const GUID& place) {
    Ptr<ITestWorker> worker;
    EXPECT_EQ(com::CreateInServer(place, CLSID_TestWorker, ITestWorker::kId, worker.OutVoid()), S_OK);
    return std::pair(worker, ProcessOf(worker));
  };
  const GUID places[] = {sys::NewGuid(), sys::NewGuid()};
  const auto [first, first_process] = process_at(places[0]);
  EXPECT_EQ(process_at(places[0]).second, first_process);
  EXPECT_NE(process_at(places[1]).second, first_process);
  EXPECT_NE(ProcessOf(usual), first_process);
  EXPECT_TRUE(com::EndLocalServer(CLSID_TestWorker, "", places[0]));
  EXPECT_TRUE(Ends(first_process));
  EXPECT_EQ(ProcessOf(NewWorker()), ProcessOf(usual));
}

TEST_F(LocalServerTest, TellsWhenThereIsNoServer) {
  sys::SetServiceStartTimeOut(200);
  for (const char* program : {"/nowhere/program", "/bin/true", "/bin/yes"}) {
    Register(program);
    NewWorker(HRESULT(0x800706BA));
  }
  Register("");
  NewWorker(REGDB_E_CLASSNOTREG);
}

TEST_F(LocalServerTest, ServesManyCallsAtOnce) {
  constexpr int kCalls = 100;
  const Ptr<ITestWorker> worker = NewWorker();
  std::vector<Ptr<TestStream>> streams;
  std::vector<std::thread> threads;
  for (int i = 0; i < kCalls; ++i) {
    streams.push_back(com::Make<TestStream>());
    threads.emplace_back([&worker, stream = streams.back()] {
      DWORD read = 1;
      EXPECT_EQ(Work(worker, TestJob::kRead, &read, stream.get()), S_OK);
      EXPECT_EQ(read, 0);
    });
  }
  for (const auto& stream : streams) WaitFor(stream->reached);
  DWORD number = 0;
  EXPECT_EQ(Work(worker, TestJob::kCount, &number), S_OK);
  EXPECT_TRUE(NewWorker());
  for (const auto& stream : streams) stream->may_go_on.Set();
  for (std::thread& thread : threads) thread.join();
}

TEST_F(LocalServerTest, EndsWithItsClients) {
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  testing_support::Child client([&] {
    const Ptr<ITestWorker> worker = NewWorker();
    const pid_t process = ProcessOf(worker);
    if (write(ends[1], &process, sizeof process) < 0) return false;
    DWORD read;  // it is killed in this call
    return Work(worker, TestJob::kRead, &read, com::Make<TestStream>().get()) == S_OK;
  });
  pid_t process;
  ASSERT_EQ(read(ends[0], &process, sizeof process), ssize_t(sizeof process));
  Ptr<ITestWorker> worker = NewWorker();
  EXPECT_EQ(ProcessOf(worker), process);
  client.Kill();
  EXPECT_EQ(ProcessOf(worker), process);

  // The server has none of its client's open files.
  close(ends[1]);
  EXPECT_EQ(read(ends[0], &process, sizeof process), 0);
  close(ends[0]);

  process = ProcessOf(worker);
  worker.Reset();
  EXPECT_TRUE(Ends(process));
}

// While one process ends with its last client, the next one already asks.
TEST_F(LocalServerTest, NobodyMeetsAProcessThatEnds) {
  const auto work = [] {
    for (int i = 0; i < 50; ++i) {
      DWORD number = 0;
      if (Work(NewWorker(), TestJob::kCount, &number) != S_OK) return false;
    }
    return true;
  };
  testing_support::Child first(work), second(work), third(work);
  std::thread thread([&] { EXPECT_TRUE(work()); });
  EXPECT_TRUE(work());
  thread.join();
  EXPECT_TRUE(first.Succeeds());
  EXPECT_TRUE(second.Succeeds());
  EXPECT_TRUE(third.Succeeds());
}

TEST_F(LocalServerTest, OneThatOthersHaveUsedUpIsStartedAgain) {
  const std::string mark = sys::InstallationFolder() + "/mark";
  ASSERT_TRUE(sys::ReplaceFile(mark, ""));
  Register(TEST_WORKER_PROGRAM " " + mark);
  DWORD number = 0;
  EXPECT_EQ(Work(NewWorker(), TestJob::kCount, &number), S_OK);
  EXPECT_FALSE(sys::FileExists(mark));
}

TEST_F(LocalServerTest, AnotherProcessTakesOverFromOneThatCloses) {
  const Ptr<ITestWorker> worker = NewWorker();
  DWORD number = 0;
  EXPECT_EQ(Work(worker, TestJob::kClose, &number), S_OK);
  EXPECT_EQ(Work(worker, TestJob::kCount, &number), S_OK);
  const Ptr<ITestWorker> next = NewWorker();
  EXPECT_NE(ProcessOf(next), ProcessOf(worker));

  // Two calls at once need a second connection, which only the new process takes.
  const Ptr<TestStream> stream = com::Make<TestStream>();
  std::thread caller([&] {
    DWORD read;
    EXPECT_EQ(Work(worker, TestJob::kRead, &read, stream.get()), S_OK);
  });
  WaitFor(stream->reached);
  EXPECT_EQ(Work(worker, TestJob::kCount, &number), HRESULT(0x80010108));
  stream->may_go_on.Set();
  caller.join();
  EXPECT_EQ(Work(worker, TestJob::kExit, &number), HRESULT(0x800706BE));
}

TEST_F(LocalServerTest, OwnClassesComeFirst) {
  const com::ClassObject own(CLSID_TestWorker, [](const IID&, void**) { return E_ACCESSDENIED; });
  NewWorker(E_ACCESSDENIED);
}

}  // namespace
