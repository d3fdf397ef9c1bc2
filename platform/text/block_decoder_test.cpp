// Tests of decoding text that comes in blocks.
#include "platform/text/block_decoder.h"

#include <gtest/gtest.h>

#include "platform/testing/installation.h"

namespace text {
namespace {

using namespace std::string_view_literals;

TEST(BlockDecoder, GivesTheSameTextWhereverTheBlocksEnd) {
  const testing_support::TestInstallation installation;
  const struct {
    DWORD code_page;
    std::string_view bytes;
    std::u16string_view text;
  } kCases[] = {
      {65001, "a\xE2\x82\xAC\xF0\x9F\x98\x80z", u"a€😀z"},
      {65001, "a\xE2\x82z\xFF\xE2\x82", u"a\uFFFD\uFFFDz\uFFFD"},
      {kAnsiText, "\xC3\xA9\xE9t\xE9", u"éété"},
      {20866, "\xCD\xC9\xD2", u"мир"},
      {20127, "a\xE9z", u"a\uFFFDz"},
      {932, "\x83\x5C\x83\x5Cz\x83", u"ソソz"},
      {50220, "a\x1B$BF|K\\\x1B(Bz", u"a日本z"},
      {1200, "a\0\x3D\xD8\x00\xDE"sv, u"a😀"},
      {65000, "a+IKw-z", u"a€z"},
  };
  for (const auto& c : kCases) {
    // Size 1 tears each character of several bytes at every byte; the largest size gives the whole
    // text in one block.
    for (size_t size = 1; size <= c.bytes.size(); ++size) {
      BlockDecoder decoder(c.code_page);
      std::u16string text;
      for (size_t at = 0; at < c.bytes.size(); at += size) text += decoder.Decode(c.bytes.substr(at, size), false);
      // The last \xE9 of the ANSI case could begin a UTF-8 character, so it is held until this
      // call makes it é. The \xE2\x82 that ends the second case leaves nothing.
      text += decoder.Decode({}, true);
      EXPECT_EQ(text, c.text) << c.code_page << " in blocks of " << size;
    }
  }
}

TEST(BlockDecoder, RefusesAnUnknownCodePage) {
  // The table in charset.cpp has no entry with this number, so OpenConverter returns null and the
  // constructor throws.
  EXPECT_THROW(BlockDecoder(4711), std::invalid_argument);
}

}  // namespace
}  // namespace text
