// Tests of the conversions from RTF to HTML and from HTML to text.
#include "outside/textconverters/textconverters.h"

#include <gtest/gtest.h>

#include "platform/com/activation.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/loader.h"
#include "platform/testing/installation.h"

namespace {

// Registers the library and creates the object anew for each test, so the calls take the same way
// through COM as those of a real caller.
class TextConvertersTest : public testing::Test {
 protected:
  TextConvertersTest() {
    com::Check(sys::Module::Load("textconverters.dll").Find<HRESULT()>("DllRegisterServer")());
    converters_ = com::Create<ITextConvertersProxy>(CLSID_TextConvertersProxy);
    com::Check(converters_->Open());
  }

  // The result of a failure stands for the text.
  template <class Convert>
  std::string Converted(std::string_view source, Convert convert) {
    const com::Ptr<IStream> from = com::NewMemoryStream(source), to = com::NewMemoryStream();
    // Leaves the source at its end, so a conversion that did not go back to the start would find
    // nothing.
    from->Seek(0, STREAM_SEEK_END, nullptr);
    const HRESULT result = convert(from.get(), to.get());
    std::string text;
    com::Check(com::ReadAll(to.get(), &text));
    // Output written before a failure would follow the word, so a plain "failed" also proves that
    // nothing was written.
    return FAILED(result) ? "failed" + text : text;
  }
  std::string HtmlOf(std::string_view rtf) {
    return Converted(
        rtf, [&](IStream* from, IStream* to) { return converters_->RtfToHtml(from, to, kRtfSource, kHtmlTarget); });
  }
  std::string TextOf(std::string_view html, const char16_t* charset = u"utf-8") {
    return Converted(html, [&](IStream* from, IStream* to) {
      return converters_->HtmlToText(from, to, kHtmlSource, kTextTarget, charset, u"");
    });
  }

  // Declared before `converters_`, so the installation is there when the library is loaded and
  // goes only after the object has been released.
  const testing_support::TestInstallation installation_;
  com::Ptr<ITextConvertersProxy> converters_;
};

TEST_F(TextConvertersTest, HtmlComesBackOutOfRtf) {
  constexpr char kStart[] =
      "{\\rtf1\\ansi\\ansicpg1252\\fromhtml1 \\deff0{\\fonttbl{\\f0\\fswiss{\\*\\panose 020b}Arial;}"
      "{\\f1\\fcharset204 Arial;}{\\f2\\fcharset128 MS Gothic;}}\r\n{\\colortbl\\red0;}{\\*\\generator "
      "X;}\\uc1\\pard\\f0 ";
  const struct {
    const char* rtf;
    const char* html;
  } kCases[] = {
      {"{\\*\\htmltag64 <p class=\"a\">}Hello{\\*\\htmltag72 </p>}", "<p class=\"a\">Hello</p>"},
      {"{\\*\\htmltag0 <a href=\"?a&b\">\\par\\tab }1 < 2 & 3 > 2\\line",
       "<a href=\"?a&b\">\r\n\t1 &#60; 2 &#38; 3 &#62; 2\r\n"},
      {"{\\*\\htmltag84 <b>}\\htmlrtf {\\b \\htmlrtf0 bold{\\*\\htmltag92 </b>}\\htmlrtf }\\htmlrtf0  text",
       "<b>bold</b> text"},
      {"a\\htmlrtf\\par x{\\*\\htmltag0 <i>}\\htmlrtf0 b{\\htmlrtf c}d", "abd"},
      {"{\\*\\mhtmltag84 <img src=\"x\">}{\\*\\htmltag84 <img src=\"cid:a\">}", "<img src=\"cid:a\">"},
      {"\\'e9t\\'e9 \\f1 \\'cf\\'f0 \\plain\\'e9{\\f1\\'cf}\\'e9", "&#233;t&#233; &#1055;&#1088; &#233;&#1055;&#233;"},
      // The second byte of this character is a backslash.
      {"\\f2\\'83\\'5c\\'83\\\\", "&#12477;&#12477;"},
      {"\\u8364 ?5 \\uc2\\u-10179\\'3f\\'3f\\u-8704 --!{\\uc0\\u233}\\u233 --", "&#8364;5 &#128512;!&#233;&#233;"},
      {"\\ldblquote a\\rdblquote\\~\\bullet\\{\\}\\\\", "&#8220;a&#8221;&#160;&#8226;{}\\"},
      {"a\\bin3 }}}b\\'4!c\\par-d", "abc\r\n-d"},
  };
  // The added brace closes the group that kStart opens.
  for (const auto& test : kCases) EXPECT_EQ(HtmlOf(kStart + std::string(test.rtf) + "}"), test.html) << test.rtf;
}

// The document's page is UTF-8, yet each run is judged by itself: E2 80 99 is one valid character,
// 8217, while CF F0 is not valid and falls to the Cyrillic font, which gives 1055 and 1088.
TEST_F(TextConvertersTest, RtfMayBeInUtf8) {
  constexpr char kStart[] =
      "{\\rtf1\\ansi\\ansicpg65001\\fromhtml1{\\fonttbl{\\f0\\fcharset0 A;}{\\f1\\fcharset204 B;}}";
  EXPECT_EQ(HtmlOf(kStart + std::string("\\f0 it\\'e2\\'80\\'99s \\f1\\'cf\\'f0}")), "it&#8217;s &#1055;&#1088;");
}

// In the document's page 932 the byte B7 would be a katakana letter. For a symbol font the value
// itself has to come out, and B7 is 183.
TEST_F(TextConvertersTest, TheSignsOfASymbolFontAreNoLettersOfTheDocument) {
  constexpr char kRtf[] = "{\\rtf1\\ansi\\ansicpg932\\fromhtml1{\\fonttbl{\\f0 A;}{\\f1\\fcharset2 Symbol;}}\\f1\\'b7}";
  EXPECT_EQ(HtmlOf(kRtf), "&#183;");
}

TEST_F(TextConvertersTest, RtfWithoutHtmlIsRefused) {
  // This one announces its HTML and is to be refused all the same, for a million groups that are
  // opened and not closed.
  const std::string many_groups = "{\\rtf1\\fromhtml1 " + std::string(1'000'000, '{');
  for (const std::string_view rtf :
       {"{\\rtf1\\ansi Hello}", "{\\rtf1\\fromtext Hello}", "{\\rtf1{\\fonttbl}\\fromhtml1 Hello}", "{\\rtf1 \\'e9}",
        "no RTF", "", many_groups.c_str()}) {
    EXPECT_EQ(HtmlOf(rtf), "failed") << rtf.substr(0, 50);
  }
}

// Paragraphs, rows and list items end a line, while cells are parted by a blank. A charset named
// in a meta element changes nothing, as the caller's counts: C3 A9 stays one character in spite of
// koi8-r. An empty document gives no line end either.
TEST_F(TextConvertersTest, HtmlBecomesText) {
  const struct {
    const char* html;
    const char* text;
  } kCases[] = {
      {"<html><head><title>T</title><style>p{}</style></head><body><p>One\r\n  two</p><p>Three</p>",
       "One two\r\nThree\r\n"},
      {"a<br>b<br><br>c<script>x()</script> d", "a\r\nb\r\n\r\nc d\r\n"},
      {"<table><tr><td>a</td><td>b</td></tr><tr><td>c</table>d", "a b\r\nc\r\nd\r\n"},
      {"<ul><li>a<li><b>b</b> c</ul>", "a\r\nb c\r\n"},
      {"<pre>a\r\n  b</pre>", "a\r\n  b\r\n"},
      {"&lt;&eacute;&nbsp;&#8364;>\xC3\xA9", "<\xC3\xA9 \xE2\x82\xAC>\xC3\xA9\r\n"},
      {"<meta charset=koi8-r>\xC3\xA9", "\xC3\xA9\r\n"},
      {"", ""},
  };
  for (const auto& test : kCases) EXPECT_EQ(TextOf(test.html), test.text) << test.html;
}

TEST_F(TextConvertersTest, TextStaysInItsCharset) {
  // The references are encoded for the page too: 1080 becomes E8 and 8364 becomes 88. The
  // character 20320 has no place in windows-1251 and turns into a question mark.
  EXPECT_EQ(TextOf("<p>\xCF\xF0&#1080;&#8364;&#20320;", u"windows-1251"), "\xCF\xF0\xE8\x88?\r\n");
  // The stray E9 is no valid UTF-8 and still has to come out as a character, here as C3 A9.
  EXPECT_EQ(TextOf("\xC3\xA9\xE9", u""), "\xC3\xA9\xC3\xA9\r\n") << "the ANSI code page";
  EXPECT_EQ(TextOf("x", u"unknown"), "failed");
  // Each character lies across the border of a piece somewhere.
  std::string lines;
  // Lines of 10 and 11 bytes mix, so the borders between pieces of 64 KB fall at different places
  // within the three-byte characters. 300,000 bytes make five pieces.
  while (lines.size() < 300'000)
    lines += "\xE2\x82\xAC\xE2\x82\xAC\xE2\x82\xAC" + std::string(lines.size() % 9 == 0 ? "\n" : "x\n");
  std::string text = lines;
  std::ranges::replace(text, '\n', ' ');
  // A line end within the text counts as a blank, and only the end of the document gives a real
  // one.
  text.replace(text.size() - 1, 1, "\r\n");
  // A plain comparison, so that a failure does not print both long texts.
  EXPECT_TRUE(TextOf(lines) == text);
}

// The elements nest a million deep, so handling that used the call stack for each level would be
// likely to run out of it.
TEST_F(TextConvertersTest, ElementsWithoutEndHideNothing) {
  std::string html;
  for (int i = 0; i < 1'000'000; ++i) html += "<b>";
  EXPECT_EQ(TextOf(html + "deep"), "deep\r\n");
}

}  // namespace
