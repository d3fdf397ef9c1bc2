// The product's key in the registry, and the settings that modules read from its subkey Config.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/system/registry.h"

namespace framework {

class OrvelRegConfig {
 public:
  OrvelRegConfig();

  const std::u16string& base_path() const { return base_path_; }  // below HKEY_LOCAL_MACHINE

  // These take a value as it is, whatever its type. Nothing when it is missing or too long.
  std::optional<std::u16string> ReadString(std::u16string_view name) const;  // at most 4,096 bytes
  std::optional<DWORD> ReadNumber(std::u16string_view name) const;
  std::optional<std::u16string> ReadLogDir() const { return ReadString(u"LogDir"); }

 private:
  std::u16string base_path_;
  sys::RegKey config_key_;
};

}  // namespace framework
