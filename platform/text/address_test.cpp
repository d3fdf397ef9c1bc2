// One address and one domain, however they are written.
#include "platform/text/address.h"

#include <gmock/gmock.h>

#include "platform/testing/address_spellings.h"
#include "platform/text/convert.h"
#include "platform/text/mail_address.h"

namespace {

using text::Address;
using text::Domain;

// Bare spellings are split by the Address constructor itself after a trim. Those with brackets,
// quotes, comments or inner blanks go through OnlyAddressIn, and both ways have to end in one
// text.
TEST(Address, HasOneFormForAllWaysToWriteIt) {
  const struct {
    const char* plain;  // "" for what is nobody's address
    std::vector<std::string> written;
  } cases[] = {
      {"eve@evil.example",
       {"Eve@Evil.Example", " eve@evil.example\r\n", "eve@evil.example.", "<eve@evil.example >",
        "Eve <eve@evil.example>", "eve (a friend)@evil.example", "eve @ evil.example", "eve@evil .\r\n example",
        "\"eve\"@evil.example", "\"e\\ve\"@evil.example", "\"boss@localhost\" <eve@evil.example>"}},
      {"jörg@xn--mnchen-3ya.example",
       {"jörg@münchen.example", "JÖRG@München.Example", "jo\u0308rg@mu\u0308nchen.example",
        "j\xF6rg@m\xFCnchen.example", "\"jörg\"@münchen.example", "jörg@XN--MNCHEN-3YA.example."}},
      {"\"<boss@localhost>\"@evil.example",
       {"\"<boss@localhost>\"@Evil.example", "<\"<boss@localhost>\"@evil.example>"}},
      {"\"a b\"@example.com", {"\"a\\ b\"@example.com"}},
      {"a,b@example.com", {"A,B@example.com"}},  // which no header may hold, and a server delivers to
      {"root@[192.0.2.1]", {"Root <root@[192.0.2.1]>"}},
      {"*@xn--bcher-kva.example", {"*@bücher.example"}},
      {"*@*.xn--bcher-kva.example", {"*@*.Bücher.example."}},
      {"*@*xn--bcher-kva.example", {"*@*bücher.example"}},
      {"postmaster", {"Postmaster", " postmaster "}},
      {"",
       {"<>", " ", "@example.com", "ann@", "Ann Smith", "a b@example.com", "ann@exa mple.com", "ann@x,bob@y",
        "\"a\"x;b@here", "ann@x, bob@y", "ann\u00A0@example.com <", "\"ann@example.com\""}},
  };
  for (const auto& c : cases) {
    for (const std::string& written : c.written) {
      const Address address(written);
      EXPECT_EQ(address, Address(c.plain)) << written;
      // The line above sends both sides through the same constructor and ignores capitals, so it
      // can't see a mistake that both share. Here the text itself has to match.
      EXPECT_EQ(text::ToUtf8(address.Lower()), c.plain) << written;
    }
  }
}

TEST(Address, IsTheSameInEachSpelling) {
  for (const char* const spelling : testing_support::kAddressSpellings) {
    EXPECT_EQ(text::ToUtf8(Address(spelling).Lower()), testing_support::kPlainAddress) << spelling;
    EXPECT_EQ(text::SenderIn(text::FromUtf8(spelling)), Address(testing_support::kPlainAddress)) << spelling;
  }
}

TEST(Address, KeepsWhatPeopleSee) {
  EXPECT_EQ(Address(u"\"Ann.Smith\"@Example.com.").text(), u"Ann.Smith@Example.com");
  // The blank, the quote and the backslash each make quotes necessary. Inside them, only the last
  // two get a backslash in front.
  EXPECT_EQ(Address(u"a \"b\\", u"example.com").text(), u"\"a \\\"b\\\\\"@example.com");
}

TEST(Address, ConsistsOfTwoParts) {
  // The first at sign lies inside the quotes, so `local` and `domain` have to split at the last
  // one.
  const Address quoted(u"\"a@b\"@Example.com");
  EXPECT_EQ(quoted.local(), u"\"a@b\"");
  EXPECT_EQ(quoted.domain(), Domain(u"example.com"));
  EXPECT_EQ(Address(u"postmaster").local(), u"postmaster");
  EXPECT_TRUE(Address(u"postmaster").domain().empty());
}

TEST(Address, TellsWhetherEveryServerTakesIt) {
  for (const char* address :
       {"ann+x@example.com", "\"a b\"@example.com", "ann@[192.0.2.1]", "ann@[IPv6:2001:db8::1]", "ann@bücher.example"})
    EXPECT_TRUE(Address(address).IsMailbox()) << address;
  // Address keeps all of these but the empty one; IsMailbox is stricter. The ö has no ASCII form
  // in a local part as it has in a domain, and an underscore may stand in a local part but not in
  // a host name.
  for (const char* address : {"", "ann", "a..b@example.com", ".a@example.com", "a,b@example.com", "jörg@example.com",
                              "a@foo-.example", "a@-foo.example", "a@example..com", "a@foo_bar.example"})
    EXPECT_FALSE(Address(address).IsMailbox()) << address;
}

TEST(Address, HasNoMoreRoomThanMailAndDns) {
  const auto many = [](size_t size, const std::string& piece) {
    std::string text;
    while (size-- > 0) text += piece;
    return text;
  };
  // Three labels of 60 letters with their dots take 183 characters. The rest grows from 14 to 21
  // in its xn-- form, so the host counts 204.
  const std::string labels = many(3, many(60, "a") + "."), host = labels + "bücher.example";
  EXPECT_EQ(Domain("*." + host).text(), text::FromUtf8("*." + labels + "xn--bcher-kva.example"));
  // 100 + 1 + 204 makes 305 of the 320 allowed. With 130 letters, below, it is 335 and the address
  // stays empty.
  EXPECT_FALSE(Address(many(100, "n") + "@" + host).empty());
  // Each bold letter takes two units, so the label has 120 as written, over the limit of 63, but
  // only 60 once IDNA has mapped it. The ASCII form decides.
  EXPECT_EQ(Domain(many(60, "𝗱") + ".example"), Domain(many(60, "d") + ".example")) << "as browsers read it";
  EXPECT_TRUE(Address(many(130, "n") + "@" + host).empty());
  EXPECT_TRUE(Address(many(321, "n")).empty());
  // In turn: a label of 64, a name of 365, 62 letters that fit as written but not in xn-- form,
  // and two texts beyond the 1280 units up to which AsciiName reads a name at all.
  for (const std::string& endless : {many(64, "d") + ".example", labels + labels, many(62, "é") + ".example",
                                     many(60'000, ".") + "é", many(100'000, "é.") + "example"}) {
    EXPECT_TRUE(Domain(endless).empty()) << endless.substr(0, 100);
    EXPECT_TRUE(Address("ann@" + endless).empty()) << endless.substr(0, 100);
    EXPECT_TRUE(Address("Ann <ann@" + endless + ">").empty()) << endless.substr(0, 100);
  }
}

TEST(Domain, HasOneFormForAllWaysToWriteIt) {
  const Domain domain(u"mail.xn--mnchen-3ya.example");
  for (const char16_t* written : {u"Mail.München.example", u" mail.münchen.example. ", u"mail.XN--MNCHEN-3YA.example"})
    EXPECT_EQ(Domain(written), domain) << text::ToUtf8(written);
  // IDNA reports an error for the empty label, and AsciiName then returns the name as written.
  EXPECT_EQ(Domain(u"ü..com").text(), u"ü..com") << "a name that is none stays as it is";
  for (const char16_t* none : {u"", u".", u"a b", u"ann@example.com"}) EXPECT_TRUE(Domain(none).empty());
}

TEST(Domain, MayLieWithinAnother) {
  const Domain domain(u"example.com");
  EXPECT_TRUE(domain.IsWithin(domain));
  EXPECT_TRUE(Domain(u"Mail.Example.com").IsWithin(domain));
  // The first ends with the right letters, but the character before them, at 13 - 11 - 1 = 1, is
  // an n and no dot.
  for (const char16_t* other : {u"anexample.com", u"com", u"", u"example.com.org"})
    EXPECT_FALSE(Domain(other).IsWithin(domain));
  EXPECT_FALSE(domain.IsWithin(Domain()));
}

}  // namespace
