#include "common/wildcards/wildcards.h"

#include <gtest/gtest.h>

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
  };
  for (const auto& c : cases) {
    ExclusionGroup group{u"", 1};
    AddWildcardPattern(c.entry, &group);
    EXPECT_EQ(MatchAnyPattern(group, c.address), c.match) << text::ToUtf8(c.entry) << " " << text::ToUtf8(c.address);
  }
}

TEST(Wildcards, OneBadEntryHarmsNoOther) {
  ExclusionGroup group{u"", 1};
  for (const char16_t* entry : {u"**?*?", u"^*@x.org", u"|?"}) AddWildcardPattern(entry, &group);
  EXPECT_TRUE(MatchAnyPattern(group, u"ann@x.org"));
}

TEST(Wildcards, AddressesAreEscapedForTheLog) {
  EXPECT_EQ(EscapeSqlText(u"o'neil%\"a\\b\""), u"o''neil%%\"\"a\\b\"\"");
}

}  // namespace
