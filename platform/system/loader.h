// Loading the suite's libraries. Texts and settings call them x.dll; the file is x.so, and only the loader knows.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/system/module_record.h"
#include "platform/text/types.h"

namespace sys {

// A loaded library. It stays mapped until the process ends: work may still run in it when it is given up.
class PLATFORM_API Module {
 public:
  Module() = default;

  // From the installation, or by absolute path. With local symbol scope, so libraries with classes of one name live
  // side by side. When it fails, is_loaded() is false and `error` gets the linker's own text.
  static Module Load(std::string_view library, std::string* error = nullptr);

  bool is_loaded() const { return handle_ != nullptr; }
  const std::string& path() const { return path_; }
  void* Find(const char* name) const;
  void* Find(WORD ordinal) const;
  template <class Function>
  Function* Find(const char* name) const {
    return reinterpret_cast<Function*>(Find(name));
  }
  template <class Function>
  Function* Find(WORD ordinal) const {
    return reinterpret_cast<Function*>(Find(ordinal));
  }

  std::optional<std::string> Text(DWORD id) const;
  const WORD* Version() const;  // four numbers, or null

 private:
  void* handle_ = nullptr;
  std::string path_;
};

}  // namespace sys
