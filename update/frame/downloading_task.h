// An update task that fetches its data from the servers of au_servers, and counts how often that fails.
#pragma once

#include <chrono>

#include "outside/updconfig/updconfig.h"
#include "platform/text/date.h"
#include "update/frame/rows.h"
#include "update/frame/update_task.h"

namespace update {

// The keys of its texts, and the log's line for when it cannot be sent.
struct ResultMail {
  const char16_t* subject;
  const char16_t* body;
  const char* not_sent;
};
constexpr ResultMail kFailedDownloadMail = {u"ids_subject_failed_download", u"ids_body_failed_download",
                                            "Failed to send failed download notification: 0x%x"};
constexpr ResultMail kFailedUpdateMail = {u"ids_subject_failed_update", u"ids_body_failed_update",
                                          "Failed to send failed update notification: 0x%x"};

class DownloadingTask : public UpdateTask {
 public:
  DownloadingTask(const TaskNames& names, std::u16string_view registry_root, std::u16string_view application_folder);
  ~DownloadingTask() override { UPDL_Deinit(); }

 protected:
  void ReadRegistrySettings() override;
  // The proxy and the number of failures that is told: the end of each task's ReadSettings.
  void ReadDownloadSettings();

  // For HTTP, with the profile's remote path, the installation's identity, and the servers that the query gives.
  updconfig::Config NewConfig(const Rows& profile, std::u16string_view servers_query) const;

  // True when the count has reached the threshold.
  bool CountFailure();
  void ForgetFailures() { failure_count_ = 0; }
  // With the count, which then starts anew, and the whole units of time since the first failure.
  void SendFailureMail(const ResultMail& mail, std::chrono::seconds unit);
  void SendSuccessMail() const;

 private:
  void AddServerEntry(UpdateConfig& config, const Rows& server, LONG index) const;

  struct {
    bool enabled = false;
    std::u16string address;
    LONG port = 0;
    bool use_credentials = false;
    std::u16string user_name;
    std::u16string password;  // decrypted
    LONG type = 0;
  } proxy_;
  std::u16string install_id_;
  LONG failure_threshold_ = 0;
  LONG failure_count_ = 0;
  text::FileTime first_failure_ = 0;
};

}  // namespace update
