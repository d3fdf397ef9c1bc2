// The scoring engine's row of au_profiles: where its updates arrive, and what became of them. What happens here is told
// to the debugger output, not to a log.
#pragma once

#include <mutex>
#include <string>

#include "modules/framework/db_config.h"
#include "platform/system/named_mutex.h"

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

enum AttemptResult : LONG { kAttemptSucceeded = 0, kRulesNotLoaded = 2 };

// Several threads may use it.
class AuProfile {
 public:
  explicit AuProfile(const framework::OrvelQlDbConfig& database) : database_(database) {}

  // Throws an HResultException when the table cannot be opened.
  void Refresh();
  std::string local_path() const;

  // False when nothing was written.
  bool SetCurrentVersion(std::string_view version);  // "n/a" for an empty one
  bool SetLastAttemptResult(AttemptResult result);

 private:
  struct Column;
  bool Write(const Column& column, const com::Variant& value);

  const framework::OrvelQlDbConfig& database_;
  ConfigMutex config_mutex_;
  mutable std::mutex local_path_lock_;
  std::string local_path_;
};

}  // namespace scorvane
