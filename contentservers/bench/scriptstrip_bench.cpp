// The script cleaner: growth with the size of hostile documents, and its speed against libxml2's HTML parser.
#include <libxml/HTMLparser.h>

#include <cstdio>

#include "contentservers/bench/content_bench.h"
#include "contentservers/scriptstrip/scriptstrip.h"
#include "platform/com/activation.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace content_bench {
namespace {

// None of the three samples holds a script, an event handler or a script URL: the comparison with
// libxml2 is about ordinary documents, while the hostile ones are in kShapes.
constexpr char kNewsletter[] =
    "<table width=\"600\" border=\"0\" cellspacing=\"0\" cellpadding=\"0\" bgcolor=\"#ffffff\">\r\n"
    "  <tr>\r\n"
    "    <td align=\"left\" valign=\"top\" style=\"padding:10px 20px;font-family:Arial,sans-serif;font-size:14px\">\r\n"
    "      <a href=\"https://news.example.com/c/1234567890abcdef?utm_source=newsletter&amp;utm_medium=email\"\r\n"
    "         target=\"_blank\"><img src=\"https://img.example.com/2026/12/header.jpg\" width=\"560\" "
    "height=\"200\"\r\n"
    "         alt=\"Our winter offers\" style=\"display:block\"></a>\r\n"
    "      <h2 style=\"color:#333333;margin:0\">The new collection is here</h2>\r\n"
    "      <p style=\"color:#666666;line-height:20px\">Discover jackets, scarves and gloves for the cold season, "
    "and\r\n"
    "      save up to 30&nbsp;% until Sunday. Free delivery for orders from &euro;&nbsp;49.</p>\r\n"
    "    </td>\r\n"
    "  </tr>\r\n"
    "</table>\r\n";
constexpr char kPage[] =
    "<h3>Opening hours</h3>\n"
    "<p>The library is open from Monday to Friday, nine to six, and on Saturdays until one o'clock. During the\n"
    "holidays the reading room stays closed; books can be given back at any time through the flap beside the main\n"
    "entrance. <a href=\"/contact.html\">Ask us</a> when you need a book that is not on the shelf: most titles can be\n"
    "had from one of the other branches within <b>two days</b>.</p>\n"
    "<ul><li>Ground floor: newspapers</li><li>First floor: novels</li></ul>\n";
constexpr char kReply[] =
    "<div class=\"gmail_quote\"><div dir=\"ltr\">On Sat, 26 Dec 2026 at 08:00, Ann Example &lt;<a\n"
    "href=\"mailto:ann@example.com\">ann@example.com</a>&gt; wrote:<br></div><blockquote style=\"margin:0px 0px 0px\n"
    "0.8ex;border-left:1px solid rgb(204,204,204);padding-left:1ex\"><div dir=\"auto\">Thank you, that looks good to "
    "me."
    "</div><div dir=\"auto\"><br></div><div dir=\"auto\">Could you send the figures for November as "
    "well?</div></blockquote>"
    "</div>\n";

// These serve CompareWithParser, and the first also opens kShapes, so this array has to come
// before that one. The size counts the repeated part; the html and body tags are added to it.
constexpr Shape kDocuments[] = {
    {"newsletter", [](size_t size) { return "<html><body>" + RepeatUpTo(kNewsletter, size) + "</body></html>\n"; }},
    {"plain page", [](size_t size) { return "<html><body>" + RepeatUpTo(kPage, size) + "</body></html>\n"; }},
    {"reply chain", [](size_t size) { return "<html><body>" + RepeatUpTo(kReply, size) + "</body></html>\n"; }},
};

// Hostile input apart from the first, such as an endless run of one construct in a single tag, or
// openings that are never closed. Both would show up a cleaner that starts its search over at each
// repetition, as its time would grow with the square of the size.
constexpr Shape kShapes[] = {
    kDocuments[0],
    {"one tag of handlers", [](size_t size) { return "<p" + RepeatUpTo(" onclick=a\nb", size) + ">"; }},
    {"one tag of quotes", [](size_t size) { return "<p a=\"" + RepeatUpTo("' url \" ", size) + ">"; }},
    {"one tag of script URLs", [](size_t size) { return "<a href=" + RepeatUpTo("javascript:", size) + ">"; }},
    {"one tag of references", [](size_t size) { return "<a href=" + RepeatUpTo("&#106;", size) + ">"; }},
    {"one endless word", [](size_t size) { return "<p " + std::string(size, 'o') + ">"; }},
    {"one endless escaped word", [](size_t size) { return "<p " + RepeatUpTo("%jav", size) + ">"; }},
    {"open quotes", [](size_t size) { return RepeatUpTo("<a title=\"", size); }},
    {"open comments", [](size_t size) { return RepeatUpTo("<!--", size); }},
    {"dashes", [](size_t size) { return "<script>" + std::string(size, '-'); }},
    {"scripts of open comments", [](size_t size) { return RepeatUpTo("<script><!--a--></script", size); }},
    {"open style sheets", [](size_t size) { return RepeatUpTo("<style>url ", size); }},
};

// The cleaner takes UTF-16 in a BSTR, libxml2 the UTF-8 bytes; callers convert before the clock
// starts.
com::Bstr TextOf(const std::string& html) {
  return com::Bstr(text::FromUtf8(html));
}

// FAILED lets success codes other than S_OK pass. A failure aborts, because a call that gave up
// early would otherwise count as a quick one.
void Clean(IHTMLParser2* parser, const com::Bstr& html, SEC level) {
  VARIANT_BOOL removed;
  if (FAILED(parser->CleanString(html.get(), level, nullptr, &removed))) std::abort();
}

// The options let libxml2 carry on after broken markup, and keep it from printing messages and
// from using the network, so that parsing alone is timed.
double MeasureParser(const std::string& html) {
  constexpr int kOptions = HTML_PARSE_RECOVER | HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING | HTML_PARSE_NONET;
  htmlDocPtr document = nullptr;
  // Each round builds a tree that the second function frees, outside the measured time; without it
  // every round would leave one behind.
  return Measure([&] { document = htmlReadMemory(html.data(), int(html.size()), nullptr, "utf-8", kOptions); },
                 [&] { xmlFreeDoc(document); });
}

bool CompareWithParser(IHTMLParser2* parser) {
  constexpr size_t kSizes[] = {10'000, 100'000, 1'000'000, 5'000'000};
  std::printf("%-40s %10s %10s %10s\n", "Script cleaner, CleanString", "libxml2", "HIGH", "LOW");
  bool all_met = true;
  for (const Shape& shape : kDocuments) {
    for (const size_t size : kSizes) {
      // One string feeds both sides, so parser and cleaner get the same document at each size.
      const std::string html = shape.make(size);
      const com::Bstr text = TextOf(html);
      const double parsed = MeasureParser(html);
      const double high = Measure([&] { Clean(parser, text, HIGH); });
      const double low = Measure([&] { Clean(parser, text, LOW); });
      // HIGH may take as long as the parser, LOW half as long. With 6 ms for the parser, 5 and 3
      // pass, printed as 1.2 and 2.0, while 3.1 at LOW misses.
      const bool is_met = high <= parsed && low * 2 <= parsed;
      std::printf("%-27s %9zu KB %7.3f ms %7.3f ms %7.3f ms   %.1f and %.1f times as fast, at least 1 and 2: %s\n",
                  shape.name, size / 1000, parsed, high, low, parsed / high, parsed / low, is_met ? "met" : "MISSED");
      all_met = all_met && is_met;
    }
  }
  return all_met;
}

}  // namespace

bool MeasureScriptCleaner() {
  const testing_support::TestInstallation installation;
  const com::Ptr<IHTMLParser2> parser = com::Create<IHTMLParser2>(CLSID_HTMLParser2);
  // Growth is measured at HIGH alone; LOW appears just in the comparison.
  const bool grows_well = PrintGrowth("Script cleaner, CleanString at HIGH", kShapes, [&](const std::string& html) {
    return [&parser, text = TextOf(html)] { Clean(parser.get(), text, HIGH); };
  });
  // The comparison stands first in the expression, so its table is printed even when the growth
  // missed its limit.
  return CompareWithParser(parser.get()) && grows_well;
}

}  // namespace content_bench
