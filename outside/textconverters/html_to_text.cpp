#include "outside/textconverters/html_to_text.h"

#include <libxml/HTMLparser.h>
#include <libxml/parserInternals.h>

#include <memory>

#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace textconverters {
namespace {

constexpr size_t kPiece = 64 * 1024;
// Each end tag is looked for among all open elements, so their number has a limit.
constexpr int kDeepest = 1000;

// Elements that begin and end a line.
constexpr std::string_view kBlocks[] = {"address", "article",  "aside",  "blockquote", "center",  "dd", "div",  "dl",
                                        "dt",      "fieldset", "figure", "footer",     "form",    "h1", "h2",   "h3",
                                        "h4",      "h5",       "h6",     "hr",         "header",  "li", "main", "nav",
                                        "ol",      "p",        "pre",    "table",      "section", "tr", "ul"};
constexpr std::string_view kHidden[] = {"head", "script", "style", "title"};

bool Contains(std::span<const std::string_view> names, std::string_view name) {
  return std::ranges::find(names, name) != names.end();
}

std::string_view View(const xmlChar* text) {
  return reinterpret_cast<const char*>(text);
}

// Puts the text of the document together, in UTF-8, from what the parser meets.
class PlainText {
 public:
  void Start(std::string_view element) {
    hidden_ += Contains(kHidden, element);
    preformatted_ += element == "pre";
    if (element == "br")
      Break();
    else if (Contains(kBlocks, element))
      StartLine();
    else if (element == "td" || element == "th")
      blank_ = true;
  }

  void End(std::string_view element) {
    hidden_ -= Contains(kHidden, element);
    preformatted_ -= element == "pre";
    if (Contains(kBlocks, element)) StartLine();
  }

  void Add(std::string_view text) {
    if (hidden_ > 0) return;
    for (const char c : text) {
      if (c == '\r') continue;
      if (preformatted_ > 0 && c == '\n') {
        Break();
      } else if (preformatted_ == 0 && text::IsSpace(c)) {
        blank_ = true;
      } else {
        if (blank_ && !at_line_start_) text_ += ' ';
        blank_ = false;
        at_line_start_ = false;
        text_ += c;
      }
    }
  }

  std::string& text() { return text_; }

 private:
  void Break() {
    if (hidden_ > 0) return;
    text_ += "\r\n";
    at_line_start_ = true;
    blank_ = false;
  }
  void StartLine() {
    if (!at_line_start_) Break();
    blank_ = false;
  }

  std::string text_;
  int hidden_ = 0;
  int preformatted_ = 0;
  bool at_line_start_ = true;
  bool blank_ = false;  // white space that shows only when text follows in the same line
};

struct Parser {
  PlainText text;
  xmlParserCtxtPtr context = nullptr;
  bool is_too_deep = false;
};

void OnStart(void* data, const xmlChar* name, const xmlChar**) {
  Parser& parser = *static_cast<Parser*>(data);
  parser.text.Start(View(name));
  if (parser.context->nameNr <= kDeepest) return;
  parser.is_too_deep = true;
  xmlStopParser(parser.context);
}
void OnEnd(void* data, const xmlChar* name) {
  static_cast<Parser*>(data)->text.End(View(name));
}
void OnText(void* data, const xmlChar* text, int size) {
  static_cast<Parser*>(data)->text.Add(View(text).substr(0, size_t(size)));
}

struct FreeContext {
  void operator()(xmlParserCtxtPtr context) const { htmlFreeParserCtxt(context); }
};

std::unique_ptr<xmlParserCtxt, FreeContext> NewContext(Parser* parser) {
  htmlSAXHandler handler = {};
  handler.startElement = OnStart;
  handler.endElement = OnEnd;
  handler.characters = OnText;
  handler.ignorableWhitespace = OnText;
  std::unique_ptr<xmlParserCtxt, FreeContext> context(
      htmlCreatePushParserCtxt(&handler, parser, nullptr, 0, nullptr, XML_CHAR_ENCODING_UTF8));
  if (!context) throw std::bad_alloc();
  // What the document says of its charset was true before it was decoded.
  htmlCtxtUseOptions(context.get(),
                     HTML_PARSE_NONET | HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING | HTML_PARSE_IGNORE_ENC);
  parser->context = context.get();
  return context;
}

std::string ToUtf8(std::string_view bytes, DWORD code_page) {
  return text::ToUtf8(code_page == kAnsi ? text::FromAnsi(bytes) : text::Decode(code_page, bytes).value());
}
std::string FromUtf8(std::string_view utf8, DWORD code_page) {
  std::u16string text = text::FromUtf8(utf8);
  std::ranges::replace(text, u'\u00A0', u' ');
  return code_page == kAnsi ? text::ToAnsi(text) : text::Encode(code_page, text).value();
}

}  // namespace

void HtmlToText(IStream* html, IStream* text, DWORD code_page) {
  Parser parser;
  const auto context = NewContext(&parser);
  std::string bytes;
  for (bool ended = false; !ended;) {
    // Whole lines, because a character or a shift state may reach across any other border.
    const size_t before = bytes.size();
    bytes.resize(before + kPiece);
    ULONG read = 0;
    com::Check(html->Read(bytes.data() + before, kPiece, &read));
    bytes.resize(before + read);
    ended = read == 0;
    const size_t line_end = std::string_view(bytes).substr(before).rfind('\n');
    if (!ended && line_end == bytes.npos) continue;
    const size_t size = ended ? bytes.size() : before + line_end + 1;

    const std::string utf8 = ToUtf8(std::string_view(bytes).substr(0, size), code_page);
    bytes.erase(0, size);
    htmlParseChunk(context.get(), utf8.data(), int(utf8.size()), ended);
    if (parser.is_too_deep) throw _com_error(E_FAIL);
    com::Check(com::WriteAll(text, FromUtf8(parser.text.text(), code_page)));
    parser.text.text().clear();
  }
}

}  // namespace textconverters
