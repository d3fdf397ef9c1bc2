/*
 * The settings are found in an order where one leads to the next: the installation folder, the
 * base key from the ini file or the caller's default, its config subkey, and the two values there.
 * Each is put into the caller's map as soon as it is known. Missing values get defaults and a note
 * in the fallback log; only a config key that cannot be opened ends the reading.
 */
#include "common/context/module_settings.h"

#include <unistd.h>

#include "platform/system/clock.h"
#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/read_error.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace context {
namespace {

class SettingsReader {
 public:
  SettingsReader(const std::string& fallback_log, ModuleSettings* settings)
      : fallback_log_(fallback_log), settings_(settings) {}

  bool Read(std::u16string_view default_key) {
    const std::u16string folder = text::FromUtf8(sys::InstallationFolder());
    Store(MCXPROP_MODULEDIR, com::Variant(folder));
    const std::u16string base_key = ReadBaseKey(default_key);
    Store(MCXPROP_BASEREGKEY, com::Variant(base_key));
    const std::u16string config_key = base_key + u"\\config";
    Store(MCXPROP_CONFIGREGKEY, com::Variant(config_key));

    sys::RegKey config;
    const DWORD error = config.Open(sys::RegRoot::kLocalMachine, config_key);
    // What was stored up to here stays in the map, but the debug mode and the log folder are
    // absent, so a caller must not ask for them after a failure.
    if (error != ERROR_SUCCESS) {
      Log("RegOpenKeyEx FAILED opening config registry key [%S], winerr[%lu]", config_key, error);
      Log("MODULE INITIALIZATION FAILED DUE TO A CRITICAL FAILURE.");
      return false;
    }
    const auto debug = config.Number(u"debug");
    if (!debug) LogMissing(config, u"debug", "DEFAULTING TO DEBUG LOGGING MODE ON.");
    // Without the value everything is logged, as 1 stands for on.
    Store(MCXPROP_DEBUGMODE, com::Variant(debug.value_or(1)));
    const auto log_folder = config.Text(u"logdir");
    if (!log_folder) LogMissing(config, u"logdir", "DEFAULTING TO WRITING DEBUG LOGS TO THE MODULE DIRECTORY.");
    Store(MCXPROP_MODULEDEBUGLOGDIR, com::Variant(log_folder.value_or(folder)));
    return true;
  }

  // Overwrites a setting of that name, so a map can be filled again.
  void Store(const char16_t* name, com::Variant value) { (*settings_)[name] = std::move(value); }

 private:
  // A filled "usekey" wins. One that is there but empty is logged before the default is used; when
  // nothing could be read, the default is used without a word.
  std::u16string ReadBaseKey(std::u16string_view default_key) {
    const std::string file = sys::JoinPath(sys::InstallationFolder(), sys::kRegistryKeyFile);
    const auto key = sys::ReadIniValue(file, "registrykey", "usekey");
    if (key && !key->empty()) return text::FromUtf8(*key);
    if (key) {
      // The reading itself went well, so the row ends in GetLastError[0].
      Log("GetPrivateProfileString FAILED, GetLastError[%lu]", ERROR_SUCCESS);
      Log("USING DEFAULT BASE REGISTRY KEY [%S]", default_key);
    }
    return std::u16string(default_key);
  }

  void LogMissing(const sys::RegKey& key, std::u16string_view name, const char* consequence) {
    Log("RegQueryValueEx FAILED querying registry value [%S], winerr[%lu]", name, sys::ReadError(key, name));
    Log(consequence);
  }

  template <class... T>
  void Log(const char* format, const T&... values) {
    // The result is dropped: a fallback log that cannot be written does not stop the reading.
    LogToFallbackFile(fallback_log_, text::Format(format, values...));
  }

  // A reference, so the name has to outlive the reader. It does, as the reader is local to
  // ReadModuleSettings.
  const std::string& fallback_log_;
  ModuleSettings* const settings_;
};

}  // namespace

bool ReadModuleSettings(DWORD module_handle, std::u16string_view base_key, const std::string& fallback_log,
                        ModuleSettings* settings) {
  SettingsReader reader(fallback_log, settings);
  reader.Store(MCXPROP_MODULEHANDLE, com::Variant(module_handle));
  return reader.Read(base_key);
}

bool LogToFallbackFile(const std::string& name, std::string_view line) {
  const text::DateTime now = sys::LocalTime();
  // The columns are date, time, thread id and text. The year keeps two digits, 2007 becoming "07".
  const std::string row = text::Format("%02d/%02d/%02d,%02d:%02d:%02d,%lu,%s\n", now.month, now.day, now.year % 100,
                                       now.hour, now.minute, now.second, gettid(), line);
  sys::OpenOptions options;
  options.disposition = sys::Disposition::kOpenAlways;
  // Appending the whole row in one write keeps the rows of other threads and processes from being
  // overwritten.
  options.append = true;
  options.mode = sys::kGroupFile;
  sys::File file;
  return file.Open(sys::JoinPath(sys::LogFolder(), name), options) && file.Write(row);
}

}  // namespace context
