// The scrubber: growth with the size of ordinary and hostile documents, given as text and as a stream.
#include <fstream>

#include "contentservers/bench/content_bench.h"
#include "contentservers/htmlclean/htmlclean.h"
#include "platform/com/activation.h"
#include "platform/com/stream.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace content_bench {
namespace {

// The doubled backslash puts the four characters \x00 in the file as part of the pattern. A real
// null would end this string early, and XML does not allow one.
constexpr char kRules[] =
    "<config1><ignoredata p='\\x00'/><whitelist p='&lt;keep>'/><css p='expression' r='none'/>"
    "<lut><any p='[^\\x00]*'/></lut>"
    "<allowed><a href='any' title='any'/><b/><p class='any' style='any'/><td style='any' width='any'/><tr/><table/>"
    "</allowed></config1>";

// Apart from the newsletter, the shapes strain one construct each, often by leaving it open again
// and again. A scanner that searched to the end from each opening would need about a hundred times
// as long for ten times the input, far above the growth PrintGrowth allows.
constexpr Shape kShapes[] = {
    {"newsletter",
     [](size_t size) {
       return RepeatUpTo(
           "<table width=\"600\" border=\"0\">\r\n<tr><td style=\"padding:10px 20px\" width=100>\r\n"
           "<a href=\"https://news.example.com/c/1234567890abcdef?utm_source=newsletter\" target=\"_blank\">"
           "<img src=\"https://img.example.com/a.jpg\" alt=\"Our winter offers\"></a>\r\n"
           "<p class=text>Discover jackets, scarves and gloves for the cold season, and save up to 30 %.</p>"
           "</td></tr></table><!-- footer -->\r\n",
           size);
     }},
    {"one tag of attributes", [](size_t size) { return "<p" + RepeatUpTo(" class=a", size) + ">"; }},
    {"one tag of words", [](size_t size) { return "<p" + RepeatUpTo(" a", size) + ">"; }},
    {"one endless word", [](size_t size) { return "<p " + std::string(size, 'a') + ">"; }},
    {"one endless name", [](size_t size) { return "<" + std::string(size, 'a') + ">"; }},
    {"one endless value", [](size_t size) { return "<p class=\"" + std::string(size, 'a') + "\">"; }},
    {"one endless style", [](size_t size) { return "<p style=\"" + RepeatUpTo("/*&#97;\\61", size) + "\">"; }},
    {"blanks", [](size_t size) { return "<p a=" + std::string(size, ' ') + ">"; }},
    {"tags without an end", [](size_t size) { return RepeatUpTo("<a ", size); }},
    {"one open quote", [](size_t size) { return RepeatUpTo("<a ", size) + " = ' > "; }},
    {"tags in quotes that never close", [](size_t size) { return RepeatUpTo("<a = \"<b\" ", size) + "= '"; }},
    {"open quotes", [](size_t size) { return RepeatUpTo("<a title='\" ", size) + ">"; }},
    {"open comments", [](size_t size) { return RepeatUpTo("<!-- a", size); }},
    {"open style sheets", [](size_t size) { return RepeatUpTo("<style>a", size); }},
    {"open style tags", [](size_t size) { return RepeatUpTo("<style ", size); }},
    {"open Japanese text", [](size_t size) { return RepeatUpTo("\x1B$B", size); }},
    {"declarations", [](size_t size) { return RepeatUpTo("<?<!--x", size) + "-->"; }},
    {"open brackets", [](size_t size) { return std::string(size, '<'); }},
};

com::Variant TextOf(const std::string& text) {
  return com::Variant(text::FromUtf8(text));
}

// The rules reach the scrubber through a file. The temporary ofstream closes it at the end of its
// statement, so the text is written out before Config is called.
com::Ptr<IHtmlclean> NewScrubber(const std::string& folder) {
  const std::string rules = sys::JoinPath(folder, "scrub.xml");
  std::ofstream(rules) << kRules;
  const com::Ptr<IHtmlclean> scrubber = com::Create<IHtmlclean>(CLSID_Htmlclean);
  // Anything but S_OK ends the program: figures for a scrubber without its rules would mean
  // nothing.
  if (scrubber->Config(TextOf(rules), TextOf(sys::JoinPath(folder, sys::kRegistryKeyFile))) != S_OK) std::abort();
  return scrubber;
}

}  // namespace

bool MeasureScrubber() {
  // Declared before the scrubber and so destroyed after it, since the scrubber is configured with
  // paths in this folder.
  const testing_support::TestInstallation installation;
  const com::Ptr<IHtmlclean> scrubber = NewScrubber(installation.folder());
  const bool text_grows_well = PrintGrowth("HTML scrubber, text", kShapes, [&](const std::string& html) {
    // The text is converted while the run is prepared, outside the measured time. The result
    // variants are new in each round, and releasing them counts.
    return [&scrubber, dirty = TextOf(html), banner = com::Variant(u"")] {
      com::Variant clean, cleaned;
      if (scrubber->Scrub(dirty, &clean, banner, &cleaned) != S_OK) std::abort();
    };
  });
  // PrintGrowth has to stand left of the &&; the other way round, a missed limit for text would
  // skip the stream.
  return PrintGrowth("HTML scrubber, stream", kShapes,
                     [&](const std::string& html) {
                       return [&scrubber, dirty = com::NewMemoryStream(html)] {
                         LONG cleaned;
                         // The output goes to a new memory stream in each round, so making and
                         // filling it counts in the time.
                         if (scrubber->ScrubSpec(dirty.get(), com::NewMemoryStream().get(), nullptr, &cleaned) != S_OK)
                           std::abort();
                       };
                     }) &&
         text_grows_well;
}

}  // namespace content_bench
