#include "common/util/ini_file.h"

#include "common/util/path.h"
#include "common/util/text.h"
#include "platform/system/ini_file.h"

namespace util {

int CHlpIniFile::SetFileA(const TextArg& name, bool beside_module, const TextArg& module) {
  if (name.empty() || !path_.empty()) return 0;
  std::string path = name.Narrow();
  if (beside_module && !GetModuleSiblingPathA(path.c_str(), nullptr, path, module.Narrow())) return 0;
  path_ = TextArg(path).Native();
  return 1;
}

int CHlpIniFile::SetSectionA(const TextArg& section) {
  if (section.empty() || path_.empty()) return 0;
  section_ = section.Native();
  return 1;
}

void CHlpIniFile::ClearA() {
  path_.clear();
  section_.clear();
}

int CHlpIniFile::GetStringA(const TextArg& key, const TextArg& default_text, std::string& text) const {
  if (!IsReady() || key.empty()) return 0;
  TextOut(&text).SetNative(sys::ReadIniValue(path_, section_, key.Native()).value_or(default_text.Native()));
  return 1;
}

int CHlpIniFile::GetNumberA(const TextArg& key, DWORD default_number, DWORD& number) const {
  std::string text;
  if (!GetStringA(key, std::to_string(default_number), text)) return 0;
  number = HlpToNumber(text);
  return 1;
}

int CHlpIniFile::SetStringA(const TextArg& key, const TextArg& text) const {
  return IsReady() && !key.empty() && sys::WriteIniValue(path_, section_, key.Native(), text.Native());
}

int CHlpIniFile::SetNumberA(const TextArg& key, DWORD number) const {
  return SetStringA(key, std::to_string(number));
}

int CHlpIniFile::DeleteKeyA(const TextArg& key) const {
  return IsReady() && !key.empty() && sys::DeleteIniValue(path_, section_, key.Native());
}

int CHlpIniFile::DeleteSectionA(const TextArg& section) const {
  return !path_.empty() && !section.empty() && sys::DeleteIniSection(path_, section.Native());
}

}  // namespace util
