#include "update/updfetch/updfetch.h"

#include <atomic>

#include "outside/updconfig/updconfig.h"
#include "platform/com/described.h"
#include "update/updfetch/target.h"

namespace updfetch {
namespace {

std::atomic<ULONGLONG> size_limit = kSizeLimit;

// What both kinds of download need. Making it locks the target.
class Download {
 public:
  Download(DownloadStateContext& context, const DownloadConfig& config, Progress progress)
      : context_(context),
        config_(config),
        link_(context, config, progress, size_limit),
        source_((is_ftp() ? NewFtpSource : NewHttpSource)(context, config, link_)),
        target_(context, path(), size_limit) {
    context.LockTarget(path());
  }

  void OfArchive(LONG* status) {
    if (!is_ftp()) context_.Info(u"DownloadHttp()");
    source_->Connect();
    if (!target_.IsOutdated(*source_)) {
      *status = UpToDate;
      return;
    }
    target_.Replace(*source_);
    target_.Unpack();
    target_.KeepVersion();
    *status = Downloaded;
  }

  void OfFile(LONG*) {
    if (is_ftp()) throw _com_error(E_FAIL, u"A single file is fetched only by HTTP");
    context_.Info(u"DownloadHttpFile()");
    source_->Connect();
    try {
      target_.Replace(*source_);
    } catch (Failure& failure) {
      if (failure.status == Aborted) failure.result = S_FALSE;
      throw;
    }
  }

 private:
  bool is_ftp() const { return config_.source == UPTL_SOURCE_FTP; }
  std::string path() const { return sys::JoinPath(config_.local_path, config_.file_name); }

  DownloadStateContext& context_;
  const DownloadConfig& config_;
  Link link_;
  const std::unique_ptr<Source> source_;
  Target target_;
};

// A failure without a status of its own leaves OtherError, unless the cell holds a failure already.
HRESULT Run(void (Download::*kind)(LONG*), const UpdateConfig* handle, DownloadStateContext* context, Progress progress,
            DWORD reserved, LONG* status) {
  if (!context) return E_POINTER;
  if (reserved != 0 || !status) return E_INVALIDARG;
  const LONG before = *status;
  if (kind == &Download::OfArchive) *status = OtherError;
  bool is_bad_source = false;
  const HRESULT result = com::Guard([&] {
    try {
      const DownloadConfig config = ReadDownloadConfig(handle, *context);
      is_bad_source = config.source != UPTL_SOURCE_FTP && config.source != UPTL_SOURCE_HTTP;
      if (is_bad_source) return E_INVALIDARG;
      (Download(*context, config, progress).*kind)(status);
      return S_OK;
    } catch (const Failure& failure) {
      *status = failure.status;
      return failure.result;
    } catch (const _com_error& error) {
      context->Error(u"The download is not set up properly: %s", com::ReasonOf(error));
      throw;
    }
  });
  if (FAILED(result) && *status == Downloaded) *status = OtherError;
  if (is_bad_source) *status = before;
  return result;
}

}  // namespace
}  // namespace updfetch

HRESULT UPDL_CreateStateContext(DownloadStateContext** context) {
  if (!context) return E_POINTER;
  *context = nullptr;
  return com::Guard([&] {
    *context = new DownloadStateContext;
    return S_OK;
  });
}

void UPDL_ReleaseContext(DownloadStateContext* context) {
  delete context;
}

HRESULT UPDL_Download(const UpdateConfig* config, DownloadStateContext* context, updfetch::ProgressCallback callback,
                      std::uintptr_t data, DWORD reserved1, DWORD reserved2, DWORD reserved3, LONG* status) {
  using namespace updfetch;
  return Run(&Download::OfArchive, config, context, {callback, data}, reserved1 | reserved2 | reserved3, status);
}

HRESULT UPDL_DownloadFile(const UpdateConfig* config, DownloadStateContext* context,
                          updfetch::ProgressCallback callback, std::uintptr_t data, DWORD reserved1, DWORD reserved2,
                          DWORD reserved3, LONG* status) {
  using namespace updfetch;
  return Run(&Download::OfFile, config, context, {callback, data}, reserved1 | reserved2 | reserved3, status);
}

HRESULT UPTL_Stop(DownloadStateContext* context) {
  if (!context) return E_POINTER;
  context->stop().Set();
  return S_OK;
}

void UPDL_SetSizeLimit(ULONGLONG bytes) {
  updfetch::size_limit = bytes;
}
