// Transfers of one file over HTTP that run on a thread of their own, while the caller asks how far they are. An upload
// is a PUT, a download a GET. Jobs end with their manager. The library is `background_transfer`.
//
//   manager->CreateJob(u"name", BG_JOB_TYPE_DOWNLOAD, &id, job.Out());
//   job->AddFile(u"http://example.org/a.zip", u"/folder/a.zip");
//   job->Resume();
//   ... until GetState gives BG_JOB_STATE_TRANSFERRED or an error ...
//   job->Complete();
#pragma once

#include <chrono>
#include <string>
#include <string_view>

#include "platform/com/unknown.h"

enum BG_JOB_TYPE : DWORD { BG_JOB_TYPE_DOWNLOAD = 0, BG_JOB_TYPE_UPLOAD = 1 };
enum BG_JOB_PRIORITY : DWORD { BG_JOB_PRIORITY_NORMAL = 2 };
enum BG_JOB_STATE : DWORD {
  BG_JOB_STATE_QUEUED = 0,
  BG_JOB_STATE_CONNECTING = 1,
  BG_JOB_STATE_TRANSFERRING = 2,
  BG_JOB_STATE_SUSPENDED = 3,
  BG_JOB_STATE_ERROR = 4,
  BG_JOB_STATE_TRANSIENT_ERROR = 5,  // no connection, a 5xx answer, silence; the job does not try again either
  BG_JOB_STATE_TRANSFERRED = 6,
  BG_JOB_STATE_ACKNOWLEDGED = 7,
  BG_JOB_STATE_CANCELLED = 8,
};
enum BG_ERROR_CONTEXT : DWORD { BG_ERROR_CONTEXT_LOCAL_FILE = 4, BG_ERROR_CONTEXT_REMOTE_FILE = 5 };
enum : ULONG { BG_NOTIFY_JOB_TRANSFERRED = 1, BG_NOTIFY_JOB_ERROR = 2 };
enum BG_AUTH_TARGET : DWORD { BG_AUTH_TARGET_SERVER = 1 };
enum BG_AUTH_SCHEME : DWORD { BG_AUTH_SCHEME_BASIC = 1 };

constexpr ULONGLONG BG_SIZE_UNKNOWN = ~ULONGLONG(0);
constexpr HRESULT BG_S_UNABLE_TO_DELETE_FILES = 0x0020001A;
constexpr HRESULT BG_E_NOT_FOUND = HRESULT(0x80200001);
constexpr HRESULT BG_E_INVALID_STATE = HRESULT(0x80200002);
constexpr HRESULT BG_E_EMPTY = HRESULT(0x80200003);
constexpr HRESULT BG_E_ERROR_INFORMATION_UNAVAILABLE = HRESULT(0x8020000F);
constexpr HRESULT BG_E_TOO_MANY_FILES = HRESULT(0x8020001C);

struct BG_JOB_PROGRESS {
  ULONGLONG BytesTotal = BG_SIZE_UNKNOWN;
  ULONGLONG BytesTransferred = 0;
  ULONG FilesTotal = 0;
  ULONG FilesTransferred = 0;
};

struct BG_AUTH_CREDENTIALS {
  BG_AUTH_TARGET Target;
  BG_AUTH_SCHEME Scheme;
  std::u16string UserName;
  std::u16string Password;
};

struct IBackgroundCopyFile : IUnknown {
  static constexpr IID kId = sys::Guid("{01B7BD23-FB88-4A77-8490-5891D3E4653A}");
  virtual HRESULT GetRemoteName(std::u16string* url) = 0;
};

struct IBackgroundCopyError : IUnknown {
  static constexpr IID kId = sys::Guid("{19C613A0-FCB8-4F28-81AE-897C3D078F81}");
  virtual HRESULT GetError(BG_ERROR_CONTEXT* context, HRESULT* code) = 0;  // 0x80190000 + the status, if there is one
  virtual HRESULT GetErrorDescription(DWORD language, std::u16string* description) = 0;  // always English
  virtual HRESULT GetFile(IBackgroundCopyFile** file) = 0;
};

struct IBackgroundCopyJob : IUnknown {
  static constexpr IID kId = sys::Guid("{37668D37-507E-4160-9316-26306D150B12}");
  virtual HRESULT AddFile(std::u16string_view url, std::u16string_view local_path) = 0;  // one a job
  virtual HRESULT SetPriority(BG_JOB_PRIORITY priority) = 0;
  virtual HRESULT SetNotifyInterface(IUnknown* callback) = 0;  // held until Complete or Cancel
  virtual HRESULT SetNotifyFlags(ULONG flags) = 0;
  virtual HRESULT Resume() = 0;  // a new job is suspended until then
  virtual HRESULT GetState(BG_JOB_STATE* state) = 0;
  virtual HRESULT GetType(BG_JOB_TYPE* type) = 0;
  virtual HRESULT GetProgress(BG_JOB_PROGRESS* progress) = 0;
  virtual HRESULT GetError(IBackgroundCopyError** error) = 0;
  virtual HRESULT GetDisplayName(std::u16string* name) = 0;
  // Both wait for the job's thread, and so for a call-back that runs.
  virtual HRESULT Cancel() = 0;    // at once; nothing of a download stays
  virtual HRESULT Complete() = 0;  // of a transferred job; a download appears under its local name only now
};

struct IBackgroundCopyJob2 : IBackgroundCopyJob {
  static constexpr IID kId = sys::Guid("{54B50739-686F-45EB-9DFF-D6A9A0FAA9AF}");
  // Before Resume. They are sent only to a server that asks for their scheme.
  virtual HRESULT SetCredentials(const BG_AUTH_CREDENTIALS* credentials) = 0;
};

// Called on the job's thread, when the job has its new state. It may ask the job anything, but not end it.
struct IBackgroundCopyCallback : IUnknown {
  static constexpr IID kId = sys::Guid("{97EA99C7-0186-4AD4-8DF9-C5B4E0ED6B22}");
  virtual HRESULT JobTransferred(IBackgroundCopyJob* job) = 0;
  virtual HRESULT JobError(IBackgroundCopyJob* job, IBackgroundCopyError* error) = 0;  // transient ones too
  virtual HRESULT JobModification(IBackgroundCopyJob* job, DWORD reserved) = 0;        // no flag asks for it
};

struct IBackgroundCopyManager : IUnknown {
  static constexpr IID kId = sys::Guid("{5CE34C0D-0DC9-4C1F-897C-DAA1B78CEE7C}");
  virtual HRESULT CreateJob(std::u16string_view name, BG_JOB_TYPE type, GUID* id, IBackgroundCopyJob** job) = 0;
  virtual HRESULT GetJob(const GUID& id, IBackgroundCopyJob** job) = 0;  // neither completed nor cancelled
};

namespace net {

// `timeout` is for connecting, and for each silence.
com::Ptr<IBackgroundCopyManager> MakeBackgroundCopyManager(std::chrono::milliseconds timeout = std::chrono::minutes(3));

}  // namespace net
