/*
 * Gathers where a log's settings may stand and looks them up there by name. FromOptions turns a
 * caller's options into a source, a folder and perhaps a product key, and refuses contradictory
 * ones. DebugIsOn and LogFolder then ask Find, which goes through the registry and the ini files
 * until a place yields text. An empty string stands for "not found" throughout, so a blank value
 * lets the search go on. ProductLogFolder needs no LogSettings and asks a single registry key.
 */
#include "common/log/settings.h"

#include "platform/system/error.h"
#include "platform/system/ini_file.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace logging {
namespace {

constexpr size_t kLongestSource = 255;

std::string ReadIni(const std::string& path, std::string_view section, std::string_view key) {
  return std::string(text::Trim(sys::ReadIniValue(path, section, key).value_or("")));
}

std::string ReadRegistry(const RegistryPath& place, std::string_view name) {
  sys::RegKey key;
  // A key that cannot be opened counts as one without the value, so the search goes on.
  if (key.Open(place.root, place.path + u"\\config") != ERROR_SUCCESS) return {};
  const std::u16string value = text::FromUtf8(name);
  // A number becomes decimal text, so that a registry value of 1 reads like "1" in an ini file.
  if (const auto number = key.Number(value)) return std::to_string(*number);
  return std::string(text::Trim(text::ToUtf8(key.Text(value).value_or(u""))));
}

// A path as settings files write it: "hklm\" or "hkcu\" in front, in any case, or nothing.
RegistryPath ParseRegistryPath(std::string_view text) {
  const std::string_view prefix = text.substr(0, 5);
  const bool user = text::EqualNoCaseAscii(prefix, "hkcu\\");
  // "HKCU\Software\X" gives the current user and "Software\X"; "Software\X" alone stays whole and
  // belongs to the local machine.
  if (user || text::EqualNoCaseAscii(prefix, "hklm\\")) text.remove_prefix(5);
  return {user ? sys::RegRoot::kCurrentUser : sys::RegRoot::kLocalMachine, text::FromUtf8(text)};
}

// A path as callers pass it: one of four prefixes, spelled exactly.
std::optional<RegistryPath> ParseProductRegistry(std::u16string_view text) {
  static constexpr std::pair<std::u16string_view, sys::RegRoot> kPrefixes[] = {
      {u"HKEY_LOCAL_MACHINE\\", sys::RegRoot::kLocalMachine},
      {u"HKLM\\", sys::RegRoot::kLocalMachine},
      {u"HKEY_CURRENT_USER\\", sys::RegRoot::kCurrentUser},
      {u"HKCU\\", sys::RegRoot::kCurrentUser},
  };
  for (const auto& [prefix, root] : kPrefixes) {
    // The comparison minds case and includes the backslash, so "hklm\X" matches no prefix and
    // gives nothing.
    if (text.starts_with(prefix)) return RegistryPath{root, std::u16string(text.substr(prefix.size()))};
  }
  return std::nullopt;
}

}  // namespace

LogSettings::LogSettings(std::u16string_view source_name)
    : source(text::ToUtf8(source_name.substr(0, kLongestSource))), folder(sys::InstallationFolder()) {}

std::optional<LogSettings> LogSettings::FromOptions(const Options& options) {
  const auto source = options.Text("%source");
  const bool by_folder = options.Has("%productdirectory");
  const bool by_registry = options.Has("%productregistry");
  if (!source || (by_folder && by_registry)) return std::nullopt;
  LogSettings settings(*source);
  if (by_folder) {
    const auto folder = options.Text("%productdirectory");
    // The option is there but holds no usable text. That is refused, not replaced by the
    // installation's folder.
    if (!folder) return std::nullopt;
    settings.folder = text::ToUtf8(*folder);
  }
  if (by_registry) {
    // A value that is no text turns into an empty one, which has no prefix and is refused as well.
    settings.product = ParseProductRegistry(options.Text("%productregistry").value_or(u""));
    if (!settings.product) return std::nullopt;
  }
  return settings;
}

// The first place that yields a text wins.
std::string LogSettings::Find(std::string_view name) const {
  std::string value;
  if (product) value = ReadRegistry(*product, name);
  const std::string ini = sys::JoinPath(folder, "orvel_log.ini");
  // The source's own section goes before "default". Within a section, the registry key that its
  // "regroot" names goes before the entry in the ini file itself. The check at the top of the loop
  // also returns what the product key gave, before the ini file is read.
  for (const std::string& section : {source, std::string("default")}) {
    if (!value.empty()) return value;
    const std::string root = ReadIni(ini, section, "regroot");
    if (!root.empty()) value = ReadRegistry(ParseRegistryPath(root), name);
    if (value.empty()) value = ReadIni(ini, section, name);
  }
  if (!value.empty()) return value;
  const std::string key = ReadIni(sys::JoinPath(folder, sys::kRegistryKeyFile), "registrykey", "usekey");
  return key.empty() ? "" : ReadRegistry(ParseRegistryPath(key), name);
}

bool LogSettings::DebugIsOn() const {
  std::string digits;
  for (const char c : Find("debug")) {
    // Leading zeros and whatever is no digit are skipped: "01" gives "1" and is on, "10" stays
    // "10" and is off, "0" leaves nothing and is off.
    if (text::IsDigit(c) && !(digits.empty() && c == '0')) digits += c;
  }
  return digits == "1";
}

std::string LogSettings::LogFolder() const {
  const std::string found = Find("logdir");
  return found.empty() ? folder : found;
}

std::string ProductLogFolder() {
  const std::string file = sys::JoinPath(sys::InstallationFolder(), sys::kRegistryKeyFile);
  const std::string product = ReadIni(file, "registrykey", "usekey");
  if (product.empty()) return {};
  // The path is taken whole, under the local machine; no prefix is split off as in
  // ParseRegistryPath.
  return ReadRegistry({sys::RegRoot::kLocalMachine, text::FromUtf8(product)}, "logdir");
}

}  // namespace logging
