// The version of the library that a module is.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace framework {

class CModuleFileVersion {
 public:
  CModuleFileVersion();
  std::u16string ToString() const;  // "15.0.0.0"

 private:
  WORD numbers_[4] = {};
};

}  // namespace framework
