/*
 * Reads the settings of a conversion from the config key under the product's registry key and logs
 * what it finds. ReadSettings opens the key once and passes it to the helpers; the temp folder is
 * settled first, because the archive folder is a path below it.
 */
#include "msgobjects/tnefconv/settings.h"

#include "msgobjects/tnefconv/log.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/product_key.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace tnefconv {
namespace {

// 200 << 20 is 209715200 bytes, the ceiling for the configured size.
constexpr DWORD kMostBytes = 200 << 20;

sys::RegKey OpenConfiguration() {
  Log().Info("Opening registrkey.ini");
  const std::u16string path = sys::ProductKey() + u"\\config";
  Log().Info("Opening registrkey.ini...SUCCESS");
  Log().Info("Opening Registry key: %S", path);
  sys::RegKey key;
  // A failed opening is only logged, and the key is returned all the same.
  if (key.Open(sys::RegRoot::kLocalMachine, path) == ERROR_SUCCESS)
    Log().Info("Opening Registry key...SUCCESS");
  else
    Log().Warning("Opening Registry key...FAILURE");
  return key;
}

std::string ReadTempFolder(const sys::RegKey& key) {
  Log().Info("Retrieving temp folder location");
  // A missing value and an empty one are treated alike: both lead to the system's temp folder.
  std::string folder = text::ToUtf8(key.Text(u"temppath").value_or(u""));
  if (!folder.empty()) {
    Log().Info("Retrieving temp folder location...SUCCESS");
    Log().Info("Temp folder: %s", folder);
    return folder;
  }
  folder = sys::TempFolder();
  Log().Warning("Retrieving temp folder location...FAILURE");
  Log().Warning("Setting temp folder to : %s", folder);
  return folder;
}

std::string ReadArchiveFolder(const sys::RegKey& key, const std::string& temp_folder) {
  const std::optional<DWORD> archive = key.Number(u"tnefconvmailarchive");
  // A missing value ends here without a log line. A value of 1 yields the folder; another number,
  // such as 0, is logged but yields an empty path, which means off.
  if (!archive) return {};
  const std::string folder = sys::JoinPath(temp_folder, "tnefconvarchive");
  Log().Info("Retrieving debug archive value...SUCCESS");
  Log().Info("Debug archive set to: %s", archive == 1 ? "true" : "false");
  Log().Info("Setting archive folder to folder: %s", folder);
  return archive == 1 ? folder : "";
}

}  // namespace

Settings ReadSettings() {
  const sys::RegKey key = OpenConfiguration();
  Settings settings;
  settings.temp_folder = ReadTempFolder(key);
  settings.archive_folder = ReadArchiveFolder(key, settings.temp_folder);
  // A missing value is unequal to 1, so text conversion stays on and, in the next line, text
  // generation stays off.
  settings.converts_text = key.Number(u"disableTextConverter") != 1;
  settings.generates_text = key.Number(u"TCVAutoGenerateText") == 1;
  if (settings.generates_text) Log().Info("Generate Text body part if not available: ON");
  // A missing value gives 52428800 from the default of 50 << 20; a configured 300000000 is cut to
  // 209715200.
  settings.maximum_bytes = std::min(key.Number(u"TCVmaxmsgsize").value_or(settings.maximum_bytes), kMostBytes);
  Log().Info("TCVmaxmsgsize: %lu", settings.maximum_bytes);
  return settings;
}

}  // namespace tnefconv
