// Tests of the encoding that tells what a code page lacks.
#include "platform/text/exact_encoding.h"

#include <gtest/gtest.h>

namespace text {
namespace {

TEST(ExactEncodingTest, TellsWhatACodePageLacksAndPutsNoLookAlikeInItsPlace) {
  const struct {
    DWORD code_page;
    const char16_t* text;
    bool is_exact;
    const char* with_marks;
    const char* with_references;
  } kCases[] = {
      {1252, u"é€?", true, "\xE9\x80?", "\xE9\x80?"},
      {28591, u"é€", false, "\xE9?", "\xE9&#8364;"},
      {20127, u"", true, "", ""},
      {20127, u"a😀b", false, "a?b", "a&#128512;b"},
      {1252, u"Ａā", false, "??", "&#65313;&#257;"},
      {1252, u"a\u200Db", false, "a?b", "a&#8205;b"},
      {50220, u"日€本", false, "\x1B$BF|\x1B(B?\x1B$BK\\\x1B(B", "\x1B$BF|\x1B(B&#8364;\x1B$BK\\\x1B(B"},
      {65001, u"日😀", true, "日😀", "日😀"},
      {65001, u"a\xD800", false, "a?", "a&#65533;"},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.with_references);
    // value() throws when the page is unknown, which fails the test instead of reading an empty
    // result.
    const Encoded marked = EncodeExactly(test.code_page, test.text).value();
    EXPECT_EQ(marked.is_exact, test.is_exact);
    EXPECT_EQ(marked.bytes, test.with_marks);
    EXPECT_EQ(EncodeExactly(test.code_page, test.text, Lacking::kReference).value().bytes, test.with_references);
  }
  EXPECT_FALSE(EncodeExactly(4711, u"a"));
}

}  // namespace
}  // namespace text
