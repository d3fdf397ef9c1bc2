// What a test finds in a folder.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/system/file.h"
#include "platform/system/path.h"

namespace testing_support {

// The contents of the files whose names match, hidden ones too; nothing without the folder.
inline std::vector<std::string> FilesIn(const std::string& folder, std::string_view pattern = "*") {
  std::vector<std::string> contents;
  for (const sys::FoundFile& file : sys::FindFiles(folder, pattern).value_or(std::vector<sys::FoundFile>())) {
    if (!file.is_folder) contents.push_back(sys::ReadWholeFile(sys::JoinPath(folder, file.name)).value_or(""));
  }
  return contents;
}

}  // namespace testing_support
