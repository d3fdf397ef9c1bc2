// Resources from texts in a test.
#pragma once

#include <cstring>

#include "platform/ui/resources.h"

namespace ui {

// Pairs of a file's name and its content.
inline Resources ResourcesFrom(std::initializer_list<std::pair<const char*, const char*>> contents) {
  std::vector<ResourceFile> files;
  for (const auto& [path, content] : contents) files.push_back({path, content, content + std::strlen(content)});
  return Resources(files);
}

}  // namespace ui
