// Tests of the monitor's lines and count, which several processes write.
#include "outside/scanmon/scanmon.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/testing/child.h"
#include "platform/testing/full_disk.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace {

using testing_support::Child;

class MonitorTest : public testing::Test {
 protected:
  // The monitor belongs to the process, not to the test, so it must be closed for the next one.
  // This runs before installation_ is destroyed.
  ~MonitorTest() override { MonitorClose(); }

  LONG Open() { return MonitorOpen(text::FromUtf8(folder_).c_str()); }
  void Count(DWORD messages) {
    const MonitorCounter counter = {0, messages};
    MonitorCount(&counter);
  }
  std::string Content(const char* name) const { return sys::ReadWholeFile(sys::JoinPath(folder_, name)).value_or(""); }

  const testing_support::TestInstallation installation_;
  const std::string folder_ = sys::JoinPath(installation_.folder(), "ORVELMON");
};

TEST_F(MonitorTest, KeepsLinesAndCountOfAllProcesses) {
  constexpr int kProcesses = 4, kLines = 300;
  // In UTF-8 this is 1000 bytes and a line break. All 1200 lines make 1,201,200 bytes, less than
  // the 2 MiB limit, so none moves to monitor.bak.
  const std::u16string line(500, u'\u00E9');
  {
    std::vector<std::unique_ptr<Child>> writers;
    for (int i = 0; i < kProcesses; ++i) {
      writers.push_back(std::make_unique<Child>([&] {
        bool done = Open() == 0;
        for (DWORD written = 1; written <= kLines; ++written) {
          done = done && MonitorWrite(line.c_str(), kMonitorFields) == 0;
          // Each process counts from 1 to 300 for itself, so each call adds 1 to the shared file.
          Count(written);
        }
        return done;
      }));
    }
    for (const auto& writer : writers) EXPECT_TRUE(writer->Succeeds());
  }
  std::ifstream lines(sys::JoinPath(folder_, "monitor.log"));
  int count = 0;
  // Lines of two writers that got mixed would differ here.
  for (std::string read; std::getline(lines, read); ++count) EXPECT_EQ(read, text::ToUtf8(line));
  EXPECT_EQ(count, kProcesses * kLines);
  // An update lost between two processes would make this less than 1200.
  EXPECT_EQ(Content("processed.txt"), std::to_string(kProcesses * kLines) + "\n");
}

TEST_F(MonitorTest, DoesNothingWhileItIsClosed) {
  // This is not lost: Count(3) below adds all 3, not 1.
  Count(2);
  EXPECT_NE(MonitorWrite(u"lost", kMonitorText), 0);
  EXPECT_FALSE(sys::FolderExists(folder_));
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(MonitorWrite(u"one\r\nline", kMonitorText), 0);
  Count(3);
  MonitorClose();
  Count(4);
  EXPECT_EQ(Content("monitor.log"), "one  line\n");
  // The count runs from the start of the process, so a test that counted here before would change
  // this number.
  EXPECT_EQ(Content("processed.txt"), "3\n");

  std::filesystem::remove_all(installation_.folder() + "/ORVELMON");
  // A file of that name keeps the folder from being made.
  std::ofstream(folder_) << "in the way";
  EXPECT_NE(Open(), 0);
}

TEST_F(MonitorTest, KeepsOneOlderPartOfALargeFile) {
  const std::u16string line(100'000, u'x');
  EXPECT_EQ(Open(), 0);
  // At 100,001 bytes a line, 20 lines fit below 2 MiB. Fifty need more than two files, so an older
  // part has to go.
  for (int i = 0; i < 50; ++i) EXPECT_EQ(MonitorWrite(line.c_str(), kMonitorText), 0);
  for (const char* name : {"monitor.log", "monitor.bak"}) {
    const size_t size = Content(name).size();
    EXPECT_GT(size, 0u);
    EXPECT_LT(size, 2u * 1024 * 1024);
    // No remainder means that the files were changed between lines, not within one.
    EXPECT_EQ(size % 100'001, 0u);
  }
}

TEST_F(MonitorTest, LeavesNoTornLine) {
  EXPECT_EQ(Open(), 0);
  EXPECT_EQ(MonitorWrite(u"first", kMonitorText), 0);
  {
    const testing_support::FullDisk full(8);
    EXPECT_EQ(MonitorWrite(u"second", kMonitorText), LONG(ERROR_DISK_FULL));
  }
  // Nothing of "second" may be left behind by the failed write.
  EXPECT_EQ(Content("monitor.log"), "first\n");
  // An end without a line break is what a writer killed halfway leaves. The next write has to
  // begin a new line.
  std::ofstream(sys::JoinPath(folder_, "monitor.log"), std::ios::app) << "killed";
  EXPECT_EQ(MonitorWrite(u"third", kMonitorText), 0);
  EXPECT_EQ(Content("monitor.log"), "first\nkilled\nthird\n");
}

}  // namespace
