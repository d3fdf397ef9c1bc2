// The library's log.
#pragma once

#include "common/log/component_log.h"

namespace infofetch {

struct Log : logging::ComponentLog {
  Log() : ComponentLog("infofetch") {}
};

}  // namespace infofetch
