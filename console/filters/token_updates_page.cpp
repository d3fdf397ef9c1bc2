// The page that fetches published spam tokens for the Bayesian filter, and the dialog that merges them into its own.
#include "console/filters/download_config.h"
#include "console/filters/update_schedule_page.h"
#include "outside/spamcore/spamcore.h"
#include "outside/updui/updui.h"
#include "platform/text/convert.h"
#include "platform/ui/host.h"

namespace console {
namespace {

// It cannot be closed, and ends by itself with a message.
class CTokenMergeDlg final : public ui::Dialog {
 public:
  // The dialog keeps its own copies of both paths, as the worker reads them after the constructor
  // has returned.
  CTokenMergeDlg(std::u16string token_file, std::u16string downloaded)
      : Dialog(231), token_file_(std::move(token_file)), downloaded_(std::move(downloaded)) {}

  // False until the merge has succeeded, because result_ starts as E_FAIL.
  bool merged() const { return SUCCEEDED(result_); }

 private:
  enum { kMerged = 371, kNotMerged = 372 };

  void OnInitDialog() override {
    // The merge runs on a worker so that the dialog stays alive meanwhile. OnMergeDone follows in
    // either case and learns whether the worker threw.
    StartWorker([this] { MergeThread(); }, [this](std::exception_ptr fault) { OnMergeDone(fault != nullptr); });
  }

  void MergeThread() {
    g_consoleSettings.Log(kInfo, u"Merging TOK files: %s<->%s", token_file_, downloaded_);
    // The converted paths are temporaries that live until the end of this statement, which is long
    // enough for the call.
    result_ = SpamcoreLW::MergeTokFiles(text::ToAnsi(token_file_).c_str(), text::ToAnsi(downloaded_).c_str());
    g_consoleSettings.Log(kInfo, u"Ending update thread");
  }

  void OnMergeDone(bool has_thrown) {
    // A throw from the merge leaves result_ at E_FAIL, so the code below takes the branch for
    // failure without a further test.
    if (has_thrown) g_consoleSettings.Log(kError, u"Exception!");
    g_consoleSettings.Log(kInfo, u"Thread ended");
    if (merged()) {
      g_consoleSettings.Log(kInfo, u"Merge complete");
      g_consoleSettings.m_refreshTrigger.triggerGlobalRefresh();
      ui::Inform(kMerged);
    } else {
      g_consoleSettings.Log(kError, u"Failed to merge. (0x%X)", result_);
      ui::ShowError(kNotMerged);
    }
    // Both outcomes end with kOk, so callers have to ask merged() and not the result of DoModal.
    EndDialog(ui::kOk);
  }

  const std::u16string token_file_, downloaded_;
  HRESULT result_ = E_FAIL;
};

class CPageAutoDown final : public UpdateSchedulePage {
 public:
  CPageAutoDown() : UpdateSchedulePage(10051, kLogTexts, kProfile, kHours) {}

 private:
  static constexpr char16_t kProfile[] = u"bayesian";
  // The interval is in hours, from one hour to 30 days.
  static constexpr column::Limits kHours = {1, 720};
  static constexpr LogTexts kLogTexts = {.load_failed = u"CPageAutoDown::LoadSettings - failed to load AUP (0x%X)",
                                         .save_failed = u"CPageAutoDown::SaveSettings - failed to save AUP (0x%X)"};

  void OnBtDownloadNow() override {
    Attempt(u"CPageAutoDown::OnBtDownload - failed to download (0x%X)", kDownloadNotMade, OnBtDownload);
  }

  static void OnBtDownload() {
    DownloadConfig config;
    LoadUpdateDownloadConfig(kProfile, config);
    const std::u16string token_file = Open(u"SELECT * FROM antispam2_spamfilter")->Field(u"spam_tok_file").Text();
    // Without a server to load from, nothing is downloaded and the token file stays untouched.
    if (!config.RequireServer()) return;
    updui::DownloadArchive(config.get(), [&](const std::string& folder) {
      CTokenMergeDlg dialog(token_file, text::FromUtf8(sys::JoinPath(folder, "spam.tok")));
      // DoModal returns only when the merge is over, so the worker no longer needs the downloaded
      // file when the folder is handed back. The return value tells the downloader whether the
      // file could be used.
      dialog.DoModal();
      return dialog.merged();
    });
  }
};

const PagePlace kPlace(SheetId::kBayesian, 2, MakePage<CPageAutoDown>);

}  // namespace
}  // namespace console
