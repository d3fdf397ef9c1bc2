// Tells markup from text. The states are those of a browser's tokenizer, as far as they decide what is seen.
#include "outside/htmlreader/html_reader.h"

#include <algorithm>

namespace html {
namespace {

using Text = std::u16string_view;

// Elements whose content is no markup and is not shown. The head is not among them: browsers show text that stands
// there.
constexpr struct {
  Name element;
  Text end;
} kHidden[] = {{"script", u"</script"}, {"style", u"</style"}, {"title", u"</title"}};

constexpr Name kLinkAttributes[] = {"href", "src", "action", "background"};
constexpr Name kBase = "base", kStyle = "style", kHiddenAttribute = "hidden";

// Of a line around a hidden text, so much is read once more: the word that it parts, and the phrase around it.
constexpr size_t kAroundHidden = 64;

char16_t TakeOne(Text& rest) {
  const char16_t c = rest.front();
  rest.remove_prefix(1);
  return c;
}

template <class Predicate>
Text TakeUntil(Text& rest, Predicate ends) {
  const Text taken(rest.begin(), std::ranges::find_if(rest, ends));
  rest.remove_prefix(taken.size());
  return taken;
}

// Both say whether text is left.
bool SkipTo(Text& rest, char16_t end) {
  TakeUntil(rest, [end](char16_t c) { return c == end; });
  return !rest.empty();
}
bool SkipSpace(Text& rest) {
  TakeUntil(rest, [](char16_t c) { return !text::IsSpace(c); });
  return !rest.empty();
}

// Up to a tag or a reference. An "&" that neither a letter nor "#" follows is a mere sign.
Text TakeText(Text& rest) {
  const auto ends = [](const char16_t& c) { return c == '<' || c == '&'; };
  const char16_t* const end = rest.data() + rest.size();
  const char16_t* at = std::find_if(rest.data(), end, ends);
  while (end - at > 1 && *at == '&' && at[1] != '#' && !text::IsLetter(at[1])) at = std::find_if(at + 1, end, ends);
  const Text taken(rest.data(), at - rest.data());
  rest.remove_prefix(taken.size());
  return taken;
}

bool EndsName(char16_t c) {
  return text::IsSpace(c) || c == '/' || c == '>';
}

}  // namespace

Content Read(std::u16string_view page) {
  Content content;
  Reader reader(&content, Reader::Links::kCollect);
  reader.Read(page);
  reader.Finish();
  return content;
}

void Reader::Read(std::u16string_view block) {
  if (content_.text.empty()) kept_ = 0;
  while (!block.empty()) (this->*state_)(block);
  KeepLineSoFar();
}

void Reader::Finish() {
  if (state_ == &Reader::InReference && value_is_ == Value::kOther) Show(reference_.Text());
  if (state_ == &Reader::AfterBracket) Show(u"<");
  if (value_is_ == Value::kLink) EndValue();
  hidden_layout_.StartLine();
}

void Reader::InText(Text& rest) {
  Show(TakeText(rest));
  if (rest.empty()) return;
  if (TakeOne(rest) == '<') {
    state_ = &Reader::AfterBracket;
  } else {
    reference_.Begin(Reference::Place::kText);
    state_ = &Reader::InReference;
  }
}

void Reader::InReference(Text& rest) {
  if (!reference_.Take(rest)) return;
  if (value_is_ == Value::kOther) {
    Show(reference_.Text());
    state_ = &Reader::InText;
  } else {
    value_ += reference_.Text();
    state_ = &Reader::InValue;
  }
}

void Reader::AfterBracket(Text& rest) {
  if (text::IsLetter(rest.front())) return BeginTag(false);
  switch (rest.front()) {
    case '/':
      state_ = &Reader::AfterSlash;
      break;
    case '!':
      matched_ = 0;
      state_ = &Reader::AfterExclamationMark;
      break;
    case '?':
      state_ = &Reader::InDeclaration;
      break;
    default:
      Show(u"<");
      state_ = &Reader::InText;
      return;
  }
  TakeOne(rest);
}

void Reader::AfterSlash(Text& rest) {
  if (text::IsLetter(rest.front())) return BeginTag(true);
  state_ = &Reader::InDeclaration;
}

void Reader::BeginTag(bool is_end) {
  tag_ = {};
  is_end_tag_ = is_end;
  closes_itself_ = false;
  hides_ = false;
  sight_ = Sight::kUnsaid;
  state_ = &Reader::InTagName;
}

void Reader::InTagName(Text& rest) {
  for (const char16_t c : TakeUntil(rest, EndsName)) tag_.Append(c);
  if (!rest.empty()) state_ = &Reader::BeforeAttribute;
}

void Reader::BeforeAttribute(Text& rest) {
  const char16_t c = TakeOne(rest);
  if (c == '>') return EndTag();
  closes_itself_ = c == '/';
  if (EndsName(c)) return;
  attribute_ = {};
  attribute_.Append(c);
  state_ = &Reader::InAttributeName;
}

void Reader::InAttributeName(Text& rest) {
  const Text name = TakeUntil(rest, [](char16_t c) { return EndsName(c) || c == '='; });
  for (const char16_t c : name) attribute_.Append(c);
  if (rest.empty()) return;
  hides_ |= attribute_ == kHiddenAttribute;
  state_ = &Reader::AfterAttributeName;
}

void Reader::AfterAttributeName(Text& rest) {
  if (!SkipSpace(rest)) return;
  if (rest.front() == '=') {
    TakeOne(rest);
    state_ = &Reader::BeforeValue;
  } else {
    state_ = &Reader::BeforeAttribute;
  }
}

void Reader::BeforeValue(Text& rest) {
  if (!SkipSpace(rest)) return;
  quote_ = rest.front() == '"' || rest.front() == '\'' ? TakeOne(rest) : 0;
  if (!is_end_tag_ && wants_links_ && std::ranges::count(kLinkAttributes, attribute_) > 0) value_is_ = Value::kLink;
  if (!is_end_tag_ && attribute_ == kStyle) value_is_ = Value::kStyle;
  state_ = &Reader::InValue;
}

void Reader::InValue(Text& rest) {
  const bool is_read = value_is_ != Value::kOther;
  const Text value = TakeUntil(rest, [quote = quote_, is_read](char16_t c) {
    return (quote ? c == quote : text::IsSpace(c) || c == '>') || (c == '&' && is_read);
  });
  if (is_read) value_ += value;
  if (rest.empty()) return;
  if (rest.front() == '&') {
    TakeOne(rest);
    reference_.Begin(Reference::Place::kAddress);
    state_ = &Reader::InReference;
    return;
  }
  if (quote_) TakeOne(rest);
  if (is_read) EndValue();
  state_ = &Reader::BeforeAttribute;
}

void Reader::EndValue() {
  if (value_is_ == Value::kStyle) {
    sight_ = SightByStyle(value_);
  } else {
    std::erase_if(value_, [](char16_t c) { return c == '\t' || c == '\r' || c == '\n'; });
    if (const Text link = text::Trim(value_); !link.empty()) content_.links.emplace_back(link);
    if (tag_ == kBase && content_.base.empty()) content_.base = text::Trim(value_);
  }
  value_.clear();
  value_is_ = Value::kOther;
}

void Reader::Show(Text text) {
  if (hiding_.is_on()) {
    hidden_layout_.Add(text);
    behind_hidden_ = 0;
    return;
  }
  layout_.Add(text);
  if (!hidden_layout_.is_at_line_start()) ShowBehindHidden(text);
}

void Reader::ShowBehindHidden(Text text) {
  const size_t enough = std::min(kAroundHidden - std::min(behind_hidden_, kAroundHidden), text.size());
  const auto end = std::find_if(text.begin() + enough, text.end(), text::IsSpace<char16_t>);
  hidden_layout_.Add({text.begin(), end});
  behind_hidden_ += text.size();
  if (end != text.end()) hidden_layout_.StartLine();
}

void Reader::LayOutTag() {
  const auto lay_out = [&](Layout& layout) { is_end_tag_ ? layout.End(tag_) : layout.Start(tag_); };
  const bool was_hidden = hiding_.is_on();
  const bool is_hidden =
      hiding_.Takes(tag_, is_end_tag_, sight_ == Sight::kHidden || (hides_ && sight_ == Sight::kUnsaid));
  if (is_hidden && !was_hidden && hidden_layout_.is_at_line_start()) BeginHiddenLine();
  if (!is_hidden) lay_out(layout_);
  if (is_hidden || !hidden_layout_.is_at_line_start()) lay_out(hidden_layout_);
}

void Reader::BeginHiddenLine() {
  KeepLineSoFar();
  Text line = line_so_far_;
  if (const size_t end = line.rfind(u'\n'); end != line.npos)
    line.remove_prefix(end + 1);
  else if (line.size() == kAroundHidden)
    line.remove_prefix(std::min(line.find(u' '), line.size()));  // the rest of a word
  content_.hidden += line;
  hidden_layout_.GoOnLike(layout_);
}

void Reader::KeepLineSoFar() {
  const Text added = Text(content_.text).substr(kept_);
  kept_ = content_.text.size();
  line_so_far_ += added.substr(added.size() - std::min(added.size(), kAroundHidden));
  line_so_far_.erase(0, line_so_far_.size() - std::min(line_so_far_.size(), kAroundHidden));
}

void Reader::EndTag() {
  state_ = &Reader::InText;
  LayOutTag();
  if (is_end_tag_) return;
  // Mail programs differ on <title/>. The reading that hides nothing is the safe one.
  if (closes_itself_) return;
  for (const auto& hidden : kHidden) {
    if (tag_ != hidden.element) continue;
    hidden_end_ = hidden.end;
    matched_ = 0;
    state_ = &Reader::InHiddenText;
  }
}

void Reader::AfterExclamationMark(Text& rest) {
  if (rest.front() != '-') {
    state_ = &Reader::InDeclaration;
    return;
  }
  TakeOne(rest);
  // The two dashes count towards the end as well: "<!-->" is a whole comment.
  if (++matched_ == 2) state_ = &Reader::InComment;
}

// A comment ends with "-->" or "--!>".
void Reader::InComment(Text& rest) {
  constexpr size_t kDashes = 2, kDashesAndMark = 3;
  if (matched_ == 0 && !SkipTo(rest, '-')) return;
  const char16_t c = TakeOne(rest);
  if (c == '>' && matched_ >= kDashes)
    state_ = &Reader::InText;
  else if (c == '-')
    matched_ = matched_ == kDashesAndMark ? 1 : std::min(matched_ + 1, kDashes);
  else
    matched_ = c == '!' && matched_ == kDashes ? kDashesAndMark : 0;
}

void Reader::InDeclaration(Text& rest) {
  if (!SkipTo(rest, '>')) return;
  TakeOne(rest);
  state_ = &Reader::InText;
}

void Reader::InHiddenText(Text& rest) {
  if (matched_ == 0 && !SkipTo(rest, '<')) return;
  if (matched_ == hidden_end_.size() && EndsName(rest.front())) {
    is_end_tag_ = true;
    state_ = &Reader::BeforeAttribute;
  } else if (matched_ < hidden_end_.size() && text::ToLowerAscii(rest.front()) == hidden_end_[matched_]) {
    TakeOne(rest);
    ++matched_;
  } else {
    matched_ = 0;
  }
}

}  // namespace html
