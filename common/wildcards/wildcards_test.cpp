// Which addresses an entry with wildcards covers.
#include "common/wildcards/wildcards.h"

#include <gtest/gtest.h>

#include <random>

#include "platform/text/convert.h"

namespace {

TEST(Wildcards, AreTiedToTheEnd) {
  const struct {
    const char16_t* entry;
    const char16_t* address;
    bool match;
  } cases[] = {
      {u"*@x.org", u"Ann@X.ORG", true},
      {u"*@x.org", u"ann@mail.x.org", false},
      {u"*@x.org", u"ann@x.org.com", false},
      {u"x.org", u"ann@x.org", true},
      {u"x.org", u"ann@ax.org", true},
      {u"x.org", u"ann@xyorg", false},
      {u"ann@x.org", u"joann@x.org", true},
      {u"?nn@x.org", u"ann@x.org", true},
      {u"^?nn@x.org", u"joann@x.org", false},
      {u"a.org|b.org", u"x@a.org.com", true},  // only the last one is tied
      {u"a+(b)[c]{d}#/e@x.org", u"a+(b)[c]{d}#/e@x.org", true},
      {u"\\*", u"anything", true},
      {u"\\?", u"anything", true},
      {u"", u"anything", false},
      {u"|*", u"", true},
      {u"*", u"", true},
      {u"*@x.org", u"x.org", false},
      {u"*@BÜCHER.example", u"ann@bücher.EXAMPLE", true},
      {u"Ä*@BÜCHER.example", u"änn@bücher.EXAMPLE", true},
      {u"**a\\b", u"xa\\b", true},
      {u"*.org$", u"ann@x.org", true},
      {u"a*@x.org", u"ann@x.org\n@y.org", false},
  };
  for (const auto& c : cases) {
    CPatternMatcher matcher;
    // Covers none of the addresses. It stands beside each entry to show that a second one doesn't
    // change the result.
    matcher.AddPattern(u"*@another.example");
    matcher.AddPattern(c.entry);
    EXPECT_EQ(matcher.IsMatch(c.address), c.match) << text::ToUtf8(c.entry) << " " << text::ToUtf8(c.address);
  }
}

// A "$" at its end changes nothing of an entry's meaning, but makes it an expression.
TEST(Wildcards, MeanWhatTheirExpressionsMean) {
  // Not seeded from outside, so each run draws the same entries and addresses and a failure can be
  // repeated.
  std::minstd_rand random;
  const auto draw = [&](std::u16string_view alphabet) {
    std::u16string text(1 + random() % 6, u' ');
    for (char16_t& c : text) c = alphabet[random() % alphabet.size()];
    return text;
  };
  for (int round = 0; round < 3000; ++round) {
    // Every third entry is tied to the beginning too. The star stands twice in the alphabet to
    // come up more often, and the line break in the addresses checks that both ways treat it
    // alike.
    const std::u16string entry = (round % 3 == 0 ? u"^" : u"") + draw(u"aA.@**?"), address = draw(u"aab.@\n");
    CPatternMatcher plain, expression;
    plain.AddPattern(entry);
    expression.AddPattern(entry + u'$');
    EXPECT_EQ(plain.IsMatch(address), expression.IsMatch(address)) << text::ToUtf8(entry + u' ' + address);
  }
}

// A search with an expression would give up, and a listed sender pass.
TEST(Wildcards, NoAddressIsTooLong) {
  CPatternMatcher matcher;
  matcher.AddPattern(u"*a*b*c*");
  std::u16string address = u"abc";
  // Makes 200,003 characters with a single "c", the third one. Without the first three no "c" is
  // left, so the whole text has to be ruled out.
  for (int i = 0; i < 100'000; ++i) address += u"ab";
  EXPECT_TRUE(matcher.IsMatch(address));
  EXPECT_FALSE(matcher.IsMatch(address.substr(3)));
}

TEST(Wildcards, OneBadEntryHarmsNoOther) {
  CPatternMatcher matcher;
  for (const char16_t* entry : {u"**?*?", u"^*@x.org", u"|?"}) matcher.AddPattern(entry);
  EXPECT_TRUE(matcher.IsMatch(u"ann@x.org"));
}

TEST(Wildcards, AddressesAreEscapedForTheLog) {
  // Single quotes, double quotes and percent signs are doubled; the backslash stays as it is.
  EXPECT_EQ(EscapeSqlText(u"o'neil%\"a\\b\""), u"o''neil%%\"\"a\\b\"\"");
}

}  // namespace
