// Tests of the conversions between UTF-8, UTF-16 and ANSI text.
#include "platform/text/convert.h"

#include <gtest/gtest.h>

#include "platform/system/registry.h"
#include "platform/testing/installation.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"

namespace text {
namespace {

// Each invalid byte is replaced by itself, not each broken sequence: the cut-off E2 82 gives two
// U+FFFD and the surrogate ED A0 BD gives three.
TEST(Convert, Utf8ToUtf16) {
  // A hex escape takes in every hex digit after it, so a literal is split where an "e", a "b" or a
  // digit follows one. The length given with "a\0b" keeps the null from ending the text.
  const struct {
    std::string_view utf8;
    std::u16string_view text;
  } cases[] = {
      {"", u""},
      {"plain text, longer than one word", u"plain text, longer than one word"},
      {std::string_view("a\0b", 3), std::u16string_view(u"a\0b", 3)},
      {"Gr\xC3\xBC\xC3\x9F"
       "e \xE2\x82\xAC 5, \xF0\x9F\x98\x80!",
       u"Grüße € 5, 😀!"},
      {"1234567\xC3\xA4"
       "12345678\xC3\xB6",
       u"1234567ä12345678ö"},
      {"a\xFF"
       "b\x80",
       u"a\uFFFDb\uFFFD"},
      {"cut \xE2\x82", u"cut \uFFFD\uFFFD"},
      {"\xC0\xAF", u"\uFFFD\uFFFD"},                      // longer than needed
      {"\xED\xA0\xBD", u"\uFFFD\uFFFD\uFFFD"},            // half a surrogate pair
      {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD"},  // above U+10FFFF
      {"\xE0\x80\xAF\xF0\x9F\x98", u"\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD\uFFFD"},
  };
  for (const auto& c : cases) EXPECT_EQ(FromUtf8(c.utf8), c.text) << c.utf8;
}

// A surrogate without its partner becomes EF BF BD. The "x" between the two halves in the last
// case keeps them from forming a pair. U+FFFF is no surrogate and goes through as three ordinary
// bytes.
TEST(Convert, Utf16ToUtf8) {
  const struct {
    std::u16string_view text;
    std::string_view utf8;
  } cases[] = {
      {u"", ""},
      {u"plain", "plain"},
      {u"\u00FC\u20AC\U0001F600\uFFFF", "\xC3\xBC\xE2\x82\xAC\xF0\x9F\x98\x80\xEF\xBF\xBF"},
      {u"\xD83D", "\xEF\xBF\xBD"},
      {u"\xD83Dx\xDE00", "\xEF\xBF\xBDx\xEF\xBF\xBD"},
  };
  for (const auto& c : cases) EXPECT_EQ(ToUtf8(c.text), c.utf8);
}

TEST(Convert, AnsiIsUtf8ThatReadsOldTextAsWell) {
  EXPECT_EQ(AnsiCodePage(), 65001u);
  // C3 BC is valid UTF-8 and becomes "ü". DF before an "e" is not, so windows-1252 makes it "ß",
  // and 80 becomes "€" in the same way. 81 has no character there and comes out as U+0081.
  EXPECT_EQ(FromAnsi("Gr\xC3\xBC\xDF"
                     "e \x80 5\x81"),
            u"Grüße € 5\u0081");
  // UTF-8 can hold U+FFFD, so the lone surrogate becomes that and not "?". CharToAnsi below gives
  // nothing for such a unit instead of a replacement.
  EXPECT_EQ(ToAnsi(u"ü\xD83D"), "\xC3\xBC\xEF\xBF\xBD");
  EXPECT_EQ(CharToAnsi(u'€'), "\xE2\x82\xAC");
  EXPECT_EQ(CharToAnsi(u'?'), "?");
  EXPECT_EQ(CharToAnsi(0xDE00), std::nullopt);
}

// Runs a check in an installation with another code page, in a new process because the page is read once.
[[noreturn]] void RunWithCodePage(DWORD page, void (*check)()) {
  {
    // std::exit does not destroy local objects, so the inner block ends the installation before
    // the process does.
    testing_support::TestInstallation installation;
    sys::RegKey key;
    EXPECT_EQ(key.Create(sys::RegRoot::kLocalMachine, u"SYSTEM\\Platform"), 0u);
    EXPECT_EQ(key.SetNumber(u"codepage", page), 0u);
    // The number has to be in the registry before the first call of AnsiCodePage in this process,
    // as a later change would not be seen.
    EXPECT_EQ(AnsiCodePage(), page);
    check();
  }
  // The parent process sees only the exit code, so failed expectations of this one are turned into
  // a 1.
  std::exit(testing::Test::HasFailure() ? 1 : 0);
}

void CheckOneByte() {
  EXPECT_EQ(FromAnsi("\x80\xE4"), u"€ä");
  EXPECT_EQ(ToAnsi(u"€ä\u0416"), "\x80\xE4?");
  EXPECT_EQ(CharToAnsi(u'ä'), "\xE4");
  EXPECT_EQ(CharToAnsi(u'\u0416'), std::nullopt);
  EXPECT_EQ(ToUpper("\xE4\xB5"), "\xC4\xB5");  // the page has no upper-case form of the micro sign
  EXPECT_EQ(FindNoCase("a \xE4", "\xC4"), 2u);
  // Width 4 puts three spaces before the single byte of "ä", and precision 1 keeps one of two.
  EXPECT_EQ(Format("%S|%4S|%.1S", u"ä", u"ä", u"ää"), "\xE4|   \xE4|\xE4");
}

// In this page 83 41 is one character whose second byte equals an ASCII "A". Code that goes byte
// by byte would find or change that byte.
void CheckTwoBytes() {
  EXPECT_EQ(FromAnsi("\x83\x41 A"), u"ア A");
  EXPECT_EQ(FindNoCase("\x83\x41 A", "a"), 3u);  // not the second byte of the first character
  EXPECT_EQ(ToLower("\x83\x41 A"), "\x83\x41 a");
  // Three bytes would cut the second character in half, so only the first is kept. B1 and B2 are
  // characters of one byte each, so both fit into a precision of 2.
  EXPECT_EQ(Format("%.3s|%.2s|%.3S", "\x83\x41\x83\x41", "\xB1\xB2\xB3", u"アア"), "\x83\x41|\xB1\xB2|\x83\x41");
  char buffer[4];
  EXPECT_EQ(FormatTo(buffer, 4, "%s", "a\x83\x41\x83\x41"), 3u);
}

TEST(Convert, OtherAnsiCodePages) {
  // The threadsafe style starts the test program anew for each check. A plain fork would inherit
  // the page that an earlier test has already made this process read.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(RunWithCodePage(1252, CheckOneByte), testing::ExitedWithCode(0), "");
  EXPECT_EXIT(RunWithCodePage(932, CheckTwoBytes), testing::ExitedWithCode(0), "");
}

TEST(Convert, BytesWithoutCodePage) {
  // U+20AC loses its high byte and leaves AC, which NarrowToWide turns into U+00AC. The way back
  // does not restore such a character.
  EXPECT_EQ(WideToNarrow(u"a\u20AC\u00E4"), "a\xAC\xE4");
  EXPECT_EQ(NarrowToWide("a\xAC\xE4"), u"a\u00AC\u00E4");
}

}  // namespace
}  // namespace text
