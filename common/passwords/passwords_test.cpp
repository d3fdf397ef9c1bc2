// Tests of how passwords are stored: scrambled, or as a salted hash.
#include "common/passwords/passwords.h"

#include <gtest/gtest.h>

#include <set>

#include "platform/com/error.h"
#include "platform/system/registry.h"
#include "platform/testing/installation.h"

namespace passwords {
namespace {

// The first case by hand: the quotation mark is 1 above '!', so the range is 1, and '(' is 7 above
// it: 90 + 7 = 97, an "a". The other cases cover an odd last character, which is dropped, range 2
// written as 2 or 3, a key shorter than the password, and a difference below zero, which wraps
// around within a byte.
TEST(Scrambler, ReadsWhatOthersHaveStored) {
  const struct {
    const char16_t* key;
    const char16_t* stored;
    const char16_t* password;
  } cases[] = {
      {u"", u"\"(&)z*", u"abc"},           {u"", u"\"(&)z", u"ab"},  {u"", u"#!$!", u"\u00B4\u00B4"},
      {u"\x01\x02", u"\")\"+\"+", u"abc"}, {u"{", u"!.", u"\u0092"}, {u"key", u"", u""},
  };
  for (const auto& c : cases) EXPECT_EQ(UnscramblePassword(c.key, c.stored), c.password);
}

TEST(Scrambler, KeepsEveryLowByteInPrintableCharacters) {
  std::u16string password;
  for (char16_t c = 1; c < 256; ++c) password += c;
  for (const char16_t* key : {u"", u"k\u01FF", u"{9E61D07C-4F8A-4C9E-B1D7-8E02C6A9F314}"}) {
    const std::u16string stored = ScramblePassword(key, password);
    EXPECT_EQ(stored.size(), 2 * password.size());
    // The first character of a pair reaches at most 33 + (88 | 3) = 124, the second 33 + 89 = 122.
    EXPECT_TRUE(std::ranges::all_of(stored, [](char16_t c) { return c >= 33 && c <= 124; }));
    EXPECT_NE(stored, ScramblePassword(key, password));
    EXPECT_EQ(UnscramblePassword(key, stored), password);
    // U+0141 keeps only its low byte, 0x41, which is "A".
    EXPECT_EQ(UnscramblePassword(key, ScramblePassword(key, u"\u0141")), u"A");
  }
}

TEST(Scrambler, TakesItsKeysFromTheSettings) {
  const testing_support::TestInstallation installation;
  std::set<std::u16string> keys;
  for (Kind kind : {Kind::kLogDatabase, Kind::kListDatabase, Kind::kImap, Kind::kLdap}) keys.insert(ScrambleKey(kind));
  // A set drops duplicates, so four entries mean that no two kinds share a key.
  EXPECT_EQ(keys.size(), 4u);
  sys::DeleteRegKey(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\ScrambleKeys");
  EXPECT_THROW(ScrambleKey(Kind::kLdap), _com_error);
}

TEST(StoredForm, IsASaltedHashThatStaysAsItIs) {
  const std::u16string stored = StoredForm(u"Secret");
  EXPECT_NE(stored, StoredForm(u"Secret"));
  EXPECT_EQ(StoredForm(stored), stored);
  EXPECT_EQ(StoredForm(u""), u"");
  EXPECT_TRUE(IsPassword(u"Secret", stored));
  EXPECT_FALSE(IsPassword(u"secret", stored));
  // A stored form is not its own password: it is hashed like other text.
  EXPECT_FALSE(IsPassword(stored, stored));
  EXPECT_FALSE(IsPassword(u"Secret", u"Secret"));
  EXPECT_FALSE(IsPassword(u"", u""));
  // Two digits short, the text fails the length check and counts as no stored form.
  EXPECT_FALSE(IsPassword(u"Secret", stored.substr(0, stored.size() - 2)));
  // This form names 1000 rounds, unlike new ones, and its password has letters outside ASCII, so
  // it pins both the use of the stored rounds and the UTF-8 conversion.
  EXPECT_TRUE(IsPassword(u"Grüße",
                         u"$pbkdf2-sha256$1000$000102030405060708090a0b0c0d0e0f$"
                         u"4b11439987841fdf2a999781e51770a2af3d36d09d6938cc99bdf50b6546e855"));
}

}  // namespace
}  // namespace passwords
