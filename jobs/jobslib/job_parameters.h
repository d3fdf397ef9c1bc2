// What the jobs of a chain share: the settings, read anew for each run, and what one job leaves for a later one.
#pragma once

#include <atomic>
#include <string>
#include <vector>

#include "jobs/jobslib/notify_callback.h"
#include "outside/relayproxy/relayproxy.h"
#include "platform/ado/ado.h"

namespace jobs {

// All that lasts for one run. Names are those of the table's columns.
struct RunState {
  com::Ptr<_Connection> settings, config, autoallow;
  com::Ptr<IBackgroundCopyManager> transfers;
  com::Ptr<CJobNotifyCallback> callback;

  bool slave_enabled = false;
  bool master_enabled = false;
  std::string base_dir, work_dir, data_dir;
  std::string remote_virtualdir;
  std::string blacklistxmlfile, whitelistxmlfile, autoallowxmlfile, bspfile;

  std::string remote_url;
  LONG remote_port = 0;
  std::string remote_updatesfile, remote_updatesfile_format;
  bool credentials_enabled = false;
  std::u16string username, password;  // in the clear
  std::u16string last_download_id, current_transfer_guid;

  std::string remote_file;  // the name of the archive to transfer, or to publish
  std::u16string new_download_id;
  bool ids_equal = false;                      // the master has nothing new
  std::vector<std::string> archives_to_merge;  // paths of those that the filter has passed
};

class PLATFORM_API CJobParameters : public RunState {
 public:
  CJobParameters();
  ~CJobParameters();

  // True reads the settings and opens the databases; false and a failure release everything.
  bool Initialize(bool load);
  HRESULT TriggerGlobalRefresh() const { return refresh_.triggerGlobalRefresh(); }

  // For any thread.
  sys::Event& GetStopEvent() { return stop_; }
  bool IsStopEventSignalled() const { return is_stopped_; }
  void SignalStopEvent();
  void ResetStopEvent();

  bool ClearJobGuidInDB();
  bool WriteCurrentJobGuidInDB() const;
  bool WriteCurrentJobIdInDB() const;
  void WriteMarker(const char16_t* column, std::u16string_view value) const;  // fails with a _com_error

  // Jobs delete files in these two, so they throw for a folder in which other files lie.
  const std::string& WorkingFolder() const;
  const std::string& PublishedFolder() const;
  // Of a file on the master; empty without an address of http or https.
  std::string RemoteUrl(std::string_view file_name) const;

  // For the key-file jobs. They are no settings: whoever runs those jobs fills them.
  std::string key_file_name;
  std::u16string key_file_format, key_to_write, key_to_expect;

 private:
  bool Load();
  com::Ptr<_Connection> Connect(const char* method, const char* file, ado::Options options) const;
  void ReadSettings();
  void LogSettings(_Recordset& row) const;
  bool TryMarker(const char* method, const char16_t* column, std::u16string_view value) const;

  sys::Event stop_{true};
  std::atomic<bool> is_stopped_ = false;  // the same, for those who ask at every row
  CTriggerRefresh refresh_;
};

}  // namespace jobs
