// What all retrievers of the process have together.
#pragma once

#include <memory>

#include "common/perimeters/hosted_perimeters.h"
#include "contentservers/infofetch/log.h"

namespace infofetch {

struct Shared {
  const Log log;
  COrvelSkywardPerimeters hosted{
      {[this](bool is_failure, const std::string& line) { is_failure ? log.Error("%s", line) : log.Info("%s", line); },
       ""}};
};

// It exists as long as somebody holds it.
std::shared_ptr<Shared> TheShared();

}  // namespace infofetch
