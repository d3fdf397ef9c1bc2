// Which links and hosts are found in a text, also in a hostile one.
#include "modules/links/links.h"

#include <gtest/gtest.h>

#include <random>

#include "modules/links/link_finder.h"
#include "platform/testing/measure.h"
#include "platform/text/convert.h"
#include "platform/text/regex.h"

namespace {

template <class Texts>
std::string Joined(const Texts& texts) {
  std::string all;
  for (const auto& text : texts) all += (all.empty() ? "" : " ") + text::ToUtf8(text);
  return all;
}

struct Case {
  std::string text;
  std::string found;
};

TEST(Links, AreFoundWhole) {
  const std::string long_link = "http://a.com/?x&amp;" + std::string(500, 'y');
  const Case cases[] = {
      {"nothing. here", ""},
      {"<base href=http://a.club/b/c?d><a href=e.htm><a href=../f><a href=/g><a href='?h'><a href='//i.club/'><a "
       "href=mailto:j>",
       "/i.club/ e.htm http://a.club/b/c?d http://a.club/b/c?h http://a.club/b/e.htm http://a.club/f http://a.club/g "
       "http://i.club/"},
      {"<a href='//a.club/b'><a href=c>", "/a.club/b http://a.club/b"},
      {"<a href=\"http://a.com/x?y=1&amp;z=2\">http://a.com/x?y=1&z=2</a>", "http://a.com/x?y=1&z=2"},
      {"http://a.com/?&amp;amp;", "http://a.com/?&amp;"},
      {"HTTPS://ann:secret@B.org:8080/%41%e4 ~/a.net/",
       "HTTPS://B.org:8080/Aä HTTPS://ann:secret@B.org:8080/Aä ~/a.net/"},
      {"http://www.a.com@bad.com/x", "http://bad.com/x http://www.a.com@bad.com/x"},
      {"http://%61%2Fb%3f@bad.com/", "http://a_b_@bad.com/ http://bad.com/"},
      {"http://bad.com./x?y See http://b.org.", "http://b.org http://bad.com/x?y"},
      {"http://192.0.2.1/login 192.0.2.300/x", "192.0.2.30 http://192.0.2.1/login"},
      {"http://www.example.club/a", "http://www.example.club/a"},
      {"www.example.club/a", "www.example.club/a"},
      {"«http://пример.рф/вход» http://𠀀.com/x—", "http://пример.рф/вход http://𠀀.com/x"},
      {"ｚ.com 𠀀.com", "𠀀.com ｚ.com"},
      {std::string("a.com\0b.com", 11), "a.com b.com"},
      {long_link, long_link},
  };
  for (const Case& c : cases) EXPECT_EQ(Joined(links::ExtractUrls(text::FromUtf8(c.text))), c.found) << c.text;
}

std::set<std::u16string> HostsIn(std::u16string_view text) {
  std::set<std::u16string> hosts;
  const bool is_page = text.find(u'<') != text.npos;
  links::ExtractUrlHosts(text, is_page ? links::TextKind::kHtml : links::TextKind::kPlain, &hosts);
  return hosts;
}

TEST(Links, AreReducedToTheirHosts) {
  const Case cases[] = {
      {"http://a.com/x http://a.com/y http://A.com", "A.com a.com"},
      {"shop.example.com:8080/x?u=http%3A%2F%2Fb", "shop.example.com"},
      {"ftp://ann:secret@a.org/ ann@b.net", "a.org b.net"},
      {"http://192.0.2.10/", "10.2.0.192"},
      {"<style>table.small {}</style><a href=a.htm>www.pi<b>lls.shop</b>/now <i hidden>x.com", "www.pills.shop x.com"},
      {"<a href='http://a.com/?to=http://b.com/'><a href='mailto:ann@c.com'>", "a.com b.com c.com"},
      {"www.pills.shop/now www.pills.xn--p1ai", "www.pills.shop www.pills.xn--p1ai"},
      {"<a href='http://" + std::string(80, '%') + "'><a href='http://" + std::string(300, 'a') + ".com'>", ""},
      {"<svg><style><a href='//b&shy;&ZeroWidthSpace;ad.club:80/'>", "ad.club bad.club"},
      {"http://192.0.2.10/index.html", "10.2.0.192"},
      {"Attached: invoice.zip, photo.mov, report.py, readme.md, log.2026.txt. See setup.sh:12! Or Readme.md?", ""},
      {"<p>Attached is invoice.zip", ""},
      {"http://invoice.zip www.photo.mov report.py/now ann@firm.md gov.firm.md <a href='//setup.sh'>",
       "firm.md gov.firm.md invoice.zip report.py setup.sh www.photo.mov"},
      {"http://www.example.club/a", "www.example.club"},
      {"shop.example.com/a http://z.com http://y.com a.com", "a.com shop.example.com y.com z.com"},
      {"http://a.com/" + std::string(3000, 'x'), "a.com"},
      {"请看http://a.club点击。https://b.com请看.这里", "a.club a.club点击 b.com b.com请看.这里"},
      {"http://shop.пример.рф/", "shop.пример.рф"},
      {"http://bad%2Ecom/x http://%62ad%2enet http://b.org%20", "b.org bad.com bad.net"},
      {"<a href='&#104;ttp&colon;//bad&#46;com/'>http://b.org&nbsp;c.net?x=1&amp;y&z", "b.org bad.com c.net"},
      {"http://www.a.photography@bad.photography/ http://a.com@192.0.2.10/", "10.2.0.192 a.com bad.photography"},
      {"<a href='http://b&Tab;ad.club./'>", "bad.club"},
      {"<a href=\"http:\\\\a' @b\nad.club\\@c\">", "bad.club"},
      {"<img src='https:b&shy;ad\xE3\x80\x82"
       "club/'>",
       "bad.club"},
  };
  for (const Case& c : cases) EXPECT_EQ(Joined(HostsIn(text::FromUtf8(c.text))), c.found) << c.text;
}

TEST(Links, HaveParentsDownToTheRegisteredDomain) {
  const Case cases[] = {
      {"host.example.COM", "host.example.COM example.COM"},
      {"a.host.example.co.uk", "a.host.example.co.uk host.example.co.uk example.co.uk"},
      {"example.com.au", "example.com.au"},
      {"mail.example.travel", "mail.example.travel example.travel"},
      {"localhost", "localhost"},
      {"10.2.0.192", "10.2.0.192 2.0.192 0.192 192"},
      {"a.b", "a.b b"},
      {"a.b.c.d.e.example.co.uk", "c.d.e.example.co.uk d.e.example.co.uk e.example.co.uk example.co.uk"},
  };
  for (const Case& c : cases) {
    const std::u16string host = text::FromUtf8(c.text);
    std::vector<std::u16string_view> candidates;
    links::AddDomainCandidates(host, &candidates);
    EXPECT_EQ(Joined(candidates), c.found);
  }
}

TEST(Links, AreThoseThatABacktrackingSearchFinds) {
  const std::string pattern = links::LinkPattern("(?:~/|/)?", R"(com|info|[a-z]{2}|[01]?\d?\d)");
  const links::Expression linear(pattern);
  const text::Regex backtracking(text::FromUtf8(pattern), text::Regex::kIgnoreCase);
  const char16_t* const pieces[] = {u"http://", u"a", u"Bc", u".", u".", u".com", u".info", u"/", u"~", u":",
                                    u"@",       u"1", u"80", u"?", u"#", u"%4",   u"-",     u" ", u"&", u"_"};
  std::mt19937 random(1);
  for (int round = 0; round < 3000; ++round) {
    std::u16string text;
    for (int i = 0; i < 20; ++i) text += pieces[random() % std::size(pieces)];
    std::vector<std::u16string_view> found, expected;
    linear.FindAll(text, &found);
    text::RegexMatch match;
    for (size_t at = 0; backtracking.Search(text, &match, at); at = match[0].end) expected.push_back(match[0].In(text));
    ASSERT_EQ(Joined(found), Joined(expected)) << text::ToUtf8(text);
  }
}

TEST(Links, OfALargePageAreFoundInTime) {
  const auto repeated = [](std::string_view piece) {
    std::string all;
    while (all.size() < 500'000) all += piece;
    return all;
  };
  std::string hosts;
  for (int i = 0; hosts.size() < 1'000'000; ++i) hosts += " http://" + std::to_string(i) + ".com";
  const std::string last = "<a href='//last.com'>";
  for (const std::string& page : {
           "<base href='http://" + repeated("a.") + "'>" + repeated("<a href=b>") + last,
           "<base href='http://a.com/" + repeated("a/") + "'>" + repeated("<a href=../b>") + last,
           "<base href='http://é.com/" + std::string(2000, 'a') + "'>" + repeated("<a href=b>") + last,
           "<a href='http://" + repeated("é.") + "'>" + last,
           repeated("<a href='//é.a'>") + last,
           hosts + last,
       }) {
    const std::u16string text = text::FromUtf8(page);
    const double time = testing_support::ProcessorMilliseconds([&] {
      EXPECT_TRUE(HostsIn(text).contains(u"last.com"));
      links::ExtractUrls(text);
    });
    EXPECT_LT(time, 10'000) << page.substr(0, 30);
  }
}

// A search whose time grew with the square of the length would take hours.
TEST(Links, AreFoundBehindAMillionHostileCharacters) {
  for (const std::u16string_view piece : {u"a", u"я", u"1.", u"a:", u"a.co/", u"a.co:", u"-.", u"http://", u"a:b@",
                                          u"@a.co", u"http://a.b@", u"x.co%", u"&#4"}) {
    std::u16string text;
    while (text.size() < 1'000'000) text += piece;
    text += u" http://last.com/x";
    const double time = testing_support::ProcessorMilliseconds([&] {
      EXPECT_TRUE(HostsIn(text).contains(u"last.com"));
      EXPECT_EQ(std::ranges::count(links::ExtractUrls(text), u"http://last.com/x"), 1);
    });
    EXPECT_LT(time, 20'000) << text::ToUtf8(piece);
  }
}

}  // namespace
