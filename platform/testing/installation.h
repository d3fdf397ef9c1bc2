// An installation of a test's own: made in milliseconds, named for the process and its children, removed at the end.
#pragma once

#include <string>

namespace testing_support {

class TestInstallation {
 public:
  TestInstallation();
  ~TestInstallation();
  TestInstallation(const TestInstallation&) = delete;
  TestInstallation& operator=(const TestInstallation&) = delete;

  const std::string& folder() const { return folder_; }

 private:
  std::string folder_;
  std::string previous_;  // what was named before
};

}  // namespace testing_support
