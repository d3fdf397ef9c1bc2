// The helpers for texts: string buffers, changes in place, lists, switches and UTF-8.
#include <gtest/gtest.h>

#include "common/util/lists.h"
#include "common/util/string_buffer.h"
#include "common/util/text.h"
#include "common/util/utf8.h"
#include "platform/system/error.h"

using namespace util;

namespace {

// The terminator takes one unit and the buffer grows in steps of 128, so 127 units fit into 128,
// while 128 units already take 256.
TEST(StringBuffer, CapacityFollowsItsRule) {
  EXPECT_EQ(CHlpStringW().Capacity(), 128u);
  const struct { size_t length, capacity; } cases[] = {{127, 128}, {128, 256}, {255, 256}, {256, 384}};
  for (const auto& [length, capacity] : cases) {
    CHlpStringA text;
    text.Assign(std::string(length, 'x'));
    EXPECT_EQ(text.Capacity(), capacity) << length;
    EXPECT_EQ(text.Length(), length);
    text.Append('y');
    EXPECT_EQ(text.GetAt(length), 'y');
  }
}

// Positions count units of the buffer's own width: "an" is at 6 in the wide text, though ü and ß
// take two bytes each in UTF-8 and would put it at 8.
TEST(StringBuffer, TakesTextsOfBothWidths) {
  CHlpStringW wide("Grüße");
  EXPECT_EQ(wide.Append(u' ').Append("an ").Append(std::u16string(u"Ann")).Text(), u"Grüße an Ann");
  EXPECT_EQ(CHlpStringA(wide).Text(), "Grüße an Ann");
  EXPECT_EQ(wide.Find("an"), 6);
  EXPECT_EQ(wide.FindChar(u'n'), 7);
  EXPECT_EQ(wide.FindLastChar(u'n'), 11);
  EXPECT_EQ(wide.Find("bob"), -1);
  EXPECT_EQ(CHlpStringA().AppendIfMissing('/').AppendIfMissing('/').Text(), "/");
}

// A count beyond the text works differently from part to part: Left(5) and Right(5) of three
// characters give nothing, Mid(1, 5) gives the two that are left, and Truncate(9) changes nothing.
TEST(StringBuffer, Parts) {
  CHlpStringA text("abc");
  EXPECT_EQ(text.Left(2).Text(), "ab");
  EXPECT_EQ(text.Left(5).Text(), "");
  EXPECT_EQ(text.Right(2).Text(), "bc");
  EXPECT_EQ(text.Right(5).Text(), "");
  EXPECT_EQ(text.Mid(1, 5).Text(), "bc");
  EXPECT_EQ(text.Mid(1, 1).Text(), "b");
  EXPECT_EQ(text.Mid(3).Text(), "");
  EXPECT_EQ(text.Truncate(9), 3u);
  EXPECT_EQ(text.Truncate(1), 1u);
  EXPECT_FALSE(text.SetAt(text.Capacity(), 'x'));
}

TEST(StringBuffer, FormatsIntoItsRoom) {
  CHlpStringA text("abc");
  // The text is an argument of its own formatting, so its old content must be read before it is
  // overwritten. %S takes a text of the other width.
  EXPECT_EQ(text.Format("%s-%S-%d", text.Text(), u"wide", 7).Text(), "abc-wide-7");
  EXPECT_EQ(text.AppendFormat("<%s>", text.Text()).Text(), "abc-wide-7<abc-wide-7>");

  const std::string long_text(5000, 'x');
  EXPECT_EQ(text.Format("%s", long_text).Length(), text.Capacity() - 1);
  const size_t length = text.Length();
  // Even a full text gets room for at least 512 more units, and what goes beyond the capacity is
  // cut.
  EXPECT_GE(text.AppendFormat("%s", long_text).Length(), length + 512);
  EXPECT_LT(text.Length(), text.Capacity());
}

// Units compare as unsigned: E9 as a signed char would be -23 and come before z, which is 122. Two
// nulls are not equal, and null is not less than a text.
TEST(StringBuffer, ComparesByUnit) {
  EXPECT_TRUE(CHlpStringA::Less("z", "\xE9"));
  EXPECT_FALSE(CHlpStringA::Less("a", "a"));
  EXPECT_TRUE(CHlpStringW::Equals(u"a", u"a"));
  EXPECT_FALSE(CHlpStringW::Equals(nullptr, nullptr));
  EXPECT_FALSE(CHlpStringW::Less(nullptr, u"a"));
}

TEST(Text, ChangesInPlace) {
  // Runs one change on the narrow and the wide form of a text and wants the same outcome from
  // both, so each change is a generic lambda. The narrow result goes back to the case.
  const auto changed = [](std::string text, auto change) {
    std::u16string wide = text::FromUtf8(text);
    change(text);
    change(wide);
    EXPECT_EQ(text::ToUtf8(wide), text);
    return text;
  };
  EXPECT_EQ(changed(" \t a b\r\n", [](auto& text) { HlpTrim(text); }), "a b");
  EXPECT_EQ(changed("  ", [](auto& text) { HlpTrim(text); }), "");
  EXPECT_EQ(changed(" a ", [](auto& text) { HlpTrimLeft(text); }), "a ");
  EXPECT_EQ(changed(" a b\n", [](auto& text) { HlpRemoveWhiteSpace(text); }), "ab");
  EXPECT_EQ(changed("-1ä2", [](auto& text) { HlpKeepDigits(text); }), "12");
  EXPECT_EQ(changed("a1Äz", [](auto& text) { HlpKeepLetters(text); }), "az");
  // Both letters begin with the same byte.
  EXPECT_EQ(changed("aäü", [](auto& text) { HlpRemoveChars(text, "ä"); }), "aü");
  // Kept byte by byte, the set would also let through C3, the first byte of ä, and leave a broken
  // text.
  EXPECT_EQ(changed("aäü", [](auto& text) { HlpKeepChars(text, "üa"); }), "aü");
  EXPECT_EQ(changed("abc", [](auto& text) { HlpRemoveLeading(text, 2); }), "c");
  EXPECT_EQ(changed("abc", [](auto& text) { HlpRemoveLeading(text, 9); }), "");
  EXPECT_EQ(changed("ab", [](auto& text) { HlpInsertRoom(text, 1); }), std::string("\0ab", 3));
  // Case is ignored for Ü as well, and the second match stays because one call replaces only the
  // first.
  EXPECT_EQ(changed("Über über", [](auto& text) { HlpReplaceNoCase(text, "ÜBER", "o"); }), "o über");
  EXPECT_EQ(changed("abc", [](auto& text) { EXPECT_FALSE(HlpReplaceNoCase(text, "x", "y")); }), "abc");
}

TEST(Text, Answers) {
  EXPECT_TRUE(HlpIsEmpty(static_cast<const char*>(nullptr)));
  EXPECT_FALSE(HlpIsEmpty(u" "));
  EXPECT_EQ(HlpCountChar("a;b;", ';'), 2);
  EXPECT_TRUE(HlpHasLetter("12a"));
  EXPECT_FALSE(HlpHasLetter("12ä"));
  // The sign is no digit and is passed over. 4294967295 is the largest DWORD, and a longer number
  // stops there instead of wrapping around.
  EXPECT_EQ(HlpToNumber("-12"), 12u);
  EXPECT_EQ(HlpToNumber(u"4294967295"), 4294967295u);
  EXPECT_EQ(HlpToNumber("99999999999999999999999"), 4294967295u);
  EXPECT_EQ(HlpFindNoCase("xäA", "ÄA"), 1);
  EXPECT_EQ(HlpFindNoCase(u"abc", u"d"), -1);
}

TEST(Text, SystemErrorsTakeOneLine) {
  std::string text;
  EXPECT_TRUE(HlpFormatSystemError(ERROR_ACCESS_DENIED, &text));
  EXPECT_EQ(text.find_first_of("\r\n"), text.npos);
  EXPECT_FALSE(text.empty());
  EXPECT_FALSE(HlpFormatSystemError(0x2BADBAD, &text));
}

// Items count from one, so item 0 does not exist. Quotes of either kind keep a comma inside an
// item, and an open one runs to the end. The empty item between two commas is found, but an empty
// list has no first item.
TEST(Lists, Items) {
  const struct {
    const char* list;
    size_t number;
    const char* item;  // null when there is none
  } cases[] = {
      {"a, \"b,c\",d", 1, "a"}, {"a, \"b,c\",d", 2, "b,c"},
      {"a, \"b,c\",d", 3, "d"}, {"a, \"b,c\",d", 4, nullptr},
      {"'it,s',x", 1, "it,s"},  {"\"open, to the end", 1, "open, to the end"},
      {"a,,b", 2, ""},          {"", 1, nullptr},
      {"a", 0, nullptr},
  };
  for (const auto& [list, number, item] : cases) {
    std::string found;
    EXPECT_EQ(HlpGetListItem(list, number, &found), item != nullptr) << list << ' ' << number;
    EXPECT_EQ(found, item ? item : "") << list << ' ' << number;
  }
}

// Tokens count from zero, unlike list items. a;;c has three, the middle one empty, and asking for
// a fourth fails and clears the result of the call before.
TEST(Lists, Tokens) {
  std::u16string item;
  EXPECT_TRUE(HlpGetToken(u"a;;c", 0, ';', &item));
  EXPECT_EQ(item, u"a");
  EXPECT_TRUE(HlpGetToken(u"a;;c", 1, ';', &item));
  EXPECT_EQ(item, u"");
  EXPECT_TRUE(HlpGetToken(u"a;;c", 2, ';', &item));
  EXPECT_EQ(item, u"c");
  EXPECT_FALSE(HlpGetToken(u"a;;c", 3, ';', &item));
  EXPECT_EQ(item, u"");
  EXPECT_FALSE(HlpGetToken(u"", 0, ';', &item));
}

// A question mark stands for one character, not one byte: ä is two bytes in UTF-8 and still
// matches.
TEST(Lists, Wildcards) {
  EXPECT_TRUE(HlpMatchWildcard("abcd", "ab?d"));
  EXPECT_TRUE(HlpMatchWildcard("abäd", "ab?d"));
  EXPECT_FALSE(HlpMatchWildcard("abc", "ab?d"));
  EXPECT_FALSE(HlpMatchWildcard("abcd", "AB?D"));
}

// A switch starts the line or follows a blank, so the slash before log in /var/log:x begins none.
// A value ends at a blank unless it is quoted, and -log: is found with an empty value.
TEST(Switches, Values) {
  const struct {
    const char* line;
    bool ignore_case;
    const char* value;  // of the switch "log"; null when it is missing
  } cases[] = {
      {"/log:\"/var/log/a b\" -x", false, "/var/log/a b"},
      {"-x -log:plain -y", false, "plain"},
      {"-LOG:a", true, "a"},
      {"-LOG:a", false, nullptr},
      {"-LOG:a -log:b", false, "b"},
      {"-log:'it' rest", false, "it"},
      {"-log:", false, ""},
      {"run /var/log:x", false, nullptr},
      {"run /var/log:x -log:y", false, "y"},
      {"", false, nullptr},
  };
  for (const auto& [line, ignore_case, value] : cases) {
    std::string found;
    EXPECT_EQ(HlpGetSwitch(line, "log", &found, ignore_case), value != nullptr) << line;
    EXPECT_EQ(found, value ? value : "") << line;
  }
  DWORD number = 0;
  // The last argument replaces the colon as the separator, and of 25x only the digits count.
  EXPECT_TRUE(HlpGetSwitchNumber("-port=25x", "port", number, false, "="));
  EXPECT_EQ(number, 25u);
  EXPECT_TRUE(HlpHasSwitch("a /Debug", "debug", true));
  EXPECT_FALSE(HlpHasSwitch("/var/debug", "debug"));
}

// U+1F600 is the pair D83D DE00, and each half becomes three bytes, six in all, where standard
// UTF-8 has four.
TEST(Utf8, SurrogatesAreTakenOneByOne) {
  const struct {
    std::u16string text;
    std::string utf8;
  } cases[] = {
      {u"a", "a"}, {u"\u00E9", "\xC3\xA9"}, {u"\u20AC", "\xE2\x82\xAC"}, {u"\U0001F600", "\xED\xA0\xBD\xED\xB8\x80"}};
  for (const auto& [text, utf8] : cases) {
    std::string encoded;
    std::u16string decoded;
    EXPECT_TRUE(HlpUtf16ToUtf8(text, encoded));
    EXPECT_EQ(encoded, utf8);
    EXPECT_EQ(HlpUtf8Length(text), utf8.size());
    EXPECT_TRUE(HlpUtf8ToUtf16(utf8, decoded));
    EXPECT_EQ(decoded, text);
  }
}

// The code points lie on both sides of each border between lengths: 7F is the last with one byte,
// 80 the first with two, and so on up to six bytes for 7FFFFFFF.
TEST(Utf8, EverySequenceLengthIsReadBack) {
  for (const DWORD code_point :
       {0x7Fu, 0x80u, 0x7FFu, 0x800u, 0xFFFFu, 0x10000u, 0x1FFFFFu, 0x200000u, 0x3FFFFFFu, 0x4000000u, 0x7FFFFFFFu}) {
    char bytes[6];
    int count = 0;
    EXPECT_EQ(HlpUtf8Encode(code_point, bytes, count), code_point <= 0xFFFF);
    DWORD decoded = 0;
    EXPECT_EQ(HlpUtf8Decode(std::string_view(bytes, count), decoded), count);
    EXPECT_EQ(decoded, code_point);
    EXPECT_EQ(HlpUtf8Decode(std::string_view(bytes, count - 1), decoded), -1);
  }
}

TEST(Utf8, DropsWhatIsInvalidOrTooHigh) {
  const std::string mixed = "a\xF0\x9F\x98\x80\xC3\xA9\xFF\xE2\x82\xAC\xC3";  // U+1F600, U+E9, invalid, U+20AC, torn
  std::string clean = mixed, latin1;
  std::u32string utf32;
  HlpUtf8Clean(clean);
  EXPECT_EQ(clean, "a\xC3\xA9\xE2\x82\xAC");
  // Dropped characters do not make a conversion fail; only a lack of room does. U+20AC is above FF
  // and is left out here.
  EXPECT_TRUE(HlpUtf8ToLatin1(mixed, latin1));
  EXPECT_EQ(latin1, "a\xE9");
  EXPECT_TRUE(HlpUtf8ToUtf32(mixed, utf32));
  EXPECT_EQ(utf32, U"a\u00E9\u20AC");
  // The count includes U+1F600, which is a valid sequence although the conversions drop it.
  EXPECT_EQ(HlpUtf8CountChars(mixed), 4u);
  EXPECT_FALSE(HlpUtf8IsBmp(mixed));
  EXPECT_TRUE(HlpUtf8IsBmp(clean));
  EXPECT_FALSE(HlpUtf8IsLatin1(clean));
}

TEST(Utf8, StaysWithinItsRoom) {
  std::string utf8 = "x";
  // With x and a in place, é would make four bytes, and room 4 leaves only three; room 5 below is
  // enough.
  EXPECT_FALSE(HlpUtf8AppendUtf16(utf8, u"aé", 4));  // three characters and the terminator
  EXPECT_EQ(utf8, "xa");
  EXPECT_TRUE(HlpUtf8AppendLatin1(utf8, "\xE9", 5));
  EXPECT_EQ(utf8, "xa\xC3\xA9");
  std::u16string text;
  EXPECT_FALSE(HlpUtf8ToUtf16(utf8, text, 3));
  EXPECT_EQ(text, u"xa");
}

}  // namespace
