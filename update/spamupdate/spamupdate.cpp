// The task that fetches the published spam tokens and merges them into those of the Bayesian filter.
#include "outside/spamcore/spamcore.h"
#include "update/frame/download.h"
#include "update/frame/downloading_task.h"
#include "update/frame/worker.h"

namespace spamupdate {
namespace {

using update::Rows;

constexpr update::TaskNames kNames = {"spamupdate", "spamupdate.txt", u"m_spamupdate", "Spam Token Updating Service",
                                      "Checking for antispam token updates online"};
// This row is read in two places. ReadSettings takes the switch, the interval and the mail options
// from it, while FillDownloadConfig queries it afresh at each check, so a new file name or folder
// counts from the next check on.
constexpr char16_t kProfileQuery[] = u"SELECT * FROM au_profiles WHERE id='bayesian'";
constexpr char kPackedFile[] = "spam.tok";

class SpamUpdate final : public update::DownloadingTask {
 public:
  using DownloadingTask::DownloadingTask;

 private:
  void ReadSettings() override;
  void Check(sys::Event& stop) override;
  // The interval is kept in hours and handed on in minutes: 24 gives 1440.
  DWORD NextPeriod() override { return hours_ * 60; }

  updconfig::Config FillDownloadConfig(std::string* archive) const;
  bool DownloadIfNewer(sys::Event& stop, update::Downloader& downloader, const UpdateConfig& config) const;
  void MergeTokenFile(const std::string& archive) const;

  std::u16string token_file_;
  DWORD hours_ = 0;
  bool notify_on_success_ = false;
  bool notify_on_failure_ = false;
};

// The token file comes from the filter's own table, not from the update profile, so the merge goes
// into the file that the filter is set up with. For the switches, a value other than 1 means off.
void SpamUpdate::ReadSettings() {
  const Rows filter(database(), u"SELECT * FROM antispam2_spamfilter", "antispam filter table");
  token_file_ = filter.Text(u"spam_tok_file", "spam token file");
  log().Info("Spam token file: %S", token_file_);

  const Rows profile(database(), kProfileQuery, "spamupdate table");
  enabled_ = profile.Number(u"enabled", "spamupdate enable") == 1;
  log().Info("spamupdate enable: %s", update::YesOrNo(enabled_));
  hours_ = DWORD(profile.Number(u"interval", "spamupdate interval"));
  log().Info("spamupdate interval: %d", hours_);
  notify_on_success_ = profile.Number(u"enablenotifyonsuccess") == 1;
  notify_on_failure_ = profile.Number(u"enablenotifyonfail") == 1;
  ReadDownloadSettings();
}

// Only a failure mail starts the count of failures anew.
void SpamUpdate::Check(sys::Event& stop) {
  // Declared outside the attempt because it must outlast a failure in it. If it is true after a
  // failure, the archive had arrived and a later step went wrong, which decides the kind of mail
  // below.
  bool is_downloaded = false;
  const bool is_done = update::Attempt(log(), [&] {
    std::string archive;
    const updconfig::Config config = FillDownloadConfig(&archive);
    update::Downloader downloader("Failed to create download object: 0x%x");
    // Made before the download, but marked only after merge and refresh. A check that finds
    // nothing new, or that fails on the way, leaves without the mark.
    const update::ArchiveVersion version(archive);
    is_downloaded = DownloadIfNewer(stop, downloader, *config);
    if (!is_downloaded) return;
    MergeTokenFile(archive);
    // Comes after the merge, so that whoever reloads because of it finds the merged tokens.
    update::TriggerRefresh(log(), application_folder());
    version.MarkApplied();
  });
  // Finding nothing new counts as done but sends no success mail. CountFailure stands first in its
  // condition, so failures are counted even while failure mails are switched off.
  if (is_done) {
    if (is_downloaded && notify_on_success_) SendSuccessMail();
  } else if (CountFailure() && notify_on_failure_) {
    SendFailureMail(is_downloaded ? update::kFailedUpdateMail : update::kFailedDownloadMail, std::chrono::hours(1));
  }
}

// Gives back the configuration and, through `archive`, the UTF-8 path of the download target. Both
// are built from the same two columns, so MergeTokenFile looks where the downloader was told to
// write.
updconfig::Config SpamUpdate::FillDownloadConfig(std::string* archive) const {
  const Rows profile(database(), kProfileQuery, "bayseian profile");
  const std::u16string name = profile.Text(u"filename"), folder = profile.Text(u"localpath");
  updconfig::Config config = NewConfig(profile, u"SELECT * FROM au_servers WHERE type=1");
  update::SetProperty(*config, UPTL_VALUEID_FILENAME, com::Variant(name), "Failed to set config field: filename: %#x");
  update::SetProperty(*config, UPTL_VALUEID_LOCALPATH, com::Variant(folder),
                      "Failed to set config field: localpath: %#x");
  *archive = sys::JoinPath(text::ToUtf8(folder), text::ToUtf8(name));
  return config;
}

// Has three ends: true for a new archive, false when the local one is current, and an exception
// for the rest, which Attempt in Check turns into a counted failure.
bool SpamUpdate::DownloadIfNewer(sys::Event& stop, update::Downloader& downloader, const UpdateConfig& config) const {
  // Filled in by the download callback and read after RunWorker has returned.
  update::DownloadEnd end = {};
  const auto download = [&] { end = downloader.Archive(config); };
  const bool is_whole = update::RunWorker(log(), stop, download, [&] { downloader.Stop(); });
  // If the run was not whole, E_FAIL takes the place of the result, so the check fails without a
  // look at the status in `end`.
  update::Require(is_whole ? end.result : E_FAIL, "Failed to download update: 0x%x");
  if (end.is(updfetch::UpToDate)) {
    log().Info("Local files already up to date");
    return false;
  }
  // A good HRESULT is not enough, since updfetch reports a busy target as S_FALSE with the status
  // Busy. Such a status must not pass for a new archive.
  if (!end.is(updfetch::Downloaded)) update::Fail("%s", end.StatusText());
  log().Info("New update downloaded successfully");
  return true;
}

void SpamUpdate::MergeTokenFile(const std::string& archive) const {
  // The archive's path is UTF-8 and the merge takes ANSI paths, so this one goes through UTF-16
  // like the path from the database.
  const std::u16string unpacked = text::FromUtf8(sys::JoinPath(updfetch::UnpackFolder(archive), kPackedFile));
  update::Require(SpamcoreLW::MergeTokFiles(text::ToAnsi(token_file_).c_str(), text::ToAnsi(unpacked).c_str()),
                  "Failed to update token file: 0x%x");
  log().Info("New update merged with local file successfully");
}

}  // namespace
}  // namespace spamupdate

LONG ProcessInit(void** task, const char16_t* registry_root, const char16_t* application_folder,
                 const char16_t* plugin_key) {
  return update::InitTask(task, plugin_key, [&] {
    return std::make_unique<spamupdate::SpamUpdate>(spamupdate::kNames, text::View(registry_root),
                                                    text::View(application_folder));
  });
}

// `task` is the variable that ProcessInit has filled, so that call has to come first.
LONG ProcessMain(sys::Event* stop, void** task) {
  return update::RunTask(stop, task);
}
