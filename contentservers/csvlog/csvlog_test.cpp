// The CSV log: its lines, its levels, where it lies, and how it rolls over among several writers.
#include "contentservers/csvlog/csvlog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/testing/child.h"
#include "platform/testing/installation.h"

namespace fs = std::filesystem;

namespace {

// Checks the log through its public functions and real files: the fixture points the registry
// settings at its installation, and the tests open a log, write, close it and read the file back.
// "Debug" is read when a log is opened or refreshed, so a test sets it before Open or calls
// CsvLogRefresh afterwards. The later tests put a file just below the size limit, or hold it open,
// to reach the rollover and the thread's own file.
constexpr char kHeader[] =
    "Date,Time,Milliseconds,Log Level,Process ID,Thread ID,Event Type,Source,Description\r\n\r\n";
// 5 * 1024 * 1024 bytes. The rollover tests fill a file to a little less than this, so that they
// know about where the limit is crossed.
constexpr int kLargestFile = 5242880;

class CsvLog : public testing::Test {
 protected:
  CsvLog() {
    // The members are built before this body runs, so the installation's folder can already be
    // used.
    UseLogFolder(sys::JoinPath(installation_.folder(), "log"));
    SetDebug(0);
  }

  static sys::RegKey Settings() {
    sys::RegKey key;
    EXPECT_EQ(key.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config"), ERROR_SUCCESS);
    return key;
  }
  static void SetDebug(DWORD value) { Settings().SetNumber(u"Debug", value); }
  static void UseLogFolder(const std::string& folder) { Settings().SetText(u"LogDir", text::FromUtf8(folder)); }

  std::string PathOf(const std::string& name) const { return installation_.folder() + "/log/" + name; }
  // A file that can't be read gives the text "no file", so CountLines finds 0 lines in a missing
  // file instead of failing.
  std::string Content(const std::string& name = "plug.txt") const {
    return sys::ReadWholeFile(PathOf(name)).value_or("no file");
  }
  // Matches the message only as the whole last field, with its quotes and the line end. The level
  // field "error  " is therefore not taken for the message "error": it is padded and a comma
  // follows it.
  size_t CountLines(const std::string& name, const std::string& message) const {
    const std::string content = Content(name);
    size_t count = 0;
    // The loop's step moves one character past the start of a match; without it the search would
    // find the same line for ever.
    for (size_t at = 0; (at = content.find("\"" + message + "\"\r\n", at)) != content.npos; ++at) ++count;
    return count;
  }

  // The name has white space around it on purpose. Content() reads plug.txt, so the tests hold
  // only if opening trims the name. The caller closes the log.
  CCsvFileLog* Open(const util::TextArg& source = "Plug") {
    CCsvFileLog* log = nullptr;
    EXPECT_TRUE(CsvLogOpen(source, true, " plug.txt\n", {}, installation_.folder(), &log));
    return log;
  }

  testing_support::TestInstallation installation_;
};

TEST_F(CsvLog, WritesALineForEachCall) {
  SetDebug(1);
  CCsvFileLog* log = Open(u"Plüg ");
  // Leading blanks stay, while the tab and line feed at the end go: the field becomes "  one of
  // 2".
  EXPECT_TRUE(CsvLogWrite(log, kCsvLogInfo, "  %s of %d\t\n", "one", 2));
  // In a UTF-16 format %s takes UTF-16 text and %S narrow text. The line feed inside becomes CR
  // LF, and inner quotes are written as they are, not doubled.
  EXPECT_TRUE(CsvLogWrite(log, kCsvLogWarning, u"%s, %S\nand \"quoted\"", u"ä", "b"));
  EXPECT_TRUE(CsvLogWrite(log, kCsvLogError, "%s", std::string(3000, 'x')));
  CsvLogClose(log);

  // The last column here is the level of the log, not that of the line: it is 1 in all three
  // lines, though their own levels are 2, 1 and 0.
  const std::string date = "[0-9]{4}-[0-9]{2}-[0-9]{2},[0-9]{2}:[0-9]{2}:[0-9]{2},[0-9]{3},1,";
  const std::string ids = text::Format("\"#%08x\",\"#%08x\",", getpid(), gettid());
  EXPECT_THAT(Content(), testing::MatchesRegex(kHeader + date + ids + "\"info   \",\"Plüg\",\"  one of 2\"\r\n" +  //
                                               date + ids + "\"warning\",\"Plüg\",\"ä, b\r\nand \"quoted\"\"\r\n" +
                                               date + ids + "\"error  \",\"Plüg\",\"x+\"\r\n"));
  // The x+ above accepts any length; this line pins the cut, from 3000 characters to 1024.
  EXPECT_EQ(CountLines("plug.txt", std::string(1024, 'x')), 1u);

  log = Open();
  CsvLogWrite(log, kCsvLogError, "more");
  CsvLogClose(log);
  // rfind gives the last match, so 0 means that the header stands at the start and that reopening
  // the file added no second one.
  EXPECT_EQ(Content().rfind("Date,"), 0u) << "one header a file";
}

TEST_F(CsvLog, OnlyErrorsAreWrittenUnlessDebugIsOn) {
  CCsvFileLog* log = Open();
  EXPECT_TRUE(CsvLogWrite(log, kCsvLogInfo, "held back"));
  // Opening alone creates no file; the first line that the level lets through does.
  EXPECT_FALSE(fs::exists(PathOf("plug.txt")));
  SetDebug(5);
  // The new setting has no effect on an open log until CsvLogRefresh, so this warning is still
  // held back.
  EXPECT_TRUE(CsvLogWrite(log, kCsvLogWarning, "held back"));
  CsvLogRefresh(log);
  EXPECT_TRUE(CsvLogWrite(log, kCsvLogWarning, "refreshed"));
  CsvLogSetLevel(0, log);
  EXPECT_TRUE(CsvLogWrite(log, kCsvLogInfo, "held back"));
  EXPECT_TRUE(CsvLogWrite(log, kCsvLogError, "error"));
  CsvLogClose(log);
  EXPECT_EQ(CountLines("plug.txt", "held back"), 0u);
  EXPECT_EQ(CountLines("plug.txt", "refreshed"), 1u);
  EXPECT_EQ(CountLines("plug.txt", "error"), 1u);
}

TEST_F(CsvLog, FindsTheProductKeyAndNeedsALogFolder) {
  const std::string elsewhere = installation_.folder() + "/elsewhere";
  fs::create_directory(elsewhere);
  const auto opens = [](const char* source, const char* file, const char* key, const std::string& folder) {
    CCsvFileLog* log = nullptr;
    const bool opened = CsvLogOpen(source, true, file, key, folder, &log);
    // The caller's pointer is set exactly when opening succeeds.
    EXPECT_EQ(opened, log != nullptr);
    if (opened) CsvLogClose(log);
    return opened;
  };
  constexpr char kProduct[] = "SOFTWARE\\Orvel\\QL15";
  EXPECT_TRUE(opens("Plug", "plug.txt", "", ""));
  // `elsewhere` has no registrykey.ini, so this succeeds only because a given key goes before the
  // folder.
  EXPECT_TRUE(opens("Plug", "plug.txt", kProduct, elsewhere));
  EXPECT_FALSE(opens("Plug", "plug.txt", "SOFTWARE\\Missing", ""));
  // A folder without the file fails; there is no falling back to the installation's own key.
  EXPECT_FALSE(opens("Plug", "plug.txt", "", elsewhere));
  // A source or file name that holds nothing but white space is refused.
  EXPECT_FALSE(opens(" \t", "plug.txt", "", ""));
  EXPECT_FALSE(opens("Plug", " \n", "", ""));

  fs::remove(installation_.folder() + "/registrykey.ini");
  EXPECT_FALSE(opens("Plug", "plug.txt", "", ""));
  setenv("ORVEL_USEKEY", kProduct, 1);
  EXPECT_TRUE(opens("Plug", "plug.txt", "", ""));
  // A given folder is the only place looked at, so the environment variable doesn't help here.
  EXPECT_FALSE(opens("Plug", "plug.txt", "", installation_.folder()));
  unsetenv("ORVEL_USEKEY");

  UseLogFolder(elsewhere + "/missing");
  // The key is found, but its log folder doesn't exist, and opening doesn't create it.
  EXPECT_FALSE(opens("Plug", "plug.txt", kProduct, ""));
}

TEST_F(CsvLog, TheProcessHasALogOfItsOwn) {
  EXPECT_TRUE(CsvLogWrite(nullptr, kCsvLogError, "not open yet"));
  // A bare file name is refused: this function takes a full path and looks up no log folder.
  EXPECT_FALSE(CsvLogOpenPath("Plug", true, "plug.txt"));
  EXPECT_TRUE(CsvLogOpenPath("Plug", true, PathOf("own.txt")));
  CsvLogWrite(nullptr, kCsvLogError, "written");
  CsvLogClose(nullptr);
  EXPECT_TRUE(CsvLogWrite(nullptr, kCsvLogError, "closed"));
  EXPECT_EQ(CountLines("own.txt", "written"), 1u);
  EXPECT_EQ(CountLines("own.txt", "closed"), 0u);
}

TEST_F(CsvLog, ALockedLogLeavesTheLineInTheThreadsFile) {
  CCsvFileLog* log = Open();
  CsvLogWrite(log, kCsvLogError, "first");
  sys::OpenOptions alone;
  // While this handle is open, nobody else can open the file.
  alone.share = false;
  sys::File holder;
  ASSERT_TRUE(holder.Open(PathOf("plug.txt"), alone));
  EXPECT_TRUE(CsvLogWrite(log, kCsvLogError, "second"));
  holder.Close();
  EXPECT_TRUE(CsvLogWrite(log, kCsvLogError, "third"));
  // The line that could not reach plug.txt is in a file named after the log, the process and the
  // thread. Process 0x1a2b and thread 0x1a2c give plug00001a2b00001a2c.log.
  EXPECT_EQ(CountLines(text::Format("plug%08x%08x.log", getpid(), gettid()), "second"), 1u);
  EXPECT_EQ(CountLines("plug.txt", "second"), 0u);
  EXPECT_EQ(CountLines("plug.txt", "third"), 1u);

  fs::remove_all(installation_.folder() + "/log");
  // Without the folder the thread's own file can't be created either, and only then does writing
  // fail.
  EXPECT_FALSE(CsvLogWrite(log, kCsvLogError, "nowhere"));
  CsvLogClose(log);
}

TEST_F(CsvLog, ALargeFileBecomesTheBackup) {
  std::ofstream(PathOf("plug.bak")) << "older";
  // Leaves 500 bytes: the short line fits, and the next one, whose message alone has 500 digits,
  // crosses the limit.
  std::ofstream(PathOf("plug.txt")) << std::string(kLargestFile - 500, 'x');
  CCsvFileLog* log = Open();
  CsvLogWrite(log, kCsvLogError, "fits");
  EXPECT_EQ(Content("plug.bak"), "older");
  CsvLogWrite(log, kCsvLogError, "%0500d", 7);
  CsvLogClose(log);
  // The new file holds nothing but its header, so the line that crossed the limit left with the
  // old file, which replaced the older backup.
  EXPECT_EQ(Content(), kHeader);
  EXPECT_EQ(CountLines("plug.bak", "fits"), 1u);
}

// Without a second look at the size, one writer would replace the other's fresh backup by an almost empty file.
TEST_F(CsvLog, SeveralWritersLoseNoLine) {
  constexpr int kLines = 300;
  // A line takes about 75 bytes, so the 900 lines come to some 68,000: enough to cross the limit
  // 20,000 bytes away, and far too few to reach it a second time.
  std::ofstream(PathOf("plug.txt")) << std::string(kLargestFile - 20000, 'x');
  const auto write_all = [&](const char* message) {
    CCsvFileLog* log = Open();
    bool done = true;
    for (int i = 0; i < kLines; ++i) done &= CsvLogWrite(log, kCsvLogError, message);
    CsvLogClose(log);
    return done;
  };
  {
    // The child competes from another process and the thread from within this one; each opens a
    // log of its own.
    testing_support::Child child([&] { return write_all("child"); });
    std::thread thread([&] { EXPECT_TRUE(write_all("thread")); });
    EXPECT_TRUE(write_all("main"));
    thread.join();
    EXPECT_TRUE(child.Succeeds());
  }
  for (const char* message : {"child", "thread", "main"}) {
    // The sum must be exact, so no line may be lost or doubled, nor have ended up in a thread's
    // own file.
    EXPECT_EQ(CountLines("plug.txt", message) + CountLines("plug.bak", message), size_t(kLines)) << message;
  }
  EXPECT_GT(fs::file_size(PathOf("plug.bak")), uintmax_t(kLargestFile));
}

}  // namespace
