// Where a log looks for its settings "debug" and "logdir": orvel_log.ini, the registry, registrykey.ini.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "common/log/options.h"
#include "platform/system/registry.h"

namespace logging {

struct RegistryPath {
  sys::RegRoot root = sys::RegRoot::kLocalMachine;
  std::u16string path;  // of the product key; its subkey "config" holds the values
};

struct LogSettings {
  std::string source;  // the settings' section
  std::string folder;  // of the settings files
  std::optional<RegistryPath> product;

  explicit LogSettings(std::u16string_view source_name);

  // Nothing when the options name no source, or the settings in two ways.
  static std::optional<LogSettings> FromOptions(const Options& options);

  bool DebugIsOn() const;
  std::string LogFolder() const;  // the settings' folder unless "logdir" names one

 private:
  std::string Find(std::string_view name) const;
};

// The folder for a log that is opened by a bare name: "logdir" of the product key that registrykey.ini beside the
// programs names. Empty without one.
std::string ProductLogFolder();

}  // namespace logging
