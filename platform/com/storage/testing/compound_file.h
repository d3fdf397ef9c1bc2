// Writes compound files, for tests.
#pragma once

#include <map>
#include <string>

namespace testing_support {

struct CompoundFolder {
  std::map<std::string, std::string> streams;
  std::map<std::string, CompoundFolder> folders;

  // Compares whole trees, so a test can hold what it read against what it wrote.
  bool operator==(const CompoundFolder&) const = default;
};

// CompoundReader accepts sectors of 512 and 4,096 bytes.
std::string WriteCompoundFile(const CompoundFolder& root, unsigned sector_size = 512);

}  // namespace testing_support
