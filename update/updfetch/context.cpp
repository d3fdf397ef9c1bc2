/*
 * Keeps a caller's log open and his download targets locked from construction to destruction, and
 * ends a download by throwing a Failure once the reason is logged.
 */
#include "update/updfetch/context.h"

#include "platform/system/run_file.h"
#include "platform/text/convert.h"

DownloadStateContext::DownloadStateContext() {
  basicInitAutoLoggingW(u"updfetch", 1, u"updfetch.txt", nullptr, nullptr, &log_);
  Info(u"Auto downloader starting");
}

DownloadStateContext::~DownloadStateContext() {
  Info(u"Auto downloader ending");
  basicTermLogging(log_);
}

void DownloadStateContext::LockTarget(const std::string& path) {
  // The files are opened unshared, so a second opening would shut out even this context.
  if (target_locks_.contains(path)) return;
  const sys::OpenOptions alone = {
      .disposition = sys::Disposition::kOpenAlways, .share = false, .delete_on_close = true, .mode = sys::kGroupFile};
  sys::File lock;
  if (!lock.Open(sys::RunFilePath("download", text::FromUtf8(path)), alone)) {
    const DWORD error = sys::LastError();
    Error(u"Failed to lock '%S': %s", path, sys::ErrorText(error));
    // A sharing violation means that another context holds the target. Other errors say nothing
    // about a rival and become OtherError.
    throw updfetch::Failure{error == ERROR_SHARING_VIOLATION ? updfetch::Busy : updfetch::OtherError, S_FALSE};
  }
  target_locks_.emplace(path, std::move(lock));
}

void DownloadStateContext::EndAsStopped() const {
  Error(u"stop requested");
  throw updfetch::Failure{updfetch::Aborted};
}
