#include "modules/framework/reg_config.h"

#include "platform/system/error.h"
#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace framework {
namespace {

constexpr char kDefaultKey[] = "SOFTWARE\\Orvel\\QL15";

bool Read(const sys::RegKey& key, std::u16string_view name, void* data, DWORD size) {
  return key.Query(name, nullptr, data, &size) == ERROR_SUCCESS;
}

}  // namespace

OrvelRegConfig::OrvelRegConfig() {
  const std::string file = sys::JoinPath(sys::InstallationFolder(), sys::kRegistryKeyFile);
  const std::string named = sys::ReadIniValue(file, "registrykey", "usekey").value_or("");
  base_path_ = text::FromUtf8(named.empty() ? kDefaultKey : named);
  config_key_.Open(sys::RegRoot::kLocalMachine, base_path_ + u"\\Config");
}

std::optional<std::u16string> OrvelRegConfig::ReadString(std::u16string_view name) const {
  char16_t text[2048 + 1] = {};
  if (!Read(config_key_, name, text, sizeof text - sizeof *text)) return std::nullopt;
  return text;
}

std::optional<DWORD> OrvelRegConfig::ReadNumber(std::u16string_view name) const {
  DWORD number = 0;
  if (!Read(config_key_, name, &number, sizeof number)) return std::nullopt;
  return number;
}

}  // namespace framework
