// The scoring engine's row of au_profiles: where its updates arrive, and what became of them. What happens here is told
// to the debugger output; a write that fails also to the database's log.
#pragma once

#include <mutex>
#include <string>

#include "modules/framework/db_config.h"
#include "platform/system/named_mutex.h"
#include "platform/text/date.h"

namespace scorvane {

constexpr char16_t kModuleId[] = u"spamscore";

// Held, by any process, around each write to au_profiles.
class ConfigMutex {
 public:
  bool Lock() { return mutex_.is_valid() && mutex_.Lock(5000); }
  bool Release() { return mutex_.Unlock(); }

 private:
  sys::NamedMutex mutex_{u"Global\\OrvelConfigMutex"};
};

enum AttemptResult : LONG { kAttemptSucceeded = 0, kDownloadFailed = 1, kRulesNotLoaded = 2 };

// As it stands here until a row has been read.
struct ProfileRow {
  std::string local_path;
  bool enabled = false;
  LONG interval = 5;  // minutes
  bool notify_on_fail = true;
  bool notify_on_success = false;
};

// Several threads may use it.
class AuProfile {
 public:
  explicit AuProfile(const framework::OrvelQlDbConfig& database) : database_(database) {}

  // Throws an HResultException when the table cannot be opened.
  void Refresh();
  ProfileRow row() const;

  void SetCurrentVersion(std::string_view version);  // "n/a" for an empty one
  void SetLastAttemptResult(AttemptResult result);
  void ForgetFailedDownload();  // when the next one has found nothing newer
  void SetLastDownloadAttempt(text::FileTime local_time);

 private:
  struct Column;
  void Write(const Column& column, const com::Variant& value);
  HRESULT Update(const Column& column, const com::Variant& value);  // S_FALSE without the row

  const framework::OrvelQlDbConfig& database_;
  ConfigMutex config_mutex_;
  mutable std::mutex row_lock_;
  ProfileRow row_;
};

}  // namespace scorvane
