// Tests that give files to other accounts, or act as one, which only root can.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/testing/child.h"

namespace testing_support {

// For an ordinary user, runs the current test again as the root of a user namespace, whose other accounts are his
// subordinate ones. Then it is true, and the test has nothing left to do:
//
//   if (testing_support::HasRunAsRoot()) return;
inline bool HasRunAsRoot() {
  if (geteuid() == 0) return false;
  const testing::TestInfo& test = *testing::UnitTest::GetInstance()->current_test_info();
  const std::string program = std::filesystem::read_symlink("/proc/self/exe");
  const std::string filter = std::string("--gtest_filter=") + test.test_suite_name() + "." + test.name();
  Child root([&] {
    execlp("unshare", "unshare", "--map-root-user", "--map-auto", program.c_str(), filter.c_str(), nullptr);
    return false;
  });
  EXPECT_TRUE(root.Succeeds());
  return true;
}

}  // namespace testing_support
