// Which addresses are read out of the text of a field.
#include <gmock/gmock.h>

#include <random>

#include "modules/framework/address_reader.h"
#include "modules/framework/text.h"

namespace {

using framework::AddAddresses;
using framework::ExtractInfoFunction;

TEST(Address, IsFoundInAFieldsText) {
  constexpr std::u16string_view kNone = u"";
  const struct {
    std::u16string_view text;
    std::u16string_view address;
  } cases[] = {
      {u"ann@example.com", u"ann@example.com"},
      {u"\"Ann, A.\" <ann@example.com>", u"ann@example.com"},
      {u"Ann <ann@example.com> (home)", u"ann@example.com"},
      {u"Ann@home <ann@example.com", u"ann@example.com"},
      {u"!#$%&'*+-/=?^_`{|}~.@x", u"!#$%&'*+-/=?^_`{|}~.@x"},
      {u"a..b@example.com", u"a..b@example.com"},
      {u"<a..b@example.com>", kNone},
      {u"<a.@.b>", kNone},
      {u"<a.b@c.d>", u"a.b@c.d"},
      {u"<ann @example.com>", kNone},
      {u"<ann@example.com,>", kNone},
      {u"<<ann@example.com>", kNone},
      {u"ann@example.com>", kNone},
      {u"Ann ann@example.com", kNone},
      {u"root@example.org (Cron Daemon)", u"root@example.org"},
      {u"(a (nested <no@x>) \\) \"one)\troot@example.org", u"root@example.org"},
      {u"Ann (<no@x>) <ann(home)@(at)example.com(host)>", u"ann@example.com"},
      {u"Ann :-( <ann@example.com>", u"ann@example.com"},
      {u"an(x)n@example.com", kNone},
      {u"ann@example.com (Ann", kNone},
      {u"ann@example.com (Ann) x", kNone},
      {u"(ann@example.com)", kNone},
      {u"\"Ann 5\\\" disk\" <ann@example.org>", u"ann@example.org"},
      {u"\"a \\\" <ann@example.com>\" <b@example.com>", u"b@example.com"},
      {u"\"Ann <ann@example.com>", kNone},
      {u"\"a\\nn\".b@example.com", u"ann.b@example.com"},
      {u"\"Ann\" <\"a \\\"b@(c)\"@example.com>", u"\"a \\\"b@(c)\"@example.com"},
      {u"<\"a..b\"@example.com>", u"\"a..b\"@example.com"},
      {u"\"ann@example.com\"", kNone},
      {u"\"Ann\"ann@example.com", kNone},
      {u"\"Ann\" ann@example.com", kNone},
      {u"ann@\"example.com\"", kNone},
      {u"\"a\r\nb\"@example.com", kNone},
      {u"ann@ex\u00E4mple.com", kNone},
      {u"\u00C4nn <ann@example.com>", u"ann@example.com"},
      {u"Ann", kNone},
      {u"", kNone},
  };
  for (const auto& c : cases) EXPECT_EQ(ExtractInfoFunction(c.text), c.address) << text::Format("%S", c.text);
}

// As it is told: pieces between commas, each as a whole.
std::set<std::u16string> AddressesByPieces(std::u16string_view field) {
  std::set<std::u16string> addresses;
  std::u16string piece;
  bool in_quotes = false;
  const auto end_piece = [&] {
    const std::u16string address = ExtractInfoFunction(framework::TrimCopy(piece, u' '));
    if (address.empty()) return;
    addresses.insert(address);
    piece.clear();
  };
  for (const char16_t c : field) {
    // Simply switching over is enough, because the random fields hold no backslash that could
    // escape a quote. After an unclosed quote the rest stays one piece, just as Tokens takes it.
    if (c == u'"') in_quotes = !in_quotes;
    if (c == u',' && !in_quotes) {
      end_piece();
    } else {
      piece += c;
    }
  }
  end_piece();
  return addresses;
}

TEST(Address, OfAWholeField) {
  std::set<std::u16string> addresses;
  // Holds a comma inside quotes, one inside a bare name, and a last piece without an address,
  // which adds nothing.
  AddAddresses(u"\"Bob, B.\" <bob@example.com>, ann@example.com,Cy, C. <cy@example.com> , Zoe", &addresses);
  // The comma and the lone quote stand in a comment, so they neither split the field nor open a
  // quoted text. The set keeps Ann and ann apart but holds the repeated ann only once.
  AddAddresses(u"Ann@example.com (A, \"), ann@example.com", &addresses);
  EXPECT_THAT(addresses,
              testing::ElementsAre(u"Ann@example.com", u"ann@example.com", u"bob@example.com", u"cy@example.com"));

  // The fixed seed makes a failure come back in the next run.
  std::mt19937 random(1);
  // Letters and commas stand twice to come up more often. Parentheses and backslashes are left
  // out, since AddressesByPieces would split at a comma within a comment.
  constexpr std::u16string_view kCharacters = u"aa@.,, \"<>;";
  for (int i = 0; i < 100'000; ++i) {
    std::u16string field(random() % 20, u' ');
    for (char16_t& c : field) c = kCharacters[random() % kCharacters.size()];
    // AddAddresses only adds, so the results of the last round have to go first.
    addresses.clear();
    AddAddresses(field, &addresses);
    ASSERT_EQ(addresses, AddressesByPieces(field)) << text::Format("%S", field);
  }
}

// Each comma ends a piece that has to be read again with the next one.
TEST(Address, IsSoughtInALongFieldInNoTime) {
  // No piece holds an address, so one reader carries on through all the commas. The first `(` is
  // sought to the end of the field in vain, and Tokens then gives up on comments; to search again
  // at each of the million would take quadratic time. The bracket at the end starts the reader
  // afresh, which yields the one address.
  std::u16string field;
  for (int i = 0; i < 1'000'000; ++i) field += u"a,(";
  std::set<std::u16string> addresses;
  AddAddresses(field + u"<b@c>", &addresses);
  EXPECT_EQ(addresses.size(), 1u);
}

}  // namespace
