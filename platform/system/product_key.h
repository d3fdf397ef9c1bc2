// The product's key below HKEY_LOCAL_MACHINE, as registrykey.ini names it.
#pragma once

#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace sys {

// Empty when the folder has no such file.
inline std::u16string ProductKey(const std::string& folder = InstallationFolder()) {
  return text::FromUtf8(ReadIniValue(JoinPath(folder, kRegistryKeyFile), "registrykey", "usekey").value_or(""));
}

}  // namespace sys
