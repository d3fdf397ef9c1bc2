// A library of the suite and the numbered texts in it. Results are non-zero for success.
#pragma once

#include <string>

#include "common/util/text_arg.h"
#include "platform/system/loader.h"

namespace util {

class CHlpModule {
 public:
  void Free() { module_ = {}; }

  // These fail when a module is held already.
  int Attach(const sys::Module& module);
  int LoadA(const TextArg& path);
  // All libraries lie beside the programs, and a name without a folder means one of them.
  int LoadBesideProgramA(const TextArg& file_name) { return LoadA(file_name); }

  // When there is no such text, the result is 0 and `text` says so.
  int LoadStringA(DWORD id, std::string& text) const;

 private:
  sys::Module module_;
};

}  // namespace util
