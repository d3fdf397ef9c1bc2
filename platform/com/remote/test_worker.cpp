/*
 * Gives the test class its two ends and offers a repeatable workout for streams. The proxy turns
 * each method into a numbered call, and the registered list names the function that unpacks it on
 * the other side. The stream script draws its operations from a seeded generator and writes down
 * every outcome, so two streams that behave alike yield the same text for the same seed.
 */
#include "platform/com/remote/test_worker.h"

#include <random>

#include "platform/com/remote_class.h"
#include "platform/text/format.h"

namespace {

class TestWorkerProxy final : public com::Proxy<ITestWorker> {
 public:
  using Proxy::Proxy;
  // The number is the method's place in the list of kTestWorker; both have to change together, or
  // a call is unpacked as another method's arguments.
  HRESULT Work(DWORD job, IStream* stream, DWORD* result) override { return Call(0, job, stream, result); }
  HRESULT RunScript(DWORD seed, IStream* stream, IStream* report) override { return Call(1, seed, stream, report); }
  HRESULT Measure(BSTR text, DWORD* length) override { return Call(2, text, length); }
};

}  // namespace

const CLSID CLSID_TestWorker = sys::Guid("{22222222-0000-4000-8000-000000000002}");

static const com::RemoteClass kTestWorker(CLSID_TestWorker, com::MakeProxy<TestWorkerProxy>, ITestWorker::kId,
                                          {com::Serve<&ITestWorker::Work>, com::Serve<&ITestWorker::RunScript>,
                                           com::Serve<&ITestWorker::Measure>});

std::string RunStreamScript(DWORD seed, IStream* stream) {
  // The standard fixes the numbers of this generator, so a seed means the same script in every
  // process.
  std::mt19937 random(seed);
  std::string report, data;
  for (int i = 0; i < 300; ++i) {
    // Sizes on both sides of what travels at once.
    const ULONG size = random() % 3 ? random() % 100 : random() % 150'000;
    ULONG count = 0;
    ULONGLONG position = 0, read = 0;
    STATSTG status = {};
    HRESULT result = S_OK;
    const DWORD operation = random() % 8;
    data.assign(size, char('a' + i % 26));
    switch (operation) {
      case 0:
      case 1:
        result = stream->Read(data.data(), size, &count);
        break;
      case 2:
      case 3:
        result = stream->Write(data.data(), size, &count);
        break;
      case 4:
        // Distances start at -50, and origin 3 doesn't exist, so failing seeks are part of the
        // script.
        result = stream->Seek(LONGLONG(size) - 50, random() % 4, &position);
        break;
      case 5:
        if (random() % 4 == 0) result = stream->SetSize(size);
        break;
      case 6:
        result = stream->Stat(&status, STATFLAG_NONAME);
        break;
      case 7:
        // The stream is both source and target here, and `position` receives the count of bytes
        // written.
        result = stream->CopyTo(stream, size / 100, &read, &position);
        break;
    }
    report += text::Format("%d: operation %lu, size %lu: 0x%08lX %lu %I64u %I64u %I64u %u\n", i, operation, size,
                           result, count, position, read, status.cbSize, std::hash<std::string>()(data));
  }
  return report;
}
