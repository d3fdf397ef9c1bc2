// Tests of what root and settings may do in an installation that belongs to another account.
#include "platform/system/suite_access.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/layout.h"
#include "platform/testing/as_root.h"
#include "platform/testing/installation.h"

namespace {

// The work is done in a child, because a process that has given up root can't take it back for the
// tests that follow.
TEST(SuiteAccessTest, RootActsAsTheInstallationsOwner) {
  if (testing_support::HasRunAsRoot()) return;
  constexpr uid_t kOwner = 65534;
  const testing_support::TestInstallation installation;
  const std::string letter = installation.folder() + "/letter";
  ASSERT_TRUE(sys::ReplaceFile(letter, "for root alone"));
  chmod(letter.c_str(), 0600);
  // Only the folder changes hands: the letter stays root's with mode 0600, so the new account
  // can't read it.
  ASSERT_EQ(chown(installation.folder().c_str(), kOwner, kOwner), 0);
  testing_support::Child command([&] {
    const std::string kept = sys::KeptReadable(letter);
    sys::ActAsOwner();
    // setuid(0) has to fail, which it would not if root were left as the saved user id. The copy
    // must still open although the letter no longer does.
    return getuid() == kOwner && setuid(0) != 0 && !sys::ReadWholeFile(letter) &&
           sys::ReadWholeFile(kept) == "for root alone";
  });
  EXPECT_TRUE(command.Succeeds());
}

TEST(SuiteAccessTest, SettingsNameNoCodeBesideThePrograms) {
  const testing_support::TestInstallation installation;
  const std::string data = installation.folder() + "/data", programs = installation.folder() + "/programs";
  EXPECT_EQ(sys::PlaceOfCode("/elsewhere/filter.so"), "/elsewhere/filter.so");
  std::filesystem::create_directory(data);
  std::filesystem::create_directory(programs);
  // With data as the installation folder, a name in it leads to the same name in programs beside
  // it.
  sys::SetInstallationFolder(data);
  EXPECT_EQ(sys::PlaceOfCode(data + "/filter.so"), programs + "/filter.so");
}

}  // namespace
