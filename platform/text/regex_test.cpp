// Tests of searching, matching and replacing by regular expressions.
#include "platform/text/regex.h"

#include <gtest/gtest.h>

#include "platform/text/convert.h"

namespace text {
namespace {

constexpr DWORD kBoth = Regex::kIgnoreCase | Regex::kDotMatchesLineBreaks;

// Each case has a pattern, its options, a text and the first match expected in it.
TEST(Regex, Searches) {
  const struct {
    const char16_t* pattern;
    DWORD options;
    std::u16string_view text;
    const char16_t* found;  // null when nothing matches
  } cases[] = {
      {u"b+", 0, u"abbc", u"bb"},
      {u"B+", 0, u"abbc", nullptr},
      {u"B+", Regex::kIgnoreCase, u"abbc", u"bb"},
      {u"Ä", Regex::kIgnoreCase, u"ä", nullptr},  // only A to Z have two forms
      {u"a.b", 0, u"a\nb", nullptr},
      {u"a.b", Regex::kDotMatchesLineBreaks, u"a\nb", u"a\nb"},
      {u"x\\s", 0, u"x\u00A0x\t", u"x\t"},
      {u"<.>", 0, u"<😀> <\xD83D>", u"<\xD83D>"},  // a pair is two characters, half of it is one
      {u"\\e\\$[B@].*?\\e\\([BDJI]", kBoth, u"a\x1B$Bxy\x1B(Bz", u"\x1B$Bxy\x1B(B"},
      {u"", 0, u"", u""},
  };
  for (const auto& c : cases) {
    RegexMatch match;
    const bool found = Regex(c.pattern, c.options).Search(c.text, &match);
    // This has to stop the test on a mismatch: without a match the vector stays empty and match[0]
    // would not exist.
    ASSERT_EQ(found, c.found != nullptr) << ToUtf8(c.pattern);
    if (found) {
      EXPECT_EQ(match[0].In(c.text), c.found) << ToUtf8(c.pattern);
    }
  }
}

// The emoji takes units 0 and 1, so "a=1" begins at 2 and "b=22" at 6. A search from 3 is past the
// "a" and finds the second pair, with positions still counted from the start of the text.
TEST(Regex, PositionsOfGroupsFromAPlaceInTheText) {
  const std::u16string_view text = u"😀a=1 b=22";
  const Regex regex(u"(\\w)=(\\d+)|(never)");
  RegexMatch match;
  ASSERT_TRUE(regex.Search(text, &match, 3));
  // The whole match and three groups; the unused "(never)" is counted too.
  ASSERT_EQ(match.size(), 4u);
  EXPECT_EQ(match[0].begin, 6u);
  EXPECT_EQ(match[0].end, text.size());
  EXPECT_EQ(match[2].In(text), u"22");
  EXPECT_FALSE(match[3].matched());
  EXPECT_EQ(match[3].In(text), u"");
  EXPECT_FALSE(regex.Search(text, nullptr, text.size()));
  // A start behind the end finds nothing and does not throw.
  EXPECT_FALSE(regex.Search(text, nullptr, text.size() + 1));
  // The "x" before the start keeps both "^" and "\b" from holding at 1.
  EXPECT_FALSE(Regex(u"^a|\\ba").Search(u"xa", nullptr, 1));
}

// Without the option "a*" would match emptily at 0. With it the search moves on to the two letters
// at 2.
TEST(Regex, EmptyMatchesCanBeLeftOut) {
  RegexMatch match;
  ASSERT_TRUE(Regex(u"a*|b", Regex::kNeverEmpty).Search(u"ccaa", &match));
  EXPECT_EQ(match[0].begin, 2u);
  EXPECT_EQ(match[0].end, 4u);
  EXPECT_FALSE(Regex(u"a*", Regex::kNeverEmpty).Search(u"cc"));
  EXPECT_FALSE(Regex(u"", Regex::kNeverEmpty).Search(u"cc"));
}

TEST(Regex, MatchesTheWholeText) {
  EXPECT_TRUE(Regex(u"\\d+").MatchesWhole(u"123"));
  EXPECT_FALSE(Regex(u"\\d+").MatchesWhole(u"123a"));
}

// In the sed form "$1" is plain text, in the Perl form a lone "&" is. What lies between the
// matches is copied, half a pair included.
TEST(Regex, Replaces) {
  EXPECT_EQ(Regex(u"(a)(b)").ReplaceAll(u"ab €ab\xD83D", u"[&\\2\\1$1]", Regex::Form::kSed),
            u"[abba$1] €[abba$1]\xD83D");
  EXPECT_EQ(Regex(u"(a)(b)").ReplaceAll(u"ab €ab", u"[$&$2$1&€]", Regex::Form::kPerl), u"[abba&€] €[abba&€]");
  EXPECT_EQ(Regex(u"/\\*.*?\\*/", kBoth).ReplaceAll(u"a/*\n*/b", u"", Regex::Form::kSed), u"ab");
}

TEST(Regex, BadPatternsAndHardTextsAreToldApart) {
  EXPECT_THROW(Regex(u"(a"), BadPattern);
  EXPECT_THROW(Regex(u"a**"), BadPattern);
  // The nested stars can split a run of "a" in a huge number of ways, and with no "b" at the end
  // all of them would have to be tried.
  const Regex hard(u"(a*)*(a*)*(a*)*b");
  EXPECT_THROW(hard.Search(std::u16string(300, u'a')), TooComplex);
  EXPECT_THROW(hard.MatchesWhole(std::u16string(300, u'a')), TooComplex);
  EXPECT_THROW(hard.ReplaceAll(std::u16string(300, u'a'), u"", Regex::Form::kSed), TooComplex);
}

}  // namespace
}  // namespace text
