// The few settings that the service's timers go by.
#pragma once

#include <optional>
#include <string>

#include "platform/text/types.h"

namespace jobs {

class PLATFORM_API CSvcParameters {
 public:
  // True reads the settings as they are now, and false forgets them.
  bool Initialize(bool load);

  bool autotrx_enabled = false;
  LONG upload_period_hrs = 0;
  LONG download_period_hrs = 0;
  LONG merge_period_mins = 0;
};

// The installation's folder as the registry has it. `method` is the caller, for the log.
std::optional<std::string> ReadBaseDir(const char* method);

}  // namespace jobs
