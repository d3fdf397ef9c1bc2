// The kind of log that the job library and its service keep: it takes every line, whatever the "debug" setting says,
// and shows where it was opened and closed.
#pragma once

#include "common/log/component_log.h"

namespace jobs {

class BannerLog : public logging::ComponentLog {
 public:
  BannerLog(const char* name, const char* source, const char* title)
      : ComponentLog(name, source, kMostBytes), title_(title) {
    SetLevel(3);
    Info("%s", separator_);
    Info("%s - Logging started", title_);
  }
  ~BannerLog() {
    Info("%s - Logging terminated", title_);
    Info("%s", separator_);
  }

 private:
  static constexpr DWORD kMostBytes = 2621440;

  const char* const title_;
  const std::string separator_ = std::string(81, '=');
};

}  // namespace jobs
