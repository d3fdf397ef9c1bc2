// Fetches one update file from the update servers that a configuration names. A download blocks its caller and leaves
// two answers: the result code, which is 0 for most failures too, and the status. Its log is updfetch.txt. The library
// is `updfetch`.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "platform/system/path.h"

struct UpdateConfig;
class DownloadStateContext;

namespace updfetch {

enum DownloadStatus : LONG {
  Downloaded = 0,
  UpToDate = 1,
  ConnectionError = 3,  // also a body that is cut or too large, and an answer that is not the file
  ArchiveCorrupt = 4,   // also one that unpacks to too much
  UnpackError = 5,
  Aborted = 6,               // by a stop, or by a version file without a valid stamp
  AuthenticationFailed = 7,  // by HTTP, at the server or the proxy
  Busy = 8,                  // another context has the same target
  OtherError = 9,            // no server, or a local file that cannot be written
};

enum ProgressEvent : DWORD {
  kConnecting = 1,
  kConnected = 2,
  kConnectionClosed = 3,
  kNameResolved = 4,
  kResolvingName = 5,
  kResponseReceived = 6,
  kRequestSent = 7,
};

// Called on the thread that downloads. `information` is a host's name, its address, or empty.
using ProgressCallback = void (*)(std::uintptr_t data, DWORD event, const char* information);

// For a download, and for all that one archive unpacks to: the mail queue lies on the same disk.
constexpr ULONGLONG kSizeLimit = 512 << 20;

// The name of a file's version file, on the server and here: "spam.zip" has "spam.txt".
inline std::string VersionFileName(const std::string& name) {
  const size_t dot = name.rfind('.');
  return dot == name.npos ? name : name.substr(0, dot) + ".txt";
}

// What UPDL_Download keeps beside `target`, which is the local path and the file name. Without the version file the
// next call fetches the archive again.
inline std::string LocalVersionFile(const std::string& target) {
  return sys::JoinPath(sys::FolderOf(target), VersionFileName(sys::FileNameOf(target)));
}
inline std::string UnpackFolder(const std::string& target) {
  return target + ".unzipped";
}

}  // namespace updfetch

extern "C" {

PLATFORM_API HRESULT UPDL_CreateStateContext(DownloadStateContext** context);
// Only now are the targets of its downloads free for other contexts. Any thread may call it.
PLATFORM_API void UPDL_ReleaseContext(DownloadStateContext* context);

// Fetches an archive when the server's version file is newer than the local one, tests it and unpacks it. A missing
// local folder is made. The reserved arguments are 0. The result is S_FALSE when the target cannot be locked.
PLATFORM_API HRESULT UPDL_Download(const UpdateConfig* config, DownloadStateContext* context,
                                   updfetch::ProgressCallback callback, std::uintptr_t data, DWORD reserved1,
                                   DWORD reserved2, DWORD reserved3, LONG* status);
// Fetches one file, by HTTP only, without version file and unpacking. A success leaves the status as it is: set it to 0
// first. The result is S_FALSE after a stop too.
PLATFORM_API HRESULT UPDL_DownloadFile(const UpdateConfig* config, DownloadStateContext* context,
                                       updfetch::ProgressCallback callback, std::uintptr_t data, DWORD reserved1,
                                       DWORD reserved2, DWORD reserved3, LONG* status);

// From any thread: ends the context's download at once, or its next one.
PLATFORM_API HRESULT UPTL_Stop(DownloadStateContext* context);

// For tests: another limit than kSizeLimit, for all downloads of the process.
PLATFORM_API void UPDL_SetSizeLimit(ULONGLONG bytes);
}

namespace updfetch {

struct Releaser {
  void operator()(DownloadStateContext* context) const { UPDL_ReleaseContext(context); }
};
using Context = std::unique_ptr<DownloadStateContext, Releaser>;

}  // namespace updfetch
