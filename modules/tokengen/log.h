// The log of the token generator.
#pragma once

#include "common/log/component_log.h"

namespace tokengen {

inline const logging::ComponentLog& Log() {
  static const logging::ComponentLog log("tokengen");
  return log;
}

}  // namespace tokengen
