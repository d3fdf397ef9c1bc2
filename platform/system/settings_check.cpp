/*
 * Puts into a sentence why the settings can't be read. registrykey.ini comes first, because it
 * says where they are, and the registry is checked only if that file passes. An empty string means
 * that nothing was found wrong.
 */
#include "platform/system/settings_check.h"

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/text/format.h"

namespace sys {

std::string FindUnusableSettings(DWORD milliseconds) {
  const std::string file = JoinPath(InstallationFolder(), kRegistryKeyFile);
  // A missing file is let through here, since the next check reports it as one that names no
  // settings.
  if (!ReadWholeFile(file) && LastError() != ERROR_FILE_NOT_FOUND) {
    return text::Format("%s cannot be used: %S", file, ErrorText(LastError()));
  }
  if (ReadIniValue(file, "registrykey", "usekey").value_or("").empty()) {
    return file + " does not say where the settings are. ./quillon setup mends that";
  }
  return FindUnusableRegistry(milliseconds);
}

std::string FindUnusableRegistry(DWORD milliseconds) {
  const std::string file = JoinPath(InstallationFolder(), kRegistryFile);
  switch (const DWORD error = CheckRegistry(milliseconds)) {
    case ERROR_SUCCESS:
      return "";
    case ERROR_TIMEOUT:
      return file + " is locked by another process";
    case ERROR_READ_FAULT:
      return file + " is damaged. Put back your last copy of it";
    case ERROR_FILE_NOT_FOUND:
      // CheckRegistry gives the same number for an empty registry and for none, and only the
      // file's presence tells them apart.
      if (FileExists(file)) return file + " is empty. Put back your last copy of it";
      [[fallthrough]];
    default:
      return text::Format("%s cannot be used: %S", file, ErrorText(error));
  }
}

}  // namespace sys
