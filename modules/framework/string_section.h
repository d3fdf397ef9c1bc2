// One string table of the installation, for a module that has no CModuleObject.
#pragma once

#include <memory>
#include <string>

#include "outside/scanfw/strings.h"
#include "platform/system/installation.h"
#include "platform/text/convert.h"

namespace framework {

class StringSection {
 public:
  // When it fails, the table that was open stays.
  bool Open(const char16_t* name) {
    StringTable* table = nullptr;
    if (!VeskInitW(&table, name, text::FromUtf8(sys::InstallationFolder()).c_str())) return false;
    table_.reset(table);
    return true;
  }

  // As it stands in the table. Empty for a key that the table lacks.
  std::u16string Plain(const char16_t* key) const {
    char16_t stored[4096] = {};
    VeskLoadStringW(table_.get(), key, stored, std::size(stored));
    return stored;
  }
  // With the values in it, however long they are.
  template <class... T>
  std::u16string Text(const char16_t* key, const T&... values) const {
    return text::Format(Plain(key), values...);
  }

 private:
  std::unique_ptr<StringTable, int (*)(StringTable*)> table_{nullptr, VeskUninit};
};

}  // namespace framework
