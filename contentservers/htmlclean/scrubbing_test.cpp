// What the scrubber lets through.
#include <libxml/HTMLparser.h>

#include <map>
#include <set>

#include "contentservers/htmlclean/htmlclean_testing.h"
#include "platform/text/compare.h"

namespace htmlclean {
namespace {

struct Case {
  const char* html;
  const char* clean;
};

// The last case shows the blank that Replace puts in. The first "<" stands before a brace, so it
// is plain text, and once the ignored part is gone it would join the b behind it. The same happens
// when the x tag between "<" and "/b>" is dropped. In the title case the comment sign is text, so
// the end tag behind it closes the title and the x that follows is filtered.
TEST_F(HtmlcleanTest, TextKeepsWhatIsAllowed) {
  const Case kCases[] = {
      {"<B class=x>bold</B>", "<B>bold</B>"},
      {"a<script src='x'>b</script><hr/>c", "abc"},
      {"<a href=\"page\"  title=''/>", "<a href=\"page\" title>"},
      {"<a HREF=other title=\"page\">", "<a title=\"page\">"},
      {"<p class=UPPER class='a b'>", "<p class=UPPER>"},
      {"a{x}b{X}c", "abc"},
      {"<!DOCTYPE html>a < b <c", "a < b <c"},
      // Quotes behind a blank hide the end of a tag, others don't.
      {"<a href= \"page\" title= \">\" x>", "<a href=\"page\" title=\">\">"},
      {"<a title=\">\" x>", "<a>\" x>"},
      {"<a title=\"b href=page>", "<a href=page>"},
      {"<a title= \"--><b>1 < 2</b>\">", "<a title=\"-->&#60;b>1 < 2&#60;/b>\">"},
      // Comments, as readers see them, and Japanese text whose bytes look like tags.
      {"a<!-- <x> -->b", "a<!-- <x> -->b"},
      {"<!--><x>--><x>", "<!-->-->"},
      {"<!---><x>--!><x>", "<!--->--!>"},
      {"<!-- <x> --!><x>", "<!-- <x> --!>"},
      {"<title><!--</title><x>--></title>", "<title><!--</title>--></title>"},
      {"<?a <!-- > <x>-->", "<?a <!-- > -->"},
      {"\x1B$B<x>\x1B(B<x>\x1B$B", "\x1B$B<x>\x1B(B\x1B$B"},
      // Tags without an end.
      {"a<b class=c", "a<b class=c"},
      {"a<b class= \"c>d<x>e<b>", "a<b class= \"c>de<b>"},
      {"a<b <x <b", "a<b <x <b"},
      {"<img onerror=a title=\"b = \">c", "<img>c"},
      // What is taken away makes no new tag.
      {"<{x}b>a<<x>/b>", "< b>a< /b>"},
  };
  // The input is added to the message, as the cases share one expectation, and a failure doesn't
  // stop those that follow.
  for (const auto& [html, clean] : kCases) EXPECT_EQ(ScrubText(html), clean) << html;
}

// The doctype stays, since streams are searched just for tags that begin with a letter, and a
// comment is no finding, so the x in it goes. In the escape case "\65 " gives an e and leaves its
// blank, while "\65xpression" becomes a whole word that the rule replaces, as does the word split
// by a comment. In "\0000411" the sixth digit ends the number: 000041 is A, and the 1 stays as
// text.
TEST_F(HtmlcleanTest, StreamsKeepWhatIsAllowed) {
  const Case kCases[] = {
      {"<!DOCTYPE html><b>a</b><x><keep1><keep>", "<!DOCTYPE html><b>a</b><keep1>"},
      {"<!-- <b>a</b><x> -->", "<!-- <b>a</b> -->"},
      {"<p style='a:Expression(b)' class=\"c\">", "<p style='a:none(b)' class=\"c\">"},
      // Escapes are decoded and comments removed before the rules.
      {"<STYLE>\\65 \\65xpression ex/**/pression url(a)</STYLE>", "<STYLE>e none none link(a)</STYLE>"},
      {"<style type=\"text/css\" onload=a title=b>c</style>", "<style type=\"text/css\" title=b>c</style>"},
      {"<stylex>a</style>", "a</style>"},
      // What was decoded ends neither the sheet nor the attribute.
      {"<style>&#60;/style&#62;&#60;b&#62;</style>", "<style><\\/style>\\3c b></style>"},
      {"<!-- <style>--><x></style>-->", "<!-- <style>-->\\3c x></style>-->"},
      {"<p style=\"a&#34;&#x3e;&#60;b\">", "<p style=\"a&#34;&#62;&#60;b\">"},
      {"<p style=a&#32;b&#0;c&#39;>", "<p style=a&#32;b&#32;c&#39;>"},
      {"<p style='&#38;#60;\\5c 22\\0000411'>", "<p style='&#38;#60;\\5c 22A1'>"},
  };
  for (const auto& [html, clean] : kCases) EXPECT_EQ(ScrubContent(html), clean) << html;
}

TEST_F(HtmlcleanTest, WithoutStyleRulesSheetsGoAndAttributesStay) {
  // Loading adds to the lists, so the fixture's style rules would still be there in the scrubber
  // it set up.
  scrubber_ = NewScrubber();
  ASSERT_EQ(
      Configure("<ignoredata p=''/><whitelist p='a*'/><lut><any p='.*'/></lut><allowed><p style='any'/></allowed>"),
      S_OK);
  // The whitelist here can match nothing at all, which must not hold up the loop. Without style
  // rules the attribute isn't even decoded and keeps its escape.
  EXPECT_EQ(ScrubContent("a<style>b</style><p style='\\41'>aa"), "a<p style='\\41'>aa");
}

TEST_F(HtmlcleanTest, TextIsProcessedBeforeAndAfter) {
  // The first rule makes "(b)a(x)B" into a b tag, "a", an x tag and "B". The rule with an empty
  // pattern changes nothing, and the one with three attributes is passed over, so the "a"
  // survives. Scrubbing drops the x tag. The postprocessor then puts brackets around the match,
  // for which the "&" stands, and leaves the capital B alone because it heeds case.
  ASSERT_EQ(Configure("<ignoredata p=''/><whitelist p=''/>"
                      "<preprocessor p='[(](.*?)[)]' r='&lt;\\1>'/><preprocessor p='' r='x'/>"
                      "<preprocessor p='a' r='x' more=''/><postprocessor p='b' r='[&amp;]'/>"),
            S_OK);
  EXPECT_EQ(ScrubText("(b)a(x)B"), "<[b]>aB");
  // Neither list is applied to streams.
  EXPECT_EQ(ScrubContent("(b)a"), "(b)a");
}

// Elements and attributes, as a reader of HTML finds them.
std::set<std::string> ReadDocument(const std::string& html) {
  constexpr int kOptions = HTML_PARSE_RECOVER | HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING | HTML_PARSE_NOIMPLIED;
  std::set<std::string> names;
  const htmlDocPtr document = htmlReadMemory(html.data(), int(html.size()), nullptr, "utf-8", kOptions);
  const auto name_of = [](const auto* node) { return std::string(reinterpret_cast<const char*>(node->name)); };
  // A std::function, because the lambda has to call itself: it loops over siblings and descends
  // into children.
  const std::function<void(const xmlNode*)> read = [&](const xmlNode* node) {
    for (; node; node = node->next) {
      if (node->type != XML_ELEMENT_NODE) continue;
      names.insert(name_of(node));
      for (const xmlAttr* attribute = node->properties; attribute; attribute = attribute->next) {
        names.insert(name_of(node) + " " + name_of(attribute));
      }
      read(node->children);
    }
  };
  // The reader may return no document, which counts as one without names; xmlFreeDoc accepts null.
  if (document) read(document->children);
  xmlFreeDoc(document);
  return names;
}

// Puts together each sequence of three parts, 20 * 20 * 20 = 8000 documents, and scrubs each in
// both forms. What counts is not the exact output but that the reader finds no element or
// attribute beyond the list. The parts open and close quotes, comments, style sheets and titles,
// so the sequences reach states that the cases above don't spell out.
TEST_F(HtmlcleanTest, ReadersFindOnlyWhatIsAllowed) {
  const std::set<std::string> allowed = {"b",           "a",       "a href", "a title", "p",
                                         "p class",     "p style", "img",    "img src", "style",
                                         "style title", "title",   "html",   "body",    "head"};
  const char* const kParts[] = {"<b>",
                                "<img src=\"page\" onerror=a ",
                                "<a title= \"",
                                "<p style='",
                                "\"",
                                "'",
                                "= ",
                                ">",
                                "<!--",
                                "--!>",
                                "<style>",
                                "</style>",
                                "<title>",
                                "</title>",
                                "<x>",
                                "&#34;&#62;",
                                "{x}",
                                "<",
                                "img onload=a>",
                                "<?"};
  for (const char* first : kParts) {
    for (const char* second : kParts) {
      for (const char* third : kParts) {
        // The tail holds a script element that must never show up, and then both quotes and a ">",
        // which can close what the parts left open.
        const std::string html = std::string(first) + second + third + "<script>a</script>\"'>";
        for (const std::string& clean : {ScrubText(html), ScrubContent(html)}) {
          for (const std::string& name : ReadDocument(clean)) {
            // Ends the test at the first name that isn't allowed, with the output and the input in
            // the message.
            ASSERT_TRUE(allowed.contains(name)) << name << " in " << clean << " of " << html;
          }
        }
      }
    }
  }
}

}  // namespace
}  // namespace htmlclean
