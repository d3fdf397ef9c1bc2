// Which texts are the same to the filter, and which tokens a text has.
#include "outside/spamcore/words.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

namespace Spamcore {
namespace {

// The tokens that people see. That no token comes twice is checked for the hidden ones as well,
// before these are cut off.
std::set<Token> SetOf(std::string_view text) {
  Tokens tokens = TokensOf(text);
  EXPECT_EQ(std::set(tokens.all.begin(), tokens.all.end()).size(), tokens.all.size()) << text;
  tokens.all.resize(tokens.seen);
  const std::set<Token> set(tokens.all.begin(), tokens.all.end());
  return set;
}

size_t Common(std::string_view a, std::string_view b) {
  const std::set<Token> of_a = SetOf(a);
  return size_t(std::ranges::count_if(SetOf(b), [&](Token token) { return of_a.contains(token); }));
}

TEST(Words, TextsWithTheSameTokens) {
  // In the first pair both texts have just "buy", "now", "buy now" and "now buy". What follows
  // "\x1F" is hidden, so it does not count here, and "\x1E" begins a link.
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"buy now buy now buy now", "buy now buy"},
      {"gr\xFC\xDF \x9Akoda", "grüß škoda"},
      {"cheap pills\x1F"
       "and greetings from Ann",
       "cheap pills"},
      {"che\u200Bap pil\u00ADls", "cheap pills"},
      {"don’t", "don't"},
      {"now!!!", "now!!!!!!"},
      {"Hi\x1EHTTP://Shop.Example.com/Buy", "Hi\x1Ehttps://shop.example.com./buy\x1Etel:1"},
      {"cheap\x1Ehttp://a.example.com\x1Fhidden\fpills", "cheap pills\x1Ehttp://a.example.com"},
      {"", " ... "},
      {"Offer -----BEGIN PGP SIGNED MESSAGE-----\nHash: SHA256\n\ncheap pills\n-----BEGIN PGP SIGNATURE-----\n"
       "Version: GnuPG\n\n-----END PGP SIGNATURE-----",
       "Offer cheap pills"},
      {"-----BEGIN PGP cheap pills -----", "----- BEGIN PGP cheap pills -----"},
  };
  for (const auto& [a, b] : cases) EXPECT_EQ(SetOf(a), SetOf(b)) << a;
}

// The numbers count words, pairs and written forms alike. "cheap pills" shares two words and their
// pair with "CHEAP Pills", but only the words with "pills cheap". "FREE" shares two with itself:
// the word, and its capitals. "$499" and "$120" share only the form "$999".
TEST(Words, TokensThatTextsHaveInCommon) {
  const struct {
    std::string_view a;
    std::string_view b;
    size_t common;
  } cases[] = {
      {"cheap pills", "CHEAP Pills", 3},
      {"cheap pills", "pills cheap", 2},
      {"c h e a p", "a p e", 0},
      {"ДЁШЕВО", "дёшево", 1},
      {"FREE", "FREE", 2},
      {"$499", "$120", 1},
      {"免费发票代开", "提供发票", 3},
      {"無料のメール", "メールです", 5},
      {"torn \xE5\x85", "torn", 1},
      {"bt5$9 bt5$9$1.pdf btB.pdf6 Hi", "bt5$9$1.pdf btB.pdf6", 2},
      {"bt5$9 bt5$9$1.pdf btB.pdf6", "pdf pdf6 bt5 9 $9 .", 0},
      // No markup hides anything.
      {"hello <!-- cheap", "cheap", 1},
      {"𝗰𝗵𝗲𝗮𝗽 pills", "cheap pills", 3},
      // The host and its domains, however the link is written.
      {"see http://a.example.com/x.", "\x1Ehttp://bank.org@a.example.com:81", 4},
      {"(www.example.com)", "http://shop.example.com", 3},
      {"\x1Ehttp://192.0.2.1", "\x1Ehttp://198.51.100.7", 1},
      {"http://example.com发票", "发票", 3},
  };
  for (const auto& [a, b, common] : cases) EXPECT_EQ(Common(a, b), common) << a;
}

// What installations have learnt and sent each other is lost when these change.
TEST(Words, HashesStayTheSame) {
  // The seven are, in order: the shape "bt0$0", the word "hi", its written form "Hi", the word
  // "12", the pair of both words, the form "99", and the sign "!".
  EXPECT_EQ(TokensOf("bt0$0 Hi 12!").all,
            std::vector<Token>({0x0AF250D3B6F138F9, 0x4A2DDAE786DD11CC, 0x0D79339AD075E7FF, 0x6925A85678367177,
                                0x4986953717267D62, 0x9670EC4032ADA4D9, 0x674CA92BFEF10152}));
}

// Passes if each text is read to its end without a crash and `SetOf` finds no token twice; which
// tokens come out does not matter.
TEST(Words, AnyBytesCanBeRead) {
  constexpr std::string_view kPieces[] = {"\x1E",     "http://", "www.",  "bt1$", "btA", "@",
                                          ".",        "/",       ":",     "'",    "$",   "1",
                                          "\x1F",     "\f",      ">",     " ",    "a",   "\xF0\x9F\x98\x80",
                                          "\xF0\x9F", "发",      "\u200B"};
  // Has the default seed, so each run tries the same texts and a failure can be repeated.
  std::minstd_rand random;
  for (int round = 0; round < 20'000; ++round) {
    std::string text;
    // From 0 to 11 pieces, so the empty text is among them. Some pieces are broken UTF-8 or only
    // the start of a link.
    for (int i = round % 12; i > 0; --i) text += kPieces[random() % std::size(kPieces)];
    SetOf(text);
  }
}

}  // namespace
}  // namespace Spamcore
