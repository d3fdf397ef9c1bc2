// Tests of comparing and finding text without regard to case.
#include "platform/text/compare.h"

#include <gtest/gtest.h>

#include "platform/text/convert.h"

namespace text {
namespace {

// Each row is also compared the other way round and checked against FoldCase. "a_b" is below "aXb"
// since _ is 0x5F and x is 0x78, though X itself is 0x58.
TEST(Compare, WithoutCaseByCodePoint) {
  const struct {
    std::u16string_view a;
    std::u16string_view b;
    int result;
  } cases[] = {
      {u"", u"", 0},
      {u"", u"a", -1},
      {u"Config", u"CONFIG", 0},
      {u"config", u"Config1", -1},
      {u"a_b", u"aXb", -1},  // letters compare in their lower-case form
      {u"ÄPFEL", u"äpfel", 0},
      {u"straße", u"STRASSE", 1},  // one character never equals two
      {u"ΣΑΣ", u"σας", 0},
      {u"\U00010400", u"\U00010428", 0},
      {u"\uFFFF", u"\U00010400", -1},  // although its first unit is the greater one
      {u"\xD83D", u"\xD83E", -1},
  };
  for (const auto& c : cases) {
    const std::string name = ToUtf8(c.a) + " and " + ToUtf8(c.b);
    EXPECT_EQ(CompareNoCase(c.a, c.b), c.result) << name;
    EXPECT_EQ(CompareNoCase(c.b, c.a), -c.result) << name;
    EXPECT_EQ(FoldCase(c.a) == FoldCase(c.b), c.result == 0) << name;
  }
  // C3 84 is Ä in UTF-8; the E4 is malformed there and is read as windows-1252 ä. This holds while
  // the ANSI page is UTF-8.
  EXPECT_EQ(CompareNoCase("\xC3\x84pfel", "\xE4PFEL"), 0);  // 8-bit text compares as text
}

TEST(Compare, FindsPositionsInTheOriginal) {
  // Full lower-casing would turn each İ into two characters and shift the match. The position
  // counts units of the original, so it is 3.
  EXPECT_EQ(FindNoCase(u"İİ Subject: X", u"SUBJECT"), 3u);
  EXPECT_EQ(FindNoCase(u"aaab", u"AAB"), 1u);
  EXPECT_EQ(FindNoCase(u"abcabc", u"ABC", 1), 3u);
  EXPECT_EQ(FindNoCase(u"abc", u"abcd"), std::u16string::npos);
  EXPECT_EQ(FindNoCase(u"abc", u""), 0u);
  EXPECT_EQ(FindNoCase(u"abc", u"", 4), std::u16string::npos);
  // Counts bytes: the first Ü takes two, the lone 0xDC one, and two spaces bring the match to 5.
  EXPECT_EQ(FindNoCase("\xC3\x9C \xDC \xC3\xA4rger", "\xC3\x84RGER"), 5u);
}

TEST(Compare, ChangesCaseOfText) {
  EXPECT_EQ(ToLower(u"ÄRGER \U00010400\xD83D"), u"ärger \U00010428\xD83D");
  EXPECT_EQ(ToUpper(u"ärger ß"), u"ÄRGER ß");
  EXPECT_EQ(ToLower("\xC3\x84RGER"), "\xC3\xA4rger");
  EXPECT_EQ(ToUpper("stra\xDF"
                    "e"),
            "STRA\xDF"
            "E");
}

TEST(Compare, AsciiOnly) {
  EXPECT_EQ(ToLowerAscii("X-\xC3\x84"), "x-\xC3\x84");
  EXPECT_TRUE(EqualNoCaseAscii("Content-Type", "content-type"));
  EXPECT_FALSE(EqualNoCaseAscii(u"Ä", u"ä"));
  // These two differ by 0x20 just as the cases of a letter do, yet are no letters.
  EXPECT_FALSE(EqualNoCaseAscii("[", "{"));
  EXPECT_FALSE(EqualNoCaseAscii("ab", "abc"));
  EXPECT_FALSE(IsLetter('\xE4') || IsSpace('\xA0') || IsDigit('\xB2'));
  EXPECT_EQ(Trim(std::string_view(" \t a b\r\n")), "a b");
}

}  // namespace
}  // namespace text
