// Writes compound files, for tests.
#pragma once

#include <map>
#include <string>

namespace testing_support {

struct CompoundFolder {
  std::map<std::string, std::string> streams;
  std::map<std::string, CompoundFolder> folders;
};

std::string WriteCompoundFile(const CompoundFolder& root);

}  // namespace testing_support
