// Notices that another file stands where the one was that a program keeps open: a disk was taken away and mounted
// again, or somebody has moved a file there.
#pragma once

#include <sys/types.h>

#include <optional>
#include <string>
#include <utility>

#include "platform/system/clock.h"

namespace sys {

class PLATFORM_API FilePlace {
 public:
  // Directly after the file was opened.
  explicit FilePlace(std::string path);

  bool HasAnotherFile();  // since a second ago; a place without any file has none

 private:
  using Identity = std::pair<dev_t, ino_t>;
  std::optional<Identity> Look() const;

  const std::string path_;
  std::optional<Identity> file_;
  DWORD last_look_ = TickCount();
};

}  // namespace sys
