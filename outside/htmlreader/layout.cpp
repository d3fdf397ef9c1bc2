#include "outside/htmlreader/layout.h"

#include <algorithm>

namespace html {
namespace {

// Elements that begin and end a line.
constexpr auto kBlocks = [] {
  auto names = std::to_array<Name>(
      {"address", "article",  "aside",      "blockquote", "caption", "center",   "dd",   "details", "div", "dl",
       "dt",      "fieldset", "figcaption", "figure",     "footer",  "form",     "h1",   "h2",      "h3",  "h4",
       "h5",      "h6",       "header",     "hr",         "legend",  "li",       "main", "nav",     "ol",  "option",
       "p",       "pre",      "section",    "summary",    "table",   "textarea", "tr",   "ul"});
  std::ranges::sort(names);
  return names;
}();
static_assert(kBlocks.size() == Layout::kBlockElements);

constexpr size_t kNoBlock = kBlocks.size();
constexpr size_t FindBlock(Name element) {
  const auto found = std::ranges::lower_bound(kBlocks, element);
  return found != kBlocks.end() && *found == element ? size_t(found - kBlocks.begin()) : kNoBlock;
}

constexpr size_t kPreformatted = FindBlock("pre");
constexpr Name kBreak = "br", kParagraph = "p", kCell = "td", kHeadCell = "th";
constexpr char16_t kNoBreakSpace = 0xA0;

constexpr bool HasNoWidth(char16_t c) {
  return c == 0 || c == 0xAD || c == 0x200B || c == 0x2060 || c == 0xFEFF;
}

constexpr bool ShowsAsItIs(char16_t c) {
  return (c > ' ' && c < kNoBreakSpace) || !(text::IsSpace(c) || c == kNoBreakSpace || HasNoWidth(c));
}

// How much of the text's start needs no change: words, and single blanks between them.
size_t PlainSize(std::u16string_view text) {
  size_t size = 0;
  while (size < text.size() && ShowsAsItIs(text[size])) {
    ++size;
    if (size + 1 < text.size() && text[size] == ' ' && ShowsAsItIs(text[size + 1])) ++size;
  }
  return size;
}

}  // namespace

bool Layout::IsBlock(Name element) {
  return FindBlock(element) != kNoBlock;
}

void Layout::GoOnLike(const Layout& other) {
  open_ = other.open_;
  at_line_start_ = other.at_line_start_;
  blank_ = other.blank_;
}

void Layout::Start(Name element) {
  if (element == kBreak) return Break();
  if (element == kCell || element == kHeadCell) blank_ = true;
  const size_t block = FindBlock(element);
  if (block == kNoBlock) return;
  ++open_[block];
  StartLine();
}

void Layout::End(Name element) {
  if (element == kBreak) return Break();
  const size_t block = FindBlock(element);
  if (block == kNoBlock) return;
  // Browsers pass over the end of what was never begun, but for a paragraph's.
  if (open_[block] > 0 || element == kParagraph) StartLine();
  if (open_[block] > 0) --open_[block];
}

void Layout::Add(std::u16string_view text) {
  while (!text.empty()) {
    const size_t plain = PlainSize(text);
    if (plain > 0)
      Show(text.substr(0, plain));
    else
      AddSpecial(text.front());
    text.remove_prefix(std::max<size_t>(plain, 1));
  }
}

void Layout::Show(std::u16string_view text) {
  if (blank_ && !at_line_start_) text_ += ' ';
  blank_ = at_line_start_ = false;
  text_ += text;
}

void Layout::AddSpecial(char16_t c) {
  if (HasNoWidth(c)) return;
  if (c == kNoBreakSpace)
    Show(u" ");
  else if (open_[kPreformatted] == 0 || c == '\r')
    blank_ = true;
  else if (c == '\n')
    Break();
  else
    Show({&c, 1});
}

void Layout::Break() {
  text_ += u"\r\n";
  at_line_start_ = true;
}

void Layout::StartLine() {
  if (!at_line_start_) Break();
}

}  // namespace html
