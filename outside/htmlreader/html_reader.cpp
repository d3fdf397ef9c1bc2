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
  while (!block.empty()) (this->*state_)(block);
}

void Reader::Finish() {
  if (state_ == &Reader::InReference && !is_link_) layout_.Add(reference_.Text());
  if (state_ == &Reader::AfterBracket) layout_.Add(u"<");
  if (is_link_) EndLink();
}

void Reader::InText(Text& rest) {
  layout_.Add(TakeText(rest));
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
  if (is_link_)
    link_ += reference_.Text();
  else
    layout_.Add(reference_.Text());
  state_ = is_link_ ? &Reader::InValue : &Reader::InText;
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
      layout_.Add(u"<");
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
  if (wants_links_) {
    for (const char16_t c : name) attribute_.Append(c);
  }
  if (!rest.empty()) state_ = &Reader::AfterAttributeName;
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
  is_link_ = wants_links_ && !is_end_tag_ && std::ranges::count(kLinkAttributes, attribute_) > 0;
  state_ = &Reader::InValue;
}

void Reader::InValue(Text& rest) {
  const Text value = TakeUntil(rest, [quote = quote_, is_link = is_link_](char16_t c) {
    return (quote ? c == quote : text::IsSpace(c) || c == '>') || (c == '&' && is_link);
  });
  if (is_link_) link_ += value;
  if (rest.empty()) return;
  if (rest.front() == '&') {
    TakeOne(rest);
    reference_.Begin(Reference::Place::kAddress);
    state_ = &Reader::InReference;
    return;
  }
  if (quote_) TakeOne(rest);
  if (is_link_) EndLink();
  state_ = &Reader::BeforeAttribute;
}

void Reader::EndLink() {
  std::erase_if(link_, [](char16_t c) { return c == '\t' || c == '\r' || c == '\n'; });
  if (const Text link = text::Trim(link_); !link.empty()) content_.links.emplace_back(link);
  link_.clear();
  is_link_ = false;
}

void Reader::EndTag() {
  state_ = &Reader::InText;
  if (is_end_tag_) return layout_.End(tag_);
  layout_.Start(tag_);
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
