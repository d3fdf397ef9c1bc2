// The text of HTML, in the narrow and the wide form.
#include "outside/tagstrip/tagstrip.h"

#include <gtest/gtest.h>

#include "platform/system/error.h"

namespace {

// The room counts the terminating null, and S_OK is expected even where the text has to be cut.
// The buffer starts full of '~' and is read up to its first null, so a text written without its
// terminator would drag these signs along and fail the comparison.
std::string Strip(const std::string& html, size_t room) {
  std::string buffer(room, '~');
  EXPECT_EQ(fnTagstrip(buffer.data(), ULONG(room), html.c_str()), S_OK);
  return buffer.c_str();
}

TEST(TagStrip, LeavesTheTextAsItStands) {
  const struct {
    const char* html;
    const char* text;
  } cases[] = {
      {"<html><body>Hello,\r\n <b>world</b>!</body></html>", "Hello,\r\n world!"},
      {"caf\xE9 &amp; 1 < 2 <3 a<b", "caf\xE9 &amp; 1 < 2 <3 a"},
      {"a<!-- x > y <b> -->b<!DOCTYPE html>c<?xml?>d", "abcd"},
      {"a<SCRIPT type='x'>if (a < b) '</b>';</script >b<style>p > a {}</STYLE>c<scripted>d", "abcd"},
      {"a<img alt=\"x > y\" src = '>'>b<p title=it's>c", "abc"},
      {"it<p '>'s", "it's"},
      {"a<!-- open", "a"},
      {"a<script>open", "a"},
      {"a<img src=\"open>b", "a"},
      {"a<", "a<"},
      {"", ""},
  };
  // The source's length plus one is room enough, since in these cases the text is nowhere longer
  // than its HTML.
  for (const auto& c : cases) EXPECT_EQ(Strip(c.html, std::string_view(c.html).size() + 1), c.text) << c.html;
}

TEST(TagStrip, KeepsToTheRoom) {
  EXPECT_EQ(Strip("<b>abcdef</b>", 4), "abc");
  EXPECT_EQ(Strip("<b>abcdef</b>", 1), "");
  // The refused calls must not touch the buffer, so the '~' has to outlast both of those that
  // receive it.
  char buffer[2] = "~";
  EXPECT_LT(fnTagstrip(buffer, 0, "a"), 0);
  EXPECT_LT(fnTagstrip(buffer, 2, nullptr), 0);
  EXPECT_LT(fnTagstrip(nullptr, 2, "a"), 0);
  EXPECT_STREQ(buffer, "~");
}

TEST(TagStrip, WideTextIsWhatAReaderSees) {
  constexpr char16_t kPage[] = u"<head><title>T</title><style>p{}</style></head><p>ADD:&nbsp;a&#64;b;</p>x<br>&eacute;";
  std::u16string buffer(40, '~');
  EXPECT_EQ(fnTagstripW(buffer.data(), 40, kPage), S_OK);
  EXPECT_EQ(std::u16string(buffer.c_str()), u"ADD: a@b;\r\nx\r\né");
  EXPECT_EQ(fnTagstripW(buffer.data(), 4, kPage), S_OK);
  EXPECT_LT(fnTagstripW(buffer.data(), 0, kPage), 0);
  EXPECT_LT(fnTagstripW(buffer.data(), 4, nullptr), 0);
  // Room for 4 gives three characters and the null. The two refused calls before this line must
  // leave that result alone.
  EXPECT_EQ(std::u16string(buffer.c_str()), u"ADD");
}

}  // namespace
