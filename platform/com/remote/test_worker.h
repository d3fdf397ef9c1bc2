// A class for the tests of calls between processes.
#pragma once

#include "platform/com/bstr.h"
#include "platform/com/interfaces.h"

enum class TestJob : DWORD {
  kTellProcess,  // the result becomes the process's id
  kTellMemory,   // the bytes that it has allocated
  kCount,        // adds one to the result
  kCountAndFail,
  kThrow,
  kExit,
  kRead,         // a byte of the stream
  kReadAndStay,  // the same, and it never returns
  kWrite,        // a hundred thousand bytes into the stream
  kCommit,       // after the same, and whatever comes of it
  kWait,         // for another machine, as it tells, twice
  kWaitAndExit,  // while it still waits
  kOverdraw,     // more processor time than it allows itself
  kCrash,        // with a stack that is used up
  kCrashLater,   // on another thread that works for the call
  kKeep,         // the stream, beyond the call
  kUseKept,      // the result becomes that of using it
  kClose,        // the process takes no more clients, and goes on until kExit
};

struct ITestWorker : IDispatch {
  static constexpr IID kId = sys::Guid("{22222222-0000-4000-8000-000000000001}");
  virtual HRESULT Work(DWORD job, IStream* stream, DWORD* result) = 0;
  virtual HRESULT RunScript(DWORD seed, IStream* stream, IStream* report) = 0;
  virtual HRESULT Measure(BSTR text, DWORD* length) = 0;  // S_FALSE for a null one
};

extern const CLSID CLSID_TestWorker;
constexpr GUID kTestApplication = sys::Guid("{22222222-0000-4000-8000-000000000003}");

// A reproducible sequence of operations, and a line about the outcome of each.
std::string RunStreamScript(DWORD seed, IStream* stream);
