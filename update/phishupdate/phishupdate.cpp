// The task that keeps the anti-phishing block list up to date.
#include <random>

#include "update/frame/downloading_task.h"
#include "update/phishupdate/block_list_update.h"

namespace phishupdate {
namespace {

using update::Rows;

constexpr update::TaskNames kNames = {kLogSource, kLogFile, u"m_phishupdate", "Vozizozar2 Updating Service",
                                      "Checking for vozizozar2 updates online"};
// Used twice: for the task's settings, and at each check for the download's config.
constexpr char16_t kProfileQuery[] = u"SELECT * FROM au_profiles WHERE id='phishupdate'";

// In minutes. The jitter keeps installations from asking a server all at once.
constexpr LONG kShortestInterval = 5;
constexpr DWORD kMostJitter = 5;

// The base class supplies the schedule, the log, the count of failures and the mails. ReadSettings
// fills the request and the switches, and Check then works with what was read last.
class PhishUpdate final : public update::DownloadingTask {
 public:
  using DownloadingTask::DownloadingTask;

 private:
  void ReadSettings() override;
  void Check(sys::Event& stop) override;
  // The remainder of a division by 6 is 0 to 5, so an interval of 5 minutes becomes 5 to 10.
  DWORD NextPeriod() override { return interval_ + std::random_device()() % (kMostJitter + 1); }
  void TellPeriod(DWORD, DWORD now) const override { log().Info("Next update in %d minutes", now); }

  Outcome Update(sys::Event& stop) const;

  DWORD interval_ = 0;
  bool notify_on_success_ = false;
  bool notify_on_failure_ = false;
  // Only the application folder is fixed from the start; the four texts before it stay empty until
  // the settings are read.
  UpdateRequest request_ = {{}, {}, {}, {}, application_folder()};
};

void PhishUpdate::ReadSettings() {
  const Rows profile(database(), kProfileQuery, "phup_profiles table");
  enabled_ = profile.Number(u"enabled", "phup_profiles enable") == 1;
  log().Info("phup_profiles enable: %s", update::YesOrNo(enabled_));
  // The lower limit is applied while the number is still signed. A setting of -1 becomes 5;
  // converted first, it would be a huge interval.
  interval_ = DWORD(std::max(profile.Number(u"interval", "phup_profiles interval"), kShortestInterval));
  log().Info("phup_profiles interval: %d", interval_);
  request_.file_name = profile.Text(u"filename");
  log().Info("phup_profiles base current revision: %S", request_.file_name);
  request_.revision_prefix = profile.Text(u"filename2");
  log().Info("phup_profiles base revision: %S", request_.revision_prefix);
  request_.local_path = profile.Text(u"localpath");
  log().Info("phup_profiles local path: %S", request_.local_path);
  notify_on_success_ = profile.Number(u"enablenotifyonsuccess") == 1;
  notify_on_failure_ = profile.Number(u"enablenotifyonfail") == 1;

  // The list's path comes from another table than the profile, so the list is updated wherever
  // that table places it.
  request_.blocklist_path = Rows(database(), u"SELECT * FROM edt", "edt table").Text(u"blocklistpath");
  log().Info("block list path: %S", request_.blocklist_path);
  ReadDownloadSettings();
}

// Only failures in a row count.
void PhishUpdate::Check(sys::Event& stop) {
  const Outcome outcome = Update(stop);
  // Finding nothing new is a success too: it ends a row of failures, but sends no mail.
  if (outcome == kApplied || outcome == kNothingToDo) {
    ForgetFailures();
    if (outcome == kApplied && notify_on_success_) SendSuccessMail();
  } else if (CountFailure() && notify_on_failure_) {
    // The failure has been counted before the switch for mails is looked at, so the row goes on
    // growing while the mails are off.
    SendFailureMail(outcome == kUpdateFailed ? update::kFailedUpdateMail : update::kFailedDownloadMail,
                    std::chrono::minutes(1));
  }
}

// Builds a new config for each check, because UpdateBlockList writes file names and paths into the
// one it gets. A config that cannot be built counts as a failed download, so it joins the row of
// failures.
Outcome PhishUpdate::Update(sys::Event& stop) const {
  updconfig::Config config;
  const auto fill = [&] {
    config = NewConfig(Rows(database(), kProfileQuery, "ap profile"), u"SELECT * FROM au_servers");
  };
  if (update::Attempt(log(), fill)) return UpdateBlockList(*config, request_, stop);
  log().Error("Failed to read config, hr=%#x", E_FAIL);
  return kDownloadFailed;
}

}  // namespace
}  // namespace phishupdate

LONG ProcessInit(void** task, const char16_t* registry_root, const char16_t* application_folder,
                 const char16_t* plugin_key) {
  // The task is built inside the call, by the function passed to it, and ProcessMain later runs it
  // through the same `task` pointer.
  return update::InitTask(task, plugin_key, [&] {
    return std::make_unique<phishupdate::PhishUpdate>(phishupdate::kNames, text::View(registry_root),
                                                      text::View(application_folder));
  });
}

LONG ProcessMain(sys::Event* stop, void** task) {
  return update::RunTask(stop, task);
}
