// What a test finds in a folder.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/system/file.h"
#include "platform/system/path.h"

namespace testing_support {

// Hands over each file whose name matches, hidden ones too: its path and its content. None without the folder.
template <class Use>
void ForFilesIn(const std::string& folder, std::string_view pattern, Use use) {
  for (const sys::FoundFile& file : sys::FindFiles(folder, pattern).value_or(std::vector<sys::FoundFile>())) {
    const std::string path = sys::JoinPath(folder, file.name);
    if (!file.is_folder) use(path, sys::ReadWholeFile(path).value_or(""));
  }
}

// Their contents.
inline std::vector<std::string> FilesIn(const std::string& folder, std::string_view pattern = "*") {
  std::vector<std::string> contents;
  ForFilesIn(folder, pattern, [&](const std::string&, const std::string& content) { contents.push_back(content); });
  return contents;
}

// The same, and the files are then gone.
inline std::vector<std::string> TakeFiles(const std::string& folder, std::string_view pattern = "*") {
  std::vector<std::string> contents;
  ForFilesIn(folder, pattern, [&](const std::string& path, const std::string& content) {
    contents.push_back(content);
    sys::DeleteFile(path);
  });
  return contents;
}

}  // namespace testing_support
