// Tests of what a command says of an installation that its account may not use.
#include "command/installation_check.h"

#include <gmock/gmock.h>
#include <pwd.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/testing/child.h"
#include "platform/testing/installation.h"
#include "platform/text/format.h"

namespace {

constexpr uid_t kNobody = 65534;

// What an account is told that has only the rights of all. Root becomes another one for it.
std::string AskAsNobody() {
  int ends[2];
  EXPECT_EQ(pipe(ends), 0);
  testing_support::Child child([&] {
    // The group goes first, since after setuid the process may no longer change it.
    if (geteuid() == 0 && (setgid(kNobody) != 0 || setuid(kNobody) != 0)) return false;
    const std::string answer = FindUnusableFile();
    return write(ends[1], answer.data(), answer.size()) == ssize_t(answer.size());
  });
  EXPECT_TRUE(child.Succeeds());
  // With this end still open, reading an empty answer would wait forever instead of meeting the
  // end of the data.
  close(ends[1]);
  char answer[1000];
  const ssize_t size = read(ends[0], answer, sizeof answer);
  close(ends[0]);
  // A failed read gives -1, which becomes an empty text here.
  return std::string(answer, std::max<ssize_t>(size, 0));
}

TEST(InstallationCheckTest, NamesWhatAnotherAccountMayNotUse) {
  const testing_support::TestInstallation installation;
  const std::string refusal =
      "this account may not use %s, which belongs to " + std::string(getpwuid(geteuid())->pw_name);
  EXPECT_EQ(FindUnusableFile(), "");
  // Everybody may read and enter the folder but not write to it, so the check stops at the folder
  // itself.
  chmod(installation.folder().c_str(), 0555);
  EXPECT_EQ(AskAsNobody(), text::Format(refusal.c_str(), installation.folder()));
  if (geteuid() == 0) {
    // The group's bit and its full rights mark a shared folder, which brings the advice to join
    // the group.
    chmod(installation.folder().c_str(), 02770);
    EXPECT_THAT(AskAsNobody(), testing::HasSubstr("in its group: sudo usermod --append --groups root nobody"));
  }

  chmod(installation.folder().c_str(), 0777);
  const std::string log = sys::JoinPath(installation.folder(), "log/mta");
  ASSERT_TRUE(sys::ReplaceFile(log, ""));
  chmod(log.c_str(), 0444);
  // Opens what lies directly in the folder, so that the log one level deeper is the only obstacle
  // left. Links are left out, for chmod would change what they point to.
  for (const auto& entry : std::filesystem::directory_iterator(installation.folder())) {
    if (!entry.is_symlink()) chmod(entry.path().c_str(), 0777);
  }
  EXPECT_EQ(AskAsNobody(), text::Format(refusal.c_str(), log));
  if (geteuid() == 0) {
    // Now the folder is nobody's own while the log still belongs to root, which is the case for
    // taking it back with chown.
    EXPECT_EQ(chown(installation.folder().c_str(), kNobody, kNobody), 0);
    EXPECT_THAT(AskAsNobody(), testing::HasSubstr("sudo chown -R nobody '" + installation.folder() + "'"));
  }
  chmod(log.c_str(), 0666);
  EXPECT_EQ(AskAsNobody(), "");
  // A missing file is no question of rights, so the message gives the system's error and no owner.
  sys::DeleteFile(sys::JoinPath(installation.folder(), "registry.db"));
  EXPECT_THAT(FindUnusableFile(), testing::EndsWith("registry.db cannot be used: The file was not found."));
}

TEST(InstallationCheckTest, ALogMayGoWhileItLooks) {
  const testing_support::TestInstallation installation;
  const std::string log = sys::JoinPath(installation.folder(), "log/mta.new");
  // Makes and deletes the log over and over, so that it sometimes vanishes between the listing and
  // the check. Declared after the installation, the thread is stopped and joined before that goes.
  const std::jthread rotation([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) std::ofstream{log}, sys::DeleteFile(log);
  });
  for (int i = 0; i < 1000; ++i) ASSERT_EQ(FindUnusableFile(), "");
}

}  // namespace
