// Tests of the encryption of passwords as printable texts.
#include "outside/cryptolib/cryptolib.h"

#include <gtest/gtest.h>

namespace {

constexpr char16_t kKey[] = u"a key";

// Nothing for a failure.
std::optional<std::u16string> Call(decltype(SimpleEncryptW) function, const char16_t* key, const std::u16string& input,
                                   DWORD room = 250) {
  // The filling of x shows where the function has put its final zero.
  std::u16string output(room, u'x');
  const int result = function(key, input.c_str(), output.data(), &room);
  // The first zero has to stand at the reported length after a success, and at the very start
  // after a failure.
  EXPECT_EQ(output.find(u'\0'), result == 0 ? room : 0);
  return result == 0 ? std::optional(output.substr(0, room)) : std::nullopt;
}

TEST(CryptolibTest, PasswordsComeBackFromPrintableTextsThatFit) {
  // One, two and three letters bring each of the three paddings of base64. The 150 letters become
  // 178 bytes with nonce and tag, which are 240 characters and fit into 250.
  const std::u16string passwords[] = {u"", u"a", u"ab", u"abc", u"pä55 wörd€😀", std::u16string(150, u'x')};
  for (const std::u16string& password : passwords) {
    const std::u16string stored = Call(SimpleEncryptW, kKey, password).value();
    EXPECT_TRUE(std::ranges::all_of(stored, [](char16_t c) { return c > ' ' && c <= '~'; }));
    EXPECT_EQ(Call(SimpleDecryptW, kKey, stored), password);
  }
  // The same text and key give another result because the nonce differs.
  EXPECT_NE(Call(SimpleEncryptW, kKey, u"secret"), Call(SimpleEncryptW, kKey, u"secret"));
}

TEST(CryptolibTest, AWrongKeyADamagedTextAndTooLittleRoomFail) {
  const std::u16string stored = Call(SimpleEncryptW, kKey, u"secret").value();
  EXPECT_FALSE(Call(SimpleDecryptW, u"another", stored));
  EXPECT_FALSE(Call(SimpleEncryptW, u"", u"secret"));
  for (size_t at = 0; at < stored.size(); ++at) {
    std::u16string damaged = stored;
    // Whatever letter stands here, it is replaced by a different one that is still valid base64,
    // so the damage has to be noticed at every place.
    damaged[at] = damaged[at] == u'A' ? u'B' : u'A';
    EXPECT_FALSE(Call(SimpleDecryptW, kKey, damaged)) << at;
    EXPECT_FALSE(Call(SimpleDecryptW, kKey, stored.substr(0, at) + u"!")) << at;
  }
  EXPECT_FALSE(Call(SimpleDecryptW, kKey, stored, 6));
  EXPECT_TRUE(Call(SimpleDecryptW, kKey, stored, 7));
  // The stored text fills this room exactly, and leaves none for the final zero.
  EXPECT_FALSE(Call(SimpleEncryptW, kKey, u"secret", DWORD(stored.size())));
}

}  // namespace
