/*
 * Runs updfetch's downloads for the update tasks and turns failed preparations into exceptions. A
 * Downloader passes one state context to its downloads, through which Stop reaches them. An
 * ArchiveVersion is made before an archive's download and outlives its use: MarkApplied in between
 * decides whether the version file stays.
 */
#include "update/frame/download.h"

#include "outside/relayproxy/relayproxy.h"
#include "platform/system/file.h"

namespace update {
namespace {

constexpr std::pair<updfetch::DownloadStatus, const char*> kStatusTexts[] = {
    {updfetch::ConnectionError, "Connection error"},
    {updfetch::ArchiveCorrupt, "archive corrupt"},
    {updfetch::UnpackError, "unpacker error"},
    {updfetch::Aborted, "user aborted"},
    {updfetch::AuthenticationFailed, "authentication error"},
    {updfetch::Busy, "download already in progress"}};

}  // namespace

void SetProperty(UpdateConfig& config, LONG number, const com::Variant& value, const char* failure) {
  Require(UPDL_SetProp(&config, number, value), failure);
}

std::string DownloadEnd::StatusText() const {
  for (const auto& [known, words] : kStatusTexts) {
    if (status == known) return words;
  }
  return text::Format("unknown error: %ld", status);
}

Downloader::Downloader(const char* failure, updfetch::ProgressCallback callback, std::uintptr_t data)
    : callback_(callback), data_(data) {
  DownloadStateContext* context = nullptr;
  Require(UPDL_CreateStateContext(&context), failure);
  context_.reset(context);
}

DownloadEnd Downloader::Run(decltype(UPDL_Download) download, const UpdateConfig& config) {
  // A call that fails may leave this as it is, so DownloadEnd::is looks at the result as well.
  LONG status = updfetch::Downloaded;
  const HRESULT result = download(&config, context_.get(), callback_, data_, 0, 0, 0, &status);
  return {result, status};
}

ArchiveVersion::ArchiveVersion(const std::string& archive)
    : file_(updfetch::LocalVersionFile(archive)), copy_(file_ + ".applied") {
  RemoveUnlessApplied();
}

// When this fails the archive comes once more, which does no harm.
void ArchiveVersion::MarkApplied() const {
  // Without a version file nothing is copied. An older copy then has no equal, and the next
  // RemoveUnlessApplied deletes it.
  if (const std::optional<std::string> stamp = sys::ReadWholeFile(file_))
    sys::ReplaceFile(copy_, *stamp, sys::kGroupFile);
}

void ArchiveVersion::RemoveUnlessApplied() const {
  // Two missing files are equal as well, and there is nothing to delete. One missing file differs
  // from an empty one.
  if (sys::ReadWholeFile(file_) == sys::ReadWholeFile(copy_)) return;
  sys::DeleteFile(file_);
  sys::DeleteFile(copy_);
}

void TriggerRefresh(const Log& log, std::u16string_view application_folder) {
  CTriggerRefresh trigger;
  trigger.init(application_folder);
  // Logs each result but S_OK, even a success code such as S_FALSE.
  if (const HRESULT result = trigger.triggerGlobalRefresh()) log.Error("Failed to trigger refresh, hr=%#x", result);
}

}  // namespace update
