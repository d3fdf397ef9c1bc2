/*
 * Writes each piece of a page into one of two texts: what is seen, and what is hidden together
 * with the seen words around it. A hidden piece within a seen line first copies the end of that
 * line so far, and the seen text that follows goes into both, for about 64 characters and up to
 * the end of a word. Where two seen pieces may be one word, the hidden text gets the other
 * reading. Finish comes last: it ends the open line and writes the lines that wait for that.
 */
#include "outside/htmlreader/seen_text.h"

#include <algorithm>

#include "outside/htmlreader/tags.h"

namespace html {
namespace {

// Of a line around a hidden text, so much is read once more: the word that it parts, and the phrase around it.
constexpr size_t kAroundHidden = 64;

bool IsLetter(char16_t c) {
  constexpr char16_t kFirstAccented = 0xC0, kBehindAlphabets = 0x2000;
  return text::IsLetter(c) || (c >= kFirstAccented && c < kBehindAlphabets);
}

bool IsSmall(char16_t letter) {
  return text::ToLowerAscii(letter) == letter;
}

}  // namespace

void SeenText::Part(Tree::Borders borders) {
  const auto part = [](Layout& layout, Border border) {
    if (border == Border::kLine) layout.StartLine();
    if (border == Border::kBox || border == Border::kCell) layout.AddBlank();
  };
  if (borders.seen == Border::kLine)
    beside_ = Border::kNone;
  else if (borders.seen == Border::kCell || beside_ != Border::kNone || !layout_.has_blank())
    beside_ = std::max(beside_, borders.seen);
  part(layout_, borders.seen);
  part(hidden_layout_, borders.hidden);
  hidden_border_ = std::max(hidden_border_, borders.hidden);
}

void SeenText::Add(Text text, const Look& look) {
  if (!look.is_seen) return AddHidden(text, look.is_preformatted);
  if (look.is_backwards != is_backwards_) {
    is_backwards_ = look.is_backwards;
    layout_.Add(is_backwards_ ? u"\u202E" : u"\u202C", false);
  }
  // Before the new text is laid out, since ReadOtherWay needs the seen text to end with the
  // earlier piece.
  if (beside_ != Border::kNone && !std::ranges::all_of(text, IsBlank)) ReadOtherWay(text);
  layout_.Add(text, look.is_preformatted);
  hidden_border_ = {};
  if (!hidden_layout_.is_at_line_start()) AddBehindHidden(text);
}

// What is seen has one reading of the two pieces, and what is hidden the other.
void SeenText::ReadOtherWay(Text text) {
  const bool is_gap = std::exchange(beside_, Border::kNone) == Border::kGap;
  KeepLineSoFar();
  if (!is_gap) text = {std::ranges::find_if_not(text, IsBlank), text.end()};
  if (line_so_far_.empty() || !IsLetter(line_so_far_.back()) || !IsLetter(text.front())) return;
  // "Name" and "Price" in a table are two words.
  if (!is_gap && IsSmall(line_so_far_.back()) && !IsSmall(text.front())) return;
  if (hidden_layout_.is_at_line_start()) BeginHiddenLine();
  // After a gap, "pay" and "ment" are seen as "payment" and get a blank here; after a box they are
  // seen apart and get none.
  hidden_layout_.SetBlank(is_gap);
  behind_hidden_ = 0;
}

void SeenText::AddHidden(Text text, bool is_preformatted) {
  if (hidden_layout_.is_at_line_start() && !layout_.is_at_line_start() && hidden_border_ != Border::kLine) {
    // Blanks alone begin no line, but are remembered as a border, so that a later hidden piece
    // stands apart from the seen word.
    while (!is_preformatted && !text.empty() && IsBlank(text.front())) {
      hidden_border_ = std::max(hidden_border_, Border::kBox);
      text.remove_prefix(1);
    }
    if (text.empty()) return;
    BeginHiddenLine();
    if (hidden_border_ > Border::kGap) hidden_layout_.AddBlank();
  }
  hidden_layout_.Add(text, is_preformatted);
  behind_hidden_ = 0;
}

void SeenText::BeginHiddenLine() {
  KeepLineSoFar();
  Text line = line_so_far_;
  if (const size_t end = line.rfind(u'\n'); end != line.npos)
    line.remove_prefix(end + 1);
  else if (line.size() == kAroundHidden)
    line.remove_prefix(std::min(line.find(u' '), line.size()));  // the rest of a word
  hidden_ += line;
  hidden_layout_.GoOnLike(layout_);
}

// Up to the end of a word.
void SeenText::AddBehindHidden(Text text) {
  // With 50 characters already behind and 100 new ones, 14 are taken, and then the rest of the
  // word. Without a blank the line stays open for the next piece.
  const size_t enough = std::min(kAroundHidden - std::min(behind_hidden_, kAroundHidden), text.size());
  const auto end = std::find_if(text.begin() + enough, text.end(), IsBlank);
  hidden_layout_.Add({text.begin(), end});
  behind_hidden_ += text.size();
  if (end != text.end()) hidden_layout_.StartLine();
}

void SeenText::BreakLine(bool is_displayed) {
  if (is_displayed) layout_.Break();
  if (!is_displayed || !hidden_layout_.is_at_line_start()) hidden_layout_.Break();
}

void SeenText::AddElsewhere(Text line) {
  if (line = text::Trim(line); !line.empty()) (elsewhere_ += line) += u"\r\n";
  if (elsewhere_.empty() || !hidden_layout_.is_at_line_start()) return;
  hidden_layout_.Add(std::exchange(elsewhere_, {}), true);
  hidden_layout_.StartLine();
}

void SeenText::Finish() {
  hidden_layout_.StartLine();
  AddElsewhere({});
}

// Keeps the last 64 characters even if the caller takes the text away. kept_ must not lie beyond
// the end of the text, or substr throws; GoOn sets it back once the text is empty.
void SeenText::KeepLineSoFar() {
  const Text added = Text(text_).substr(kept_);
  kept_ = text_.size();
  line_so_far_ += added.substr(added.size() - std::min(added.size(), kAroundHidden));
  line_so_far_.erase(0, line_so_far_.size() - std::min(line_so_far_.size(), kAroundHidden));
}

}  // namespace html
