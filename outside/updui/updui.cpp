#include "outside/updui/updui.h"

#include "platform/ui/dialog.h"
#include "platform/ui/host.h"
#include "platform/ui/loop.h"
#include "update/frame/download.h"
#include "update/frame/worker.h"

namespace updui {
namespace {

enum Message {
  kAsking = 22911,
  kReceiving,
  kListUpdated,
  kCurrent,
  kCancelled,
  kFailed,
  kListUnusable,
  kBadRevision,
  kNoConnection,
  kDamaged,
  kNotUnpacked,
  kBadStamp,
  kNotAdmitted,
  kBusy,
  kOtherReason,
};

constexpr std::pair<updfetch::DownloadStatus, Message> kReasons[] = {
    {updfetch::ConnectionError, kNoConnection},     {updfetch::ArchiveCorrupt, kDamaged},
    {updfetch::UnpackError, kNotUnpacked},          {updfetch::Aborted, kBadStamp},
    {updfetch::AuthenticationFailed, kNotAdmitted}, {updfetch::Busy, kBusy}};

Message ReasonOf(LONG status) {
  for (const auto& [known, reason] : kReasons)
    if (status == known) return reason;
  return kOtherReason;
}

class DownloadDialog final : public ui::Dialog {
 public:
  DownloadDialog() : Dialog(22910) {}

  // Shows the window while a worker runs the download, which has to end soon once `stop` is set. It throws what that
  // has thrown.
  void Run(std::function<void()> download) {
    download_ = std::move(download);
    DoModal();
  }
  void TellFailure(Message reason) const {
    stop_was_asked_ ? ui::Inform(kCancelled) : ui::ShowError(kFailed, ui::Text(reason));
  }

  // For updfetch, with `address()` as its data.
  static void OnProgress(std::uintptr_t dialog, DWORD event, const char* information);
  std::uintptr_t address() { return reinterpret_cast<std::uintptr_t>(this); }

  sys::Event stop{true};

 private:
  enum { kStatus = 1015 };

  void OnInitDialog() override {
    StartWorker(download_, [this](std::exception_ptr fault) {
      EndDialog(ui::kOk);
      if (fault) std::rethrow_exception(fault);
    });
  }
  void OnCancel() override {
    Item(ui::kCancel).Enable(false);
    stop_was_asked_ = true;
    stop.Set();
  }

  std::function<void()> download_;
  bool stop_was_asked_ = false;
};

// The worker's end is posted later than these, so the dialog is still there.
void DownloadDialog::OnProgress(std::uintptr_t dialog, DWORD event, const char*) {
  if (event != updfetch::kRequestSent && event != updfetch::kResponseReceived) return;
  const Message step = event == updfetch::kRequestSent ? kAsking : kReceiving;
  ui::Loop::Post([=] { reinterpret_cast<DownloadDialog*>(dialog)->Label(kStatus).SetText(ui::Text(step)); });
}

std::string ArchiveOf(const UpdateConfig& config) {
  const auto text = [&](LONG property) {
    com::Variant value;
    com::Check(UPDL_GetProp(&config, property, value.Out()));
    return text::ToUtf8(value.Text());
  };
  return sys::JoinPath(text(UPTL_VALUEID_LOCALPATH), text(UPTL_VALUEID_FILENAME));
}

}  // namespace

void DownloadBlockList(PhishingDownloadRequest& request) {
  DownloadDialog dialog;
  phishupdate::UpdateRequest files = request.files;
  files.progress = DownloadDialog::OnProgress;
  files.progress_data = dialog.address();
  LONG status = updfetch::OtherError;
  dialog.Run([&] { request.result = phishupdate::UpdateBlockList(*request.config, files, dialog.stop, &status); });

  switch (request.result) {
    case phishupdate::kApplied:
      return ui::Inform(kListUpdated);
    case phishupdate::kNothingToDo:
      return ui::Inform(kCurrent);
    case phishupdate::kUpdateFailed:
      return dialog.TellFailure(kListUnusable);
    default:
      return dialog.TellFailure(status == updfetch::Downloaded ? kBadRevision : ReasonOf(status));
  }
}

LONG DownloadArchive(const UpdateConfig& config, const std::function<bool(const std::string&)>& take) {
  const std::string archive = ArchiveOf(config);
  DownloadDialog dialog;
  update::Downloader downloader("Failed to create download object: 0x%x", DownloadDialog::OnProgress, dialog.address());
  const update::ArchiveVersion version(archive);
  update::DownloadEnd end = {};
  dialog.Run([&] {
    const update::Log log("updui.txt", "updui", update::kLogLimit);
    const auto download = [&] { end = downloader.Archive(config); };
    update::RunWorker(log, dialog.stop, download, [&] { downloader.Stop(); });
  });

  if (end.is(updfetch::UpToDate)) {
    ui::Inform(kCurrent);
    return phishupdate::kNothingToDo;
  }
  if (!end.is(updfetch::Downloaded)) {
    dialog.TellFailure(ReasonOf(end.status));
    return phishupdate::kDownloadFailed;
  }
  if (!take(updfetch::UnpackFolder(archive))) return phishupdate::kUpdateFailed;
  version.MarkApplied();
  return kUpdated;
}

}  // namespace updui
