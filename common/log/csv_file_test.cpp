// What stands in a log file: rows, dumps, the backup, and what the buffered mode lets through.
#include <sys/mman.h>
#include <unistd.h>

#include "common/log/log_test.h"
#include "platform/system/file.h"
#include "platform/testing/clock.h"

namespace logging {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::StartsWith;

class CsvFile : public LogTest {
 protected:
  CsvFile() {
    // The expected rows hold the clock's own hours, so local time has to be UTC. tzset makes the C
    // library take over the new value.
    setenv("TZ", "UTC", 1);
    tzset();
  }

  LogContext* Open(const std::string& name, DWORD size_limit, DWORD level = 1) {
    LogContext* log = nullptr;
    EXPECT_TRUE(LogInitA(&log, "%source;%csvlogpath;%csvlimit;%loglevel", "A1", Path(name), size_limit, level));
    return log;
  }

  // Of "1 error  " the first character fills the level column, and the text from the third on,
  // padded to seven characters, fills the type column. The ids are those of the calling process
  // and thread.
  static std::string Row(const char* level_and_type, std::string_view text) {
    const std::string_view columns = level_and_type;
    return text::Format("2026-12-26,09:05:07,023,%s,\"#%08x\",\"#%08x\",\"%s\",\"A1\",\"%s\"\r\n", columns.substr(0, 1),
                        getpid(), gettid(), columns.substr(2), text);
  }

  const testing_support::TestClock clock_{*text::ToFileTime({2026, 12, 26, 9, 5, 7, 23})};
};

struct RowCase {
  DWORD type;
  DWORD level;
  std::u16string text;
  const char* level_and_type;
  std::string written;
};

// Line breaks, tabs and U+0085 each become one blank, quotation marks are not doubled, and the
// type 9 is shown as n/a. U+1F600 is written as its two surrogates, D83D and DE00, with three
// bytes for each.
TEST_F(CsvFile, HoldsARowForEachEntry) {
  const RowCase kCases[] = {
      {kLogError, 1, u"plain", "1 error  ", "plain"},
      {kLogWarning, 2, u"two\r\nlines\t\u0085", "2 warning", "two  lines  "},
      {kLogInfo, 3, u"a \"column\",\"more\"", "3 info   ", "a \"column\",\"more\""},
      {kLogSection, 0, u"\u00E9\u20AC", "0 section", "\xC3\xA9\xE2\x82\xAC"},
      {9, 1, u"\U0001F600", "1 n/a", "\xED\xA0\xBD\xED\xB8\x80"},
      {kLogError, 1, u"", "1 error  ", ""},
  };
  LogContext* log = Open("rows.csv", 0);
  LogSetLevel(log, 3);
  std::string expected(kHeader);
  for (const RowCase& c : kCases) {
    EXPECT_TRUE(LogWriteW(log, c.type, c.level, nullptr, 0, u"%s", c.text));
    expected += Row(c.level_and_type, c.written);
  }
  EXPECT_EQ(Read(Path("rows.csv")), expected);
  LogClose(log);
}

// A data pointer without a length is refused, and so are a length without a pointer, a missing
// format and a format of 2049 characters. None of these calls may create the file.
TEST_F(CsvFile, CutsLongRowsAndRefusesHalfDescribedData) {
  LogContext* log = Open("x.csv", 0);
  EXPECT_FALSE(LogWriteA(log, kLogError, 1, "data", 0, "text"));
  EXPECT_FALSE(LogWriteA(log, kLogError, 1, nullptr, 5, "text"));
  EXPECT_FALSE(LogWriteA(log, kLogError, 1, nullptr, 0, nullptr));
  EXPECT_FALSE(LogWriteA(log, kLogError, 1, nullptr, 0, std::string(2049, 'f').c_str()));
  EXPECT_FALSE(sys::FileExists(Path("x.csv")));
  EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, "%s%s", std::string(3000, 'a'), std::string(3000, 'b')));
  // The 6000 characters and the columns before them are cut to 4095 together, and the line end
  // comes on top.
  EXPECT_EQ(Read(Path("x.csv")).size(), kHeader.size() + 4095 + 2);
  LogClose(log);
}

TEST_F(CsvFile, ShowsAnEntrysData) {
  LogContext* log = Open("x.csv", 0);
  // Sixteen letters and two more bytes make 18, so the second dump row starts at hexadecimal 10
  // and has fourteen empty places. E9 is shown as a letter, the line feed as a point.
  EXPECT_TRUE(LogWriteA(log, kLogError, 1, "ABCDEFGHIJKLMNOP\xE9\n", 18, "data"));
  EXPECT_THAT(Read(Path("x.csv")),
              EndsWith(" [Length:  18]\r\n"
                       " 00000000  41 42 43 44 45 46 47 48  49 4A 4B 4C 4D 4E 4F 50  ABCDEFGHIJKLMNOP\r\n"
                       " 00000010  E9 0A .. .. .. .. .. ..  .. .. .. .. .. .. .. ..  \xC3\xA9.\r\n"
                       "\r\n"));
  // A pointer to nothing is dumped, too, and no more than 4096 bytes of it.
  void* const nothing = mmap(nullptr, 8192, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  // The pages cannot be read, which the dump shows as question marks. Its last row begins at FF0,
  // which is 4080, and ends after 16 bytes at 4096.
  EXPECT_TRUE(LogWriteA(log, kLogError, 1, nothing, 8192, "data"));
  EXPECT_THAT(Read(Path("x.csv")),
              EndsWith(" 00000FF0  ?? ?? ?? ?? ?? ?? ?? ??  ?? ?? ?? ?? ?? ?? ?? ??                  "
                       "\r\n\r\n"));
  munmap(nothing, 8192);
  LogClose(log);
}

// The expected text grows along with the file, so the loop ends with the entry that takes it past
// 1000 bytes. That entry still belongs to the backup, and the new log holds only the header.
TEST_F(CsvFile, BecomesTheBackupWhenItHasGrownPastItsLimit) {
  LogContext* log = Open("x.csv", 1000);
  std::string expected(kHeader);
  while (expected.size() <= 1000) {
    EXPECT_EQ(Read(Path("x.bak")), "(no file)");
    EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, "an entry"));
    expected += Row("1 error  ", "an entry");
  }
  EXPECT_EQ(Read(Path("x.bak")), expected);
  EXPECT_EQ(Read(Path("x.csv")), kHeader);
  LogClose(log);
}

// A folder in the place of the backup keeps the log from being moved, so entries go on past the
// limit. The first write after the folder is gone moves all four.
TEST_F(CsvFile, StaysWhereItIsWhenTheBackupCannotBeReplaced) {
  sys::MakeFolder(Path("x.bak"));
  LogContext* log = Open("x.csv", 100);
  for (const char* entry : {"1", "2", "3"}) EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, entry));
  EXPECT_THAT(Entries(Path("x.csv")), ElementsAre("1", "2", "3"));
  sys::RemoveFolder(Path("x.bak"));
  EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, "4"));
  EXPECT_THAT(Entries(Path("x.bak")), ElementsAre("1", "2", "3", "4"));
  LogClose(log);
}

struct ExistingCase {
  const char* before;
  std::string backup;
  std::string log;  // in front of the entry
};

// A file that is empty or begins with the UTF-8 mark is continued; the others become the backup. A
// last line without an end gets one in both cases. An empty file that exists already gets no
// header.
TEST_F(CsvFile, ContinuesAnExistingLogAndPutsOtherFilesAside) {
  const ExistingCase kCases[] = {
      {"", "(no file)", ""},
      {"\xEF\xBB\xBF", "(no file)", "\xEF\xBB\xBF"},
      {"\xEF\xBB\xBF"
       "old\r\n",
       "(no file)",
       "\xEF\xBB\xBF"
       "old\r\n"},
      {"\xEF\xBB\xBF"
       "old\r\nhalf a li",
       "(no file)",
       "\xEF\xBB\xBF"
       "old\r\nhalf a li\r\n"},
      {"another file\r\n", "another file\r\n", std::string(kHeader)},
      {"another file", "another file\r\n", std::string(kHeader)},
  };
  for (const ExistingCase& c : kCases) {
    SCOPED_TRACE(c.before);
    sys::DeleteFile(Path("x.bak"));
    Write(Path("x.csv"), c.before);
    LogContext* log = Open("x.csv", 0);
    EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, "new"));
    LogClose(log);
    EXPECT_EQ(Read(Path("x.bak")), c.backup);
    EXPECT_EQ(Read(Path("x.csv")), c.log + Row("1 error  ", "new"));
  }
}

// The second write has to notice that the file is gone and begin a new one, header included.
TEST_F(CsvFile, IsMadeAgainWhenSomebodyTakesItAway) {
  LogContext* log = Open("x.csv", 0);
  EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, "1"));
  sys::DeleteFile(Path("x.csv"));
  EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, "2"));
  EXPECT_EQ(Read(Path("x.csv")), std::string(kHeader) + Row("1 error  ", "2"));
  LogClose(log);
}

// The first write fails for want of the folder and its entry is lost; the second shows that a
// failure is not final.
TEST_F(CsvFile, IsAskedForAgainWhenItCouldNotBeMade) {
  LogContext* log = Open("folder/x.csv", 0);
  EXPECT_FALSE(LogWriteA(log, kLogError, 1, nullptr, 0, "1"));
  sys::MakeFolder(Path("folder"));
  EXPECT_TRUE(LogWriteA(log, kLogError, 1, nullptr, 0, "2"));
  EXPECT_THAT(Entries(Path("folder/x.csv")), ElementsAre("2"));
  LogClose(log);
}

struct BufferedCase {
  const char* written;  // the first letters of the types
  std::vector<std::string> logged;
};

// An error brings out the entries held back before it, while a section drops them: in isie, i0 is
// lost and s1, i2 and e3 are written. What follows the last error stays unwritten, like the s at
// the end of ieies.
TEST_F(CsvFile, HoldsEntriesBackUntilAnErrorNeedsThem) {
  const BufferedCase kCases[] = {
      {"iwe", {"i0", "w1", "e2"}}, {"isie", {"s1", "i2", "e3"}},        {"i", {}},
      {"eie", {"e0", "i1", "e2"}}, {"ieies", {"i0", "e1", "i2", "e3"}}, {"iesie", {"i0", "e1", "s2", "i3", "e4"}},
  };
  for (const BufferedCase& c : kCases) {
    SCOPED_TRACE(c.written);
    sys::DeleteFile(Path("log/x.csv"));
    LogContext* log = Open("log/x.csv", 0, kLogErrorContext);
    LogSetLevel(log, 1);  // has no effect on this mode
    for (size_t i = 0; c.written[i]; ++i) {
      // The place in "ewis" serves as the type, so e is 0, w is 1, i is 2 and s is 3.
      const DWORD type = std::string_view("ewis").find(c.written[i]);
      // The text is the letter and its place, as in i0. The level is 3 throughout, so only the
      // type decides what is logged.
      EXPECT_TRUE(LogWriteA(log, type, 3, nullptr, 0, "%c%d", c.written[i], i));
    }
    LogClose(log);
    // Even when no entry was logged, as for a single i, the file exists with its header.
    EXPECT_THAT(Read(Path("log/x.csv")), StartsWith(std::string(kHeader)));
    EXPECT_EQ(Entries(Path("log/x.csv")), c.logged);
    EXPECT_EQ(sys::FindFiles(Path("log"), "*.tmp")->size(), 0u);
  }
}

}  // namespace
}  // namespace logging
