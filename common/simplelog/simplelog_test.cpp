// Tests of where the simple log is placed, and what its level lets through.
#include "common/simplelog/simplelog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/system/file.h"
#include "platform/system/ini_file.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Gives each test an installation folder of its own, in which Path places the names.
class SimpleLog : public testing::Test {
 protected:
  std::string Path(const std::string& name) const { return sys::JoinPath(installation_.folder(), name); }
  // The substitute text makes a missing log show up as such in the message of a failed match.
  std::string Read(const std::string& name) const { return sys::ReadWholeFile(Path(name)).value_or("(no file)"); }

 private:
  testing_support::TestInstallation installation_;
};

TEST_F(SimpleLog, IsPlacedByTheSettingsOfTheProductOrItsDirectory) {
  sys::RegKey config;
  config.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\spf\\config");
  // Names a folder other than "product", so that the place of a file tells which setting was
  // followed.
  config.SetText(u"logdir", text::Format(u"%S", Path("log")));
  sys::MakeFolder(Path("product"));

  LogContext* log = nullptr;
  ASSERT_TRUE(basicInitAutoLoggingA("spf", 1, "a.txt", nullptr, Path("product").c_str(), &log));
  EXPECT_TRUE(basicAddLogEntryA(log, 0, "in the %s", "directory"));
  // Closed before the file is read, and the variable then serves for the second log.
  basicTermLogging(log);
  EXPECT_THAT(Read("product/a.txt"), HasSubstr("\"in the directory\""));

  // The registry key wins.
  const std::u16string directory = text::Format(u"%S", Path("product"));
  // Both places are given here, yet the file has to turn up in the folder from the registry.
  ASSERT_TRUE(basicInitAutoLoggingW(u"spf", 1, u"w.txt", u"HKLM\\SOFTWARE\\spf", directory.c_str(), &log));
  EXPECT_TRUE(basicAddLogEntryW(log, 0, u"in the %s", u"log folder"));
  basicTermLogging(log);
  EXPECT_THAT(Read("log/w.txt"), HasSubstr("\"in the log folder\""));
}

TEST_F(SimpleLog, WritesWhatItsLevelLetsThrough) {
  LogContext* log = nullptr;
  ASSERT_TRUE(basicInitLoggingA("spf", 1, Path("x.txt").c_str(), &log));
  const auto write_all = [&](const char* when) {
    // The call succeeds for dropped entries too, so its result does not tell whether anything was
    // written; only the file does.
    for (const DWORD type : {0, 1, 2}) EXPECT_TRUE(basicAddLogEntryA(log, type, "%s %d", when, type));
  };
  write_all("errors only");
  // The section is the source name under which the log was opened. The refresh that follows makes
  // the open log take up the new setting.
  sys::WriteIniValue(Path("orvel_log.ini"), "spf", "debug", "1");
  basicRefreshLogging(log);
  write_all("everything");
  basicEnableLogging(1, log);
  write_all("silence");
  basicEnableLogging(0, log);
  write_all("everything again");
  basicTermLogging(log);
  // Type 0 is let through without a "debug" setting and type 1 is not. "everything 2" does not
  // occur within "everything again 2", so each phase is proved by its own entry.
  EXPECT_THAT(Read("x.txt"),
              AllOf(HasSubstr("errors only 0"), Not(HasSubstr("errors only 1")), HasSubstr("everything 2"),
                    Not(HasSubstr("silence")), HasSubstr("everything again 2")));
}

TEST_F(SimpleLog, DoesNothingWithoutAHandle) {
  // Merely an address that is not null, to show that a failed open leaves the handle alone; it is
  // never used as a log.
  LogContext* const untouched = reinterpret_cast<LogContext*>(this);
  LogContext* log = untouched;
  EXPECT_FALSE(basicInitLoggingW(u"spf", 1, nullptr, &log));
  EXPECT_FALSE(basicInitAutoLoggingA(nullptr, 1, "x.txt", nullptr, nullptr, &log));
  // The source and path are given here, so it is the missing place for the handle that makes the
  // call fail.
  EXPECT_FALSE(basicInitLoggingA("spf", 1, "/tmp/x.txt", nullptr));
  EXPECT_EQ(log, untouched);

  EXPECT_FALSE(basicAddLogEntryA(nullptr, 0, "text"));
  EXPECT_FALSE(basicAddLogEntryW(nullptr, 0, u"text"));
  basicEnableLogging(1, nullptr);
  basicRefreshLogging(nullptr);
  basicTermLogging(nullptr);
}

}  // namespace
