// Tests of reading and changing INI files.
#include "platform/system/ini_file.h"

#include <gtest/gtest.h>

#include <fstream>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/testing/child.h"
#include "platform/testing/installation.h"

namespace {

class IniFileTest : public testing::Test {
 protected:
  // The stream is a temporary, so the file is closed and complete when the statement ends.
  void Write(std::string_view content) { std::ofstream(path_) << content; }

  testing_support::TestInstallation installation_;
  // Initialized from installation_, which therefore has to be declared before it.
  const std::string path_ = installation_.folder() + "/temp/settings.ini";
};

TEST_F(IniFileTest, Reads) {
  // The section First comes twice: "plain=later" must lose to the earlier entry, while "last" is
  // found only in the second part, on a line without a line break.
  Write(
      "\xEF\xBB\xBF[First]\r\n"
      "; quoted = no\r\n"
      "Plain=a b\r\n"
      " spaced \t=  c = d \r\n"
      "quoted=\"  e \"\r\n"
      "half=\"f\r\n"
      "empty=\r\n"
      "no equals sign\r\n"
      "[ SECOND ] rest\n"
      "plain=2\n"
      "größe=3\n"
      "[first]\n"
      "plain=later\n"
      "last='4'");
  const struct {
    const char *section, *key;
    std::optional<std::string> value;
  } cases[] = {
      {"first", "PLAIN", "a b"},        {"First", "spaced", "c = d"},     {"First", "quoted", "  e "},
      {"First", "half", "\"f"},         {"First", "empty", ""},           {"First", "; quoted", std::nullopt},
      {"First", "none", std::nullopt},  {"second", "plain", "2"},         {"second", "GRÖSSE", std::nullopt},
      {"second", "GRÖßE", "3"},         {"second", "last", std::nullopt}, {"first", "last", "4"},
      {"third", "plain", std::nullopt},
  };
  // "GRÖSSE" must not match "größe", though "GRÖßE" does: ß and SS count as different.
  for (const auto& c : cases) EXPECT_EQ(sys::ReadIniValue(path_, c.section, c.key), c.value) << c.section << c.key;
  EXPECT_EQ(sys::ReadIniValue(path_ + "x", "first", "plain"), std::nullopt);
}

TEST_F(IniFileTest, ChangesNothingButTheEntry) {
  // The last line has no line break, so adding z to [b] has to supply one. The file's \r\n is
  // expected in all new lines.
  Write("; top\r\n[a]\r\nx=1\r\n; about y\r\ny=2\r\n\r\n; about b\r\n[b]\r\nx=3");
  EXPECT_TRUE(sys::WriteIniValue(path_, "A", "X", " 10 "));
  EXPECT_TRUE(sys::WriteIniValue(path_, "b", "z", "4"));
  EXPECT_TRUE(sys::WriteIniValue(path_, "c", "z", "5"));
  EXPECT_TRUE(sys::DeleteIniValue(path_, "b", "x"));
  EXPECT_EQ(sys::ReadWholeFile(path_),
            "; top\r\n[a]\r\nX=\" 10 \"\r\n; about y\r\ny=2\r\n\r\n; about b\r\n[b]\r\nz=4\r\n[c]\r\nz=5\r\n");
  EXPECT_EQ(sys::ReadIniValue(path_, "a", "x"), " 10 ");
  EXPECT_TRUE(sys::DeleteIniSection(path_, "a"));
  // "; about y" stood between two entries and goes with the section. The blank line and "; about
  // b" came after its last entry and stay.
  EXPECT_EQ(sys::ReadWholeFile(path_), "; top\r\n\r\n; about b\r\n[b]\r\nz=4\r\n[c]\r\nz=5\r\n");
}

TEST_F(IniFileTest, RefusesWhatWouldReadBackAsSomethingElse) {
  // Each would read back differently: "x=y" as the key x, "[x" as a section, ";x" as a comment,
  // "a]" as the section a.
  const struct {
    const char *section, *key, *value;
  } cases[] = {{"a", "x", "1\n[b]"}, {"a", "x=y", "1"}, {"a", "[x", "1"}, {"a", ";x", "1"},
               {"a", "", "1"},       {"a]", "x", "1"},  {"", "x", "1"},   {"a\n", "x", "1"}};
  for (const auto& c : cases) {
    EXPECT_FALSE(sys::WriteIniValue(path_, c.section, c.key, c.value)) << c.section << " " << c.key;
    EXPECT_EQ(sys::LastError(), ERROR_INVALID_PARAMETER);
  }
  // The refusal comes before the file is touched, so none was created.
  EXPECT_FALSE(sys::FileExists(path_));
}

TEST_F(IniFileTest, ProcessesKeepEachOthersChanges) {
  const auto write = [&](char process) {
    bool done = true;
    // A failed write is remembered while the others still run.
    for (char key = '0'; key <= '9'; ++key) done &= sys::WriteIniValue(path_, "a", std::string{process, key}, "1");
    return done;
  };
  testing_support::Child a([&] { return write('a'); });
  testing_support::Child b([&] { return write('b'); });
  EXPECT_TRUE(a.Succeeds());
  EXPECT_TRUE(b.Succeeds());
  for (char process : {'a', 'b'}) {
    // All 20 keys must be there. If reading and replacing were not under one lock, a process could
    // put back old content without the other's latest key.
    for (char key = '0'; key <= '9'; ++key) EXPECT_EQ(sys::ReadIniValue(path_, "a", std::string{process, key}), "1");
  }
}

}  // namespace
