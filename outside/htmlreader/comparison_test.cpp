// Nothing may be missed that another reader of HTML shows, however the pieces of a page are mixed.
#include <gtest/gtest.h>
#include <gumbo.h>

#include <random>
#include <set>

#include "outside/htmlreader/html_reader.h"
#include "platform/text/convert.h"

namespace html {
namespace {

using Words = std::set<std::string>;

void AddWords(std::string_view text, Words* words) {
  while (!text.empty()) {
    // Only runs of digits count as words: "a12b3" gives "12" and "3". Letters are of no use, for
    // the names of tags would be among them wherever a reader takes a broken tag for text.
    const size_t size = size_t(std::ranges::find_if_not(text, text::IsDigit<char>) - text.begin());
    if (size > 0) words->emplace(text.substr(0, size));
    // At least one character goes each time, so the loop ends also where no digit stands.
    text.remove_prefix(std::max<size_t>(size, 1));
  }
}

// All that the other reader finds: the numbers in the texts, and the links.
void Collect(const GumboNode& node, Words* words, Words* links) {
  if (node.type == GUMBO_NODE_TEXT || node.type == GUMBO_NODE_CDATA) return AddWords(node.v.text.text, words);
  if (node.type != GUMBO_NODE_ELEMENT) return;  // a template's content is not shown
  // Elements whose text a browser does not display, so that missing it is no fault.
  constexpr GumboTag kWithoutText[] = {GUMBO_TAG_STYLE,   GUMBO_TAG_SCRIPT,   GUMBO_TAG_TITLE,
                                       GUMBO_TAG_NOEMBED, GUMBO_TAG_NOFRAMES, GUMBO_TAG_IFRAME};
  const GumboElement& element = node.v.element;
  // Comes before the return below, so a link on one of these elements counts even though its text
  // does not.
  if (const GumboAttribute* const link = gumbo_get_attribute(&element.attributes, "href")) links->emplace(link->value);
  // The namespace matters: a title or style inside SVG or MathML is not skipped here, though it
  // bears the same name.
  if (element.tag_namespace == GUMBO_NAMESPACE_HTML && std::ranges::count(kWithoutText, element.tag) > 0) return;
  for (unsigned i = 0; i < element.children.length; ++i)
    Collect(*static_cast<const GumboNode*>(element.children.data[i]), words, links);
}

// "1" is another number in each place.
const std::vector<std::string_view> kPieces[] = {
    {" 1 ",       "<a href=1>", "<style>",   "</style>",   "<style/>",    "<script>",    "</script>",
     "<!--",      "-->",        "--!>",      "<!-->",      "<!",          "<?",          "</",
     "<",         "-",          "!",         ">",          "\"",          "'",           " x=",
     "<title>",   "</title>",   "<title/>",  "<textarea>", "</textarea>", "<xmp>",       "</xmp>",
     "<noembed>", "</noembed>", "<iframe>",  "</iframe>",  "<noscript>",  "</noscript>", "<![CDATA[",
     "]]>",       "</style ",   "</script/", "<img alt='", "<b ",         "&lt;",        "&amp"},
    {" 1 ",
     "<a href=1>",
     "<svg>",
     "</svg>",
     "<svg/>",
     "<math>",
     "</math>",
     "<foreignObject>",
     "</foreignObject>",
     "<mi>",
     "</mi>",
     "<annotation-xml>",
     "<annotation-xml encoding=text/html>",
     "</annotation-xml>",
     "<![CDATA[",
     "]]>",
     "<style>",
     "</style>",
     "<style/>",
     "<!--",
     "-->",
     "<title>",
     "</title>",
     "<title/>",
     "<font>",
     "<font color=x>",
     "<p>",
     "</a>",
     "<script>",
     "</script>"},
    {" 1 ",         "<a href=1>", "<select>", "</select>", "<option>",   "<optgroup>",  "<input>", "<textarea>",
     "</textarea>", "<style>",    "</style>", "<table>",   "</table>",   "<tr>",        "<td>",    "</td>",
     "<col>",       "<caption>",  "<div>",    "</div>",    "<template>", "</template>", "<title>", "</title>",
     "<b>",         "</b>",       "<p>",      "</p>",      "<li>",       "</ul>"}};

// Each list is mixed only with itself, so that pieces which disturb each other meet often: raw
// text and comments in the first, SVG and MathML in the second, tables, selections and templates
// in the third.
TEST(HtmlReader, MissesNothingThatAnotherReaderShows) {
  // The fixed seed gives the same pages at every run, so a failure can be repeated.
  std::mt19937 random(1);
  for (const auto& pieces : kPieces) {
    for (int round = 0; round < 10'000; ++round) {
      std::string page = "<!DOCTYPE html><body>";
      for (int i = 0; i < 12; ++i) {
        std::string piece(pieces[random() % pieces.size()]);
        // The piece's place becomes its number: "<a href=1>" as the fifth piece turns into "<a
        // href=4>". A missing number thus tells which piece was lost.
        if (const size_t number = piece.find('1'); number != piece.npos) piece.replace(number, 1, std::to_string(i));
        page += piece;
      }
      // No piece can have this number, as they end at 11. It shows whether the reader still finds
      // text after all that was left open.
      page += " 99";
      Words words, links;
      GumboOutput* const tree = gumbo_parse_with_options(&kGumboDefaultOptions, page.data(), page.size());
      Collect(*tree->root, &words, &links);
      // The words and links have been copied into strings, so the tree may go before they are
      // compared.
      gumbo_destroy_output(&kGumboDefaultOptions, tree);

      const Content content = Read(text::FromUtf8(page));
      Words found, found_links;
      // Text that the reader has found but holds to be hidden is not missed. The blank keeps a
      // number at the end of one from joining a number at the start of the other.
      AddWords(text::ToUtf8(content.text + u" " + content.hidden), &found);
      for (const std::u16string& link : content.links) found_links.insert(text::ToUtf8(link));
      // The comparison goes one way: the reader may find more than the other, but never less. Both
      // sides have to be sorted for it, which sets are.
      ASSERT_TRUE(std::ranges::includes(found, words)) << page;
      ASSERT_TRUE(std::ranges::includes(found_links, links)) << page;
    }
  }
}

}  // namespace
}  // namespace html
