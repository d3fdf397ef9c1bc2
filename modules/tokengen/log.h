// The log of the token generator.
#pragma once

#include "common/log/library_log.h"

namespace tokengen {

inline const logging::ComponentLog& Log() {
  static constexpr char kName[] = "tokengen";
  return logging::LibraryLog<kName>();
}

}  // namespace tokengen
