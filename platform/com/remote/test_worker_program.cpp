// The program that the tests call, in the place that it is given. It ends with its last client, or when it is told to.
// When it can delete the file that it is given, it starts well and ends, and nobody reaches it.
#include <malloc.h>
#include <unistd.h>

#include "platform/com/local_server.h"
#include "platform/com/remote/test_worker.h"
#include "platform/com/stream.h"
#include "platform/system/break_off.h"
#include "platform/system/clock.h"
#include "platform/system/effort.h"
#include "platform/system/long_wait.h"
#include "platform/system/threads.h"

// It crashes on purpose, of which no sanitizer needs to report.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
  return "handle_segv=0";
}
extern "C" __attribute__((visibility("default"))) const char* __tsan_default_options() {
  return "handle_segv=0";
}

namespace {

constexpr DWORD kLongestTest = 100'000;  // a failed test leaves no process behind

// Null until main has built the server; a call may arrive before that.
std::atomic<com::LocalServer*> server = nullptr;
std::atomic<bool> goes_on = false;

// Depth only grows from 0, so the stack is gone long before the number could turn negative. The
// volatile array and the addition after the inner call keep each frame in use.
int UseUpStack(int depth) {  // NOLINT(misc-no-recursion)
  volatile char room[1000] = {};
  return depth < 0 ? 0 : UseUpStack(depth + 1) + room[depth % 1000];
}

class TestWorker final : public com::Object<com::Dual<ITestWorker>> {
 public:
  HRESULT Work(DWORD job, IStream* stream, DWORD* result) override {
    char byte = 0;
    switch (TestJob(job)) {
      case TestJob::kTellProcess:
        *result = DWORD(getpid());
        return S_OK;
      case TestJob::kTellMemory:
        *result = DWORD(mallinfo2().uordblks + mallinfo2().hblkhd);
        return S_OK;
      case TestJob::kCount:
        ++*result;
        return S_OK;
      case TestJob::kCountAndFail:
        // The new count still reaches the caller: ServeCall runs Return for each argument even
        // when the method fails.
        ++*result;
        return E_ACCESSDENIED;
      case TestJob::kThrow:
        // Unlike above, the exception leaves ServeCall before Return, so this count isn't added to
        // the results.
        ++*result;
        throw std::runtime_error("test");
      case TestJob::kExit:
        sys::BreakOff(0);
      case TestJob::kWaitAndExit: {
        // A named object, so that the wait lasts until the process breaks off.
        const sys::LongWait wait;
        sys::BreakOff(0);
      }
      case TestJob::kOverdraw:
        sys::Effort::Current()->Allow(std::chrono::milliseconds(1));
        while (true) sys::TickCount();
      case TestJob::kCrash:
        return HRESULT(UseUpStack(0));
      case TestJob::kCrashLater:
        std::ignore = sys::QueueWork(std::abort);
        sys::FinishWork();
        return S_OK;
      case TestJob::kWait:
        // Each temporary ends with its statement, which makes two separate waits.
        for (int i = 0; i < 2; ++i) sys::LongWait();
        return S_OK;
      case TestJob::kRead:
        return stream->Read(&byte, 1, result);
      case TestJob::kReadAndStay:
        stream->Read(&byte, 1, result);
        sys::Sleep(kLongestTest);
        return S_OK;
      case TestJob::kWrite:
        return stream->Write(std::string(100'000, 'x').data(), 100'000, result);
      case TestJob::kCommit:
        stream->Write(std::string(100'000, 'x').data(), 100'000, result);
        stream->Commit(0);
        return S_OK;
      case TestJob::kKeep:
        kept_ = stream;
        return S_OK;
      case TestJob::kUseKept:
        *result = DWORD(kept_->Write(&byte, 1, nullptr));
        return S_OK;
      case TestJob::kClose:
        // Set before Close, because main looks at it as soon as the server is closed and would
        // otherwise return.
        goes_on = true;
        // Blocks while the pointer is still null, until main stores it and notifies.
        server.wait(nullptr);
        server.load()->Close();
        return S_OK;
    }
    return E_NOTIMPL;
  }
  HRESULT RunScript(DWORD seed, IStream* stream, IStream* report) override {
    return com::WriteAll(report, RunStreamScript(seed, stream));
  }
  HRESULT Measure(BSTR text, DWORD* length) override {
    *length = SysStringLen(text);
    // Both a null and an empty text have length 0; only the result tells them apart.
    return text ? S_OK : S_FALSE;
  }

 private:
  // Belongs to one object, and the factory in main makes a new one for each request: kUseKept has
  // to follow kKeep on the same worker.
  com::Ptr<IStream> kept_;
};

}  // namespace

int main(int count, char** arguments) {
  // An argument that is a GUID normally names no file, so unlink fails and the program goes on as
  // a server.
  if (count > 1 && unlink(arguments[1]) == 0) {
    const com::LocalServer elsewhere(CLSID_TestWorker, com::LocalServer::Ending::kWithLastClient);
    return 0;
  }
  // Made before the server, so that the class is there when the first client comes.
  const com::ClassObject worker(CLSID_TestWorker, [](const IID& id, void** object) {
    return com::Make<TestWorker>()->QueryInterface(id, object);
  });
  // Without a readable GUID the server takes the place of kTestApplication.
  const auto place = sys::ParseGuid(std::string_view(count > 1 ? arguments[1] : ""));
  com::LocalServer own_server(place.value_or(kTestApplication), com::LocalServer::Ending::kWithLastClient);
  server = &own_server;
  server.notify_all();
  WaitFor(own_server.closed(), kLongestTest);
  // After kClose the process stays for a later kExit, but no longer than this.
  if (goes_on) sys::Sleep(kLongestTest);
}
