// Tests of how URLs are unescaped and taken apart.
#include "platform/net/url.h"

#include <gtest/gtest.h>

namespace {

// What an escape yields is not read again: in "%2541" the "%25" gives "%", and the "41" behind it
// stays text. In "%%41" the first "%" begins no escape and stands for itself, while the second
// gives "A".
TEST(Url, IsUnescapedInOnePass) {
  const struct {
    std::string_view url;
    std::string_view text;
  } cases[] = {
      {"a%20b%c3%BC", "a b\xC3\xBC"},
      {"%2541", "%41"},
      {"100%", "100%"},
      {"%4", "%4"},
      {"%zz%4x%-1", "%zz%4x%-1"},
      {"%%41", "%A"},
      {"a%00b", "a"},
      {"", ""},
      {"%41%42", "AB"},
  };
  for (const auto& c : cases) EXPECT_EQ(net::UnescapeUrl(c.url), c.text) << c.url;
}

// The first colon ends the user, so "secret:x" is one password. An "@" behind "/", "?" or "#"
// makes no account, and an unclosed bracket stays in the host.
TEST(Url, NamesAccountAndHost) {
  const struct {
    std::string_view url, user, password, host;
  } cases[] = {
      {"http://www.example.com/a?b#c", "", "", "www.example.com"},
      {"http://ann@example.com", "ann", "", "example.com"},
      {"http://ann:secret:x@example.com:80/", "ann", "secret:x", "example.com"},
      {"http://:secret@example.com", "", "secret", "example.com"},
      {"http://bank.example@3232235777/", "bank.example", "", "3232235777"},
      {"http://example.com?mail=ann@example.org", "", "", "example.com"},
      {"http://example.com/~ann:b@c", "", "", "example.com"},
      {"http://example.com#x@y", "", "", "example.com"},
      {"https://[2001:db8::1]:443/", "", "", "[2001:db8::1]"},
      {"http://[2001", "", "", "[2001"},
      {"http:///path", "", "", ""},
      {"http:/example.com", "", "", ""},
      {"example.com/http://other.example", "", "", ""},
      {"", "", "", ""},
  };
  for (const auto& c : cases) {
    const net::UrlParts parts = net::SplitUrl(c.url);
    EXPECT_EQ(parts.user, c.user) << c.url;
    EXPECT_EQ(parts.password, c.password) << c.url;
    EXPECT_EQ(parts.host, c.host) << c.url;
  }
}

TEST(Url, IsReadInUtf16Too) {
  // Each escape becomes a unit of its own, so C3 and A4 are not joined into one letter as UTF-8
  // would have it.
  EXPECT_TRUE(net::UnescapeUrl(u"я%C3%a4%4я%00x") == u"я\u00C3\u00A4%4я");
  EXPECT_TRUE(net::SplitUrl(u"http://я:b@пример.рф:80/x").host == u"пример.рф");
  // A colon without "//" is no scheme, so nothing is named.
  EXPECT_TRUE(net::SplitUrl(u"shop.example.com:8080/x").host.empty());
}

}  // namespace
