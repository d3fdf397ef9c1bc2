// Downloads as the tasks need them, and what follows when one has been applied.
#pragma once

#include "outside/updconfig/updconfig.h"
#include "update/frame/failure.h"
#include "update/updfetch/updfetch.h"

namespace update {

// `failure` is the format of an update::Fail, and takes the result.
void SetProperty(UpdateConfig& config, LONG number, const com::Variant& value, const char* failure);

struct DownloadEnd {
  HRESULT result;
  LONG status;

  bool is(updfetch::DownloadStatus wanted) const { return result == S_OK && status == wanted; }
  std::string StatusText() const;
};

// Nobody else can download the same files as long as it exists.
class Downloader {
 public:
  // `failure` is as above.
  explicit Downloader(const char* failure, updfetch::ProgressCallback callback = nullptr, std::uintptr_t data = 0);

  DownloadEnd File(const UpdateConfig& config) { return Run(UPDL_DownloadFile, config); }
  DownloadEnd Archive(const UpdateConfig& config) { return Run(UPDL_Download, config); }
  void Stop() { UPTL_Stop(context_.get()); }  // from any thread

 private:
  DownloadEnd Run(decltype(UPDL_Download) download, const UpdateConfig& config);

  updfetch::Context context_;
  const updfetch::ProgressCallback callback_;
  const std::uintptr_t data_;
};

// An archive's local version file makes updfetch answer "nothing newer", whether or not the archive was of any use. So
// the file is removed, when this object is made and when it goes, unless a copy tells that its archive was applied: a
// failure, a stop and a killed process all lead to a new download.
class ArchiveVersion {
 public:
  explicit ArchiveVersion(const std::string& archive);
  ~ArchiveVersion() { RemoveUnlessApplied(); }
  ArchiveVersion(const ArchiveVersion&) = delete;
  ArchiveVersion& operator=(const ArchiveVersion&) = delete;

  void MarkApplied() const;

 private:
  void RemoveUnlessApplied() const;

  const std::string file_;
  const std::string copy_;
};

// The filters load their files only at a refresh. A failure is only logged.
void TriggerRefresh(const Log& log, std::u16string_view application_folder);

}  // namespace update
