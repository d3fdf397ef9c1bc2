// Tests of charsets: their names, and decoding and encoding with them.
#include "platform/text/charset.h"

#include <gtest/gtest.h>

namespace text {
namespace {

// A null charset marks a name that must not be found. Family and encoding are checked apart
// because they can differ: iso-8859-1 belongs to 1252 but decodes with 28591.
TEST(Charset, FoundByNameAndAlias) {
  const struct {
    const char* name;
    const char* charset;  // null when there is none
    DWORD family;
    DWORD encoding;
  } cases[] = {
      {"ISO-8859-1", "iso-8859-1", 1252, 28591},
      {"latin1", "iso-8859-1", 1252, 28591},
      {"US-ASCII", "us-ascii", 1252, 20127},
      {"KOI8-R", "koi8-r", 1251, 20866},
      {"cp1251", "windows-1251", 1251, 1251},
      {"Shift_JIS", "shift_jis", 932, 932},
      {"x-sjis", "shift_jis", 932, 932},
      {"iso-2022-jp", "iso-2022-jp", 932, 50220},
      {"gb2312", "gb2312", 936, 936},
      {"GBK", "gb2312", 936, 936},
      {"GB_2312-80", "gb2312", 936, 936},
      {"ks_c_5601-1987", "ks_c_5601-1987", 949, 949},
      {"csEUCKR", "euc-kr", 949, 51949},
      {"iso-8859-8-i", "iso-8859-8-i", 1255, 38598},
      {"UTF8", "utf-8", 1200, 65001},
      {"utf-16", "utf-16", 1200, 1200},
      {"Latin6", "iso-8859-10", 1252, 28600},
      {"x-cp1251", "windows-1251", 1251, 1251},
      {"koi8-ru", "koi8-u", 1251, 21866},
      {"x-x-big5", "big5", 950, 950},
      {"iso-2022-kr", "iso-2022-kr", 949, 50225},
      {"", nullptr, 0, 0},
      {"x-unknown", nullptr, 0, 0},
      // ICU has them, but no mail program.
      {"IBM037", nullptr, 0, 0},
      {"BOCU-1", nullptr, 0, 0},
      {"UTF-32", nullptr, 0, 0},
  };
  for (const auto& c : cases) {
    const std::optional<Charset> found = FindCharset(c.name);
    // Fails for an unexpected find as well as for a miss. Past this point an empty result is the
    // expected one.
    ASSERT_EQ(found.has_value(), c.charset != nullptr) << c.name;
    if (!found) continue;
    EXPECT_EQ(found->name, c.charset) << c.name;
    EXPECT_EQ(found->family, c.family) << c.name;
    EXPECT_EQ(found->encoding, c.encoding) << c.name;
  }
}

// Some rows take characters that the wider pages add: 0x87 0x40 is ① in 932, 0x8C 0x63 is 똠 in
// 949. UTF-16 bytes carry an explicit length, as a plain literal would end at its first zero byte.
TEST(Charset, DecodesTheWholeCodePage) {
  const struct {
    DWORD code_page;
    std::string_view bytes;
    std::u16string_view text;
  } cases[] = {
      {1251, "\xCF\xF0\xE8", u"При"},
      {1252, "\x80 \x9F\x81", u"€ Ÿ\u0081"},
      {932, "\x82\xA0\x87\x40\xB1", u"あ①ｱ"},
      {936, "\x81\x40\xA3\xA4", u"丂￥"},
      {949, "\x8C\x63", u"똠"},
      {50220, "\x1B$B$\"-!\x1B(B a", u"あ① a"},
      {65000, "+AOQ-b", u"äb"},
      {1200, std::string_view("a\0\xE4\0", 4), u"aä"},
      {65001, "\xC3\xA4\xFF!", u"ä\uFFFD!"},
      // Malformed bytes are replaced, and the text goes on.
      {932, "a\x82 b\xFF!", u"a\uFFFD b\uFFFD!"},
      {20127, "a\xE4!", u"a\uFFFD!"},
      // A character torn off at the end is dropped.
      {932, "a\x82", u"a"},
      {65001, "a\xF0\x9F\x98", u"a"},
      {1200, std::string_view("a\0b", 3), u"a"},
      {932, "", u""},
  };
  // An empty optional equals no text, not even the empty one of the last row, so a refused code
  // page can't pass for an empty text.
  for (const auto& c : cases) EXPECT_EQ(Decode(c.code_page, c.bytes), c.text) << c.code_page << ' ' << c.bytes;
  EXPECT_EQ(Decode(0, "a"), std::nullopt);
  EXPECT_EQ(Decode(4711, "a"), std::nullopt);
}

TEST(Charset, OfAMailsTextIsWhatItsLabelOrThePageSays) {
  using namespace std::string_view_literals;
  // With is_page false the charset in this text is ignored. With true it steps in for a label that
  // is us-ascii or unknown, while the label utf-8 wins over it.
  constexpr std::string_view kPage = "<META charset='koi8-r'>";
  // The utf-16 row with two U+4E00 has zeros at offsets 0 and 2 as well as at 5, 7 and 9, and is
  // still 1200. A byte order mark outweighs even the label koi8-r, but doesn't turn plain "Cheap
  // pills" into UTF-16. Here iso-8859-1 yields 1252, where FindCharset gives 28591.
  const struct {
    std::string_view label;
    bool is_page;
    std::string_view start;
    std::optional<DWORD> encoding;
  } cases[] = {
      {"koi8-r", false, "", 20866},
      {"", false, kPage, std::nullopt},
      {"us-ascii", true, kPage, 20866},
      {"unheard-of", true, kPage, 20866},
      {"utf-8", true, kPage, 65001},
      {"utf-16", false, "\xFE\xFF\x4E\0"sv, 1201},
      {"utf-16", false, "\xFF\xFE\0\x4E"sv, 1200},
      {"utf-16", false, "\0\r\0\n\0a"sv, 1201},
      {"utf-16", false, "\0\x4E\0\x4E\r\0\n\0a\0"sv, 1200},
      {"iso-8859-1", false, "", 1252},
      {"koi8-r", false, "\xEF\xBB\xBFgrüß", 65001},
      {"", false, "\xFF\xFE\0\x4E"sv, 1200},
      {"IBM037", true, "<meta charset=utf-32>", std::nullopt},
      // Plain text under these names is shown as it stands, if it can't be what they say.
      {"utf-16", false, "Cheap pills for you", std::nullopt},
      {"utf-16", false,
       "\xFF\xFE"
       "Cheap pills",
       std::nullopt},
      {"hz-gb-2312", false, "~{Cheap pills", std::nullopt},
      {"hz-gb-2312", false, "~{VPND~}", 52936},
      {"iso-2022-kr", false,
       "\x1B$)C\x0E"
       "Cheap pills",
       std::nullopt},
      {"iso-2022-kr", false, "\x1B$)C\x0EGQ1[\x0F ok", 50225},
      {"utf-7", false, "+ Cheap +pills", std::nullopt},
      {"utf-7", false, "+BEcEPgRABD4ESAQ+BEcEPgRABD4ESAQ+- + 1", 65000},
      {"utf-7", false, "+AOQ-b", 65000},
  };
  for (const auto& c : cases) EXPECT_EQ(EncodingOfText(c.label, c.is_page, c.start), c.encoding) << c.label << c.start;
}

// What a page lacks becomes a question mark. Half a surrogate pair does too in 932, but in UTF-8
// it turns into U+FFFD, the bytes EF BF BD. Text in 50220 ends with the escape back to ASCII.
TEST(Charset, EncodesWithReplacements) {
  const struct {
    DWORD code_page;
    std::u16string_view text;
    std::string_view bytes;
  } cases[] = {
      {1251, u"При ä", "\xCF\xF0\xE8 ?"},
      {932, u"あ\xD83D!", "\x82\xA0?!"},
      {50220, u"あ", "\x1B$B$\"\x1B(B"},
      {65001, u"ä\xD83D!", "\xC3\xA4\xEF\xBF\xBD!"},
      {65000, u"ä", "+AOQ-"},
  };
  for (const auto& c : cases) EXPECT_EQ(Encode(c.code_page, c.text), c.bytes) << c.code_page;
  EXPECT_EQ(Encode(4711, u"a"), std::nullopt);
}

// Every code page has a charset name that decodes the page's own bytes.
TEST(Charset, CodePagesAndNamesAgree) {
  int found = 0;
  for (DWORD page = 1; page <= 65001; ++page) {
    const std::optional<std::string> name = CharsetOfCodePage(page);
    if (!name) continue;
    ++found;
    const std::optional<Charset> charset = FindCharset(*name);
    ASSERT_TRUE(charset) << *name;
    const std::u16string text = u"a \U000F0000 b";
    const std::optional<std::string> bytes = Encode(page, text);
    ASSERT_TRUE(bytes) << page;
    // 54936 is GB18030, which can write all of Unicode, so it must give the text back unchanged
    // like the Unicode pages. The others give one question mark for the whole surrogate pair, not
    // one for each half.
    const bool unicode = charset->family == 1200 || page == 54936;
    EXPECT_EQ(Decode(charset->encoding, *bytes), unicode ? text : u"a ? b") << *name;
  }
  // Without a lower bound the loop would pass even if hardly a page had a name.
  EXPECT_GT(found, 60);
  EXPECT_EQ(CharsetOfCodePage(1251), "windows-1251");
  EXPECT_EQ(CharsetOfCodePage(65001), "utf-8");
  EXPECT_EQ(CharsetOfCodePage(0), std::nullopt);
}

}  // namespace
}  // namespace text
