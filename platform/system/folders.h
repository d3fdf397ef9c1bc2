// Folders at a place that a setting names.
#pragma once

#include "platform/system/path.h"
#include "platform/system/successor.h"

namespace sys {

// As MakeLastingFolder, with the missing folders above it.
inline bool MakeLastingFolders(const std::string& path) {
  if (FolderExists(path)) return true;
  const std::string parent = FolderOf(path);
  return (parent.empty() || parent == path || MakeLastingFolders(parent)) && MakeLastingFolder(path);
}

}  // namespace sys
