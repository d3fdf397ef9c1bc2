// Where the sinks' settings stand in the registry.
#pragma once

#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace sinks {

// Below HKEY_LOCAL_MACHINE; empty when the installation names none.
inline std::u16string ProductKey() {
  const std::string file = sys::JoinPath(sys::InstallationFolder(), sys::kRegistryKeyFile);
  return text::FromUtf8(sys::ReadIniValue(file, "registrykey", "usekey").value_or(""));
}

}  // namespace sinks
