#include "platform/text/convert.h"

#include <gtest/gtest.h>

namespace text {
namespace {

TEST(Convert, Utf8ToUtf16) {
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
  EXPECT_EQ(FromAnsi("Gr\xC3\xBC\xDF"
                     "e \x80 5\x81"),
            u"Grüße € 5\u0081");
  EXPECT_EQ(ToAnsi(u"ü\xD83D"), "\xC3\xBC\xEF\xBF\xBD");
  EXPECT_EQ(CharToAnsi(u'€'), "\xE2\x82\xAC");
  EXPECT_EQ(CharToAnsi(u'?'), "?");
  EXPECT_EQ(CharToAnsi(0xDE00), std::nullopt);
}

TEST(Convert, BytesWithoutCodePage) {
  EXPECT_EQ(WideToNarrow(u"a\u20AC\u00E4"), "a\xAC\xE4");
  EXPECT_EQ(NarrowToWide("a\xAC\xE4"), u"a\u00AC\u00E4");
}

}  // namespace
}  // namespace text
