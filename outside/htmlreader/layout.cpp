/*
 * Lays out the text of a page so that white space shows as in a browser. Add cuts its input into
 * plain runs, runs of white space and single special characters, and Show writes what is visible.
 * A blank is only noted in `blank_` until the next Show, which drops it at the start of a line.
 */
#include "outside/htmlreader/layout.h"

#include <algorithm>

#include "platform/text/compare.h"

namespace html {
namespace {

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
    // A blank is plain only between two visible characters: of "a b" all three units pass at once,
    // of "a  b" only the "a".
    if (size + 1 < text.size() && text[size] == ' ' && ShowsAsItIs(text[size + 1])) ++size;
  }
  return size;
}

}  // namespace

void Layout::GoOnLike(const Layout& other) {
  at_line_start_ = other.at_line_start_;
  blank_ = other.blank_;
}

void Layout::Add(std::u16string_view text, bool is_preformatted) {
  while (!text.empty()) {
    size_t taken = PlainSize(text);
    if (taken > 0) {
      Show(text.substr(0, taken));
    } else if (!is_preformatted && text::IsSpace(text.front())) {
      taken = size_t(std::ranges::find_if_not(text, text::IsSpace<char16_t>) - text.begin());
      AddBlank();
    } else {
      taken = 1;
      AddSpecial(text.front(), is_preformatted);
    }
    text.remove_prefix(taken);
  }
}

void Layout::Show(std::u16string_view text) {
  if (blank_ && !at_line_start_) text_ += ' ';
  blank_ = at_line_start_ = false;
  text_ += text;
}

// In preformatted text CR and LF together give one break, as the CR merely notes a blank, which
// Show drops after the break.
void Layout::AddSpecial(char16_t c, bool is_preformatted) {
  if (HasNoWidth(c)) return;
  if (c == kNoBreakSpace)
    Show(u" ");
  else if (!is_preformatted || c == '\r')
    AddBlank();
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
