// Tells markup from text. The states are those of a browser's tokenizer, as far as they decide what is seen.
#include "outside/htmlreader/html_reader.h"

#include <algorithm>

#include "outside/htmlreader/data_address.h"
#include "platform/text/starts.h"

namespace html {
namespace {

using Text = std::u16string_view;

// Of a line around a hidden text, so much is read once more: the word that it parts, and the phrase around it.
constexpr size_t kAroundHidden = 64;

// Where a link leads stands at its start. A picture may be one of megabytes ("data:").
constexpr size_t kLongestLink = 32'000;
constexpr size_t kLongestBase = 2083;  // it may stand in front of each link

// Each page within another one is read once more.
constexpr int kDeepestPage = 5;

constexpr bool IsBlank(char16_t c) {
  return c == ' ' || c == '\n' || c == '\t' || c == '\r' || c == '\f';
}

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
  TakeUntil(rest, [](char16_t c) { return !IsBlank(c); });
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

bool IsLetter(char16_t c) {
  constexpr char16_t kFirstAccented = 0xC0, kBehindAlphabets = 0x2000;
  return text::IsLetter(c) || (c >= kFirstAccented && c < kBehindAlphabets);
}

bool IsSmall(char16_t letter) {
  return text::ToLowerAscii(letter) == letter;
}

bool EndsName(char16_t c) {
  return IsBlank(c) || c == '/' || c == '>';
}

// Where the last <style> may end; 0 for none. What the block's end cuts off may be one.
size_t EndOfStyles(Text block) {
  constexpr Text kName = u"style";
  size_t end = 0;
  for (size_t at = 0; (at = block.find(u'<', at)) != block.npos;) {
    const bool is_end = block.substr(++at).starts_with(u'/');
    const Text tag = block.substr(at + is_end, kName.size() + 1), name = tag.substr(0, kName.size());
    if (!text::StartsNoCaseAscii(kName, name) || (tag.size() > name.size() && !EndsName(tag.back()))) continue;
    end = is_end ? at + kName.size() + 2 : block.npos;
  }
  return end;
}

}  // namespace

// Elements whose content is no markup.
struct Reader::RawElement {
  Name name;
  Text end;
  bool is_shown = false;
  bool has_references = false;
};
constexpr Reader::RawElement Reader::kRawElements[] = {
    {"style", u"</style"},       {"script", u"</script"},   {"title", u"</title"},
    {"noframes", u"</noframes"}, {"noembed", u"</noembed"}, {"iframe", u"</iframe"},
    {"xmp", u"</xmp", true},     {"plaintext", u"", true},  {"textarea", u"</textarea", true, true}};

static StyleSheet StylesIn(Text page) {
  return ReadStyles([page](const auto& take) { take(page); });
}

static Content Read(Text page, Reader::Links links) {
  Content content;
  Reader reader(&content, links == Reader::Links::kAlone ? StyleSheet() : StylesIn(page), links);
  reader.Read(page);
  reader.Finish();
  return content;
}

Content Read(std::u16string_view page) {
  return Read(page, Reader::Links::kCollect);
}

Content ReadLinks(std::u16string_view page) {
  return Read(page, Reader::Links::kAlone);
}

StyleSheet ReadStyles(const Blocks& page) {
  size_t size = 0, end = 0;
  page([&](Text block) {
    if (const size_t last = EndOfStyles(block); last > 0) end = last == Text::npos ? last : size + last;
    size += block.size();
    return true;
  });
  StyleSheet found;
  if (end == 0) return found;
  Content none;
  Reader reader(&none, {}, false, false);
  reader.found_ = &found;
  page([&](Text block) {
    const Text before = block.substr(0, end);
    reader.Read(before);
    end -= before.size();
    if (end > 0) return true;
    // What seemed to end the last one may stand in its own tag.
    if (reader.tag_.name != "style" || reader.is_end_tag_) return false;
    reader.Read(block.substr(before.size()));
    end = Text::npos;
    return true;
  });
  reader.EndStyle();  // one that is not closed counts, too
  return found;
}

Reader::Reader(Content* content, StyleSheet sheet, bool wants_links, bool wants_text)
    : content_(*content),
      layout_(&content->text),
      hidden_layout_(&content->hidden),
      wants_links_(wants_links),
      wants_text_(wants_text),
      sheet_(std::move(sheet)) {
  if (sheet_.has_paths()) open_.Use(sheet_);
}

void Reader::Read(std::u16string_view block) {
  if (content_.text.empty()) kept_ = 0;
  while (!block.empty()) (this->*state_)(block);
  KeepLineSoFar();
}

void Reader::Finish() {
  if (state_ == &Reader::InReference && value_is_ == Value::kOther) Show(reference_.Text());
  if (state_ == &Reader::AfterBracket) Show(u"<");
  if (state_ == &Reader::AfterSlash) Show(u"</");
  if (raw_ && raw_->is_shown) Show(word_);
  if (value_is_ == Value::kLink) EndValue();
  hidden_layout_.StartLine();
  ShowElsewhere({});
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
    state_ = raw_ ? &Reader::InRawText : &Reader::InText;
  } else {
    AddToValue(reference_.Text());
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
      word_.clear();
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
  is_hidden_ = has_style_ = false;
  are_rules_read_ = true;
  if (std::exchange(has_other_styles_, false)) hints_ = class_style_ = id_style_ = {};
  if (sheet_.has_paths()) marks_ = {};
  state_ = &Reader::InTagName;
}

void Reader::InTagName(Text& rest) {
  for (const char16_t c : TakeUntil(rest, EndsName)) tag_.name.Append(c);
  if (!rest.empty()) state_ = &Reader::BeforeAttribute;
}

void Reader::BeforeAttribute(Text& rest) {
  const char16_t c = TakeOne(rest);
  if (c == '>') return EndTag();
  tag_.closes_itself = c == '/';
  if (EndsName(c)) return;
  attribute_ = {};
  attribute_.Append(c);
  state_ = &Reader::InAttributeName;
}

void Reader::InAttributeName(Text& rest) {
  for (const char16_t c : TakeUntil(rest, [](char16_t c) { return EndsName(c) || c == '='; })) attribute_.Append(c);
  if (rest.empty()) return;
  EndAttributeName();
  state_ = &Reader::AfterAttributeName;
}

void Reader::EndAttributeName() {
  if (is_end_tag_) return;
  value_is_ = ValueOfAttribute();
  const bool is_address = value_is_ == Value::kBackground || value_is_ == Value::kPage || value_is_ == Value::kLink;
  const bool is_of_all = value_is_ == Value::kEncoding || value_is_ == Value::kMedia || value_is_ == Value::kType ||
                         (is_address && wants_links_);
  if (!is_of_all && !wants_text_) value_is_ = Value::kOther;
  if (value_is_ == Value::kOther && sheet_.AsksFor(attribute_)) value_is_ = Value::kAsked;
  is_hidden_ |= attribute_ == "hidden";
  tag_.is_open |= attribute_ == "open";
  tag_.is_styled_font |= tag_.name == "font" && (attribute_ == "color" || attribute_ == "face" || attribute_ == "size");
}

Reader::Value Reader::ValueOfAttribute() const {
  const auto if_it_counts = [](bool counts, Value value) { return counts ? value : Value::kOther; };
  switch (attribute_.code()) {
    case Name("href").code():
    case Name("src").code():
    case Name("action").code():
    case Name("formaction").code():
    case Name("xlink:href").code():
    case Name("data").code():
    case Name("poster").code():
      return Value::kLink;
    case Name("background").code():
      return Value::kBackground;
    case Name("style").code():
      return if_it_counts(!has_style_, Value::kStyle);
    case Name("class").code():
      return if_it_counts(!sheet_.is_empty(), Value::kClass);
    case Name("id").code():
      return if_it_counts(!sheet_.is_empty(), Value::kId);
    case Name("color").code():
      return if_it_counts(tag_.name == "font", Value::kColor);
    case Name("text").code():
      return if_it_counts(tag_.name == "body", Value::kColor);
    case Name("bgcolor").code():
      return if_it_counts(tag_.name == "body" || TraitsOf(tag_.name) & (kTablePart | kScope), Value::kBackgroundColor);
    case Name("align").code():
      return if_it_counts(tag_.name == "table", Value::kPlace);
    case Name("encoding").code():
      return Value::kEncoding;
    case Name("dir").code():
      return Value::kDirection;
    case Name("alt").code():
    case Name("label").code():
    case Name("placeholder").code():
      return Value::kWords;
    case Name("srcdoc").code():
      return if_it_counts(tag_.name == "iframe", Value::kPage);
    case Name("media").code():
      return if_it_counts(tag_.name == "style", Value::kMedia);
    case Name("type").code():
      return if_it_counts(tag_.name == "style", Value::kType);
    case Name("value").code():
      return if_it_counts(tag_.name == "input" || sheet_.shows_attributes(), Value::kWords);
    default:
      return if_it_counts(sheet_.shows_attributes(), Value::kWords);
  }
}

void Reader::AfterAttributeName(Text& rest) {
  if (!SkipSpace(rest)) return;
  if (rest.front() == '=') {
    TakeOne(rest);
    state_ = &Reader::BeforeValue;
  } else {
    if (sheet_.AsksFor(attribute_)) sheet_.Answer(attribute_, {}, &marks_);
    value_is_ = Value::kOther;
    state_ = &Reader::BeforeAttribute;
  }
}

void Reader::BeforeValue(Text& rest) {
  if (!SkipSpace(rest)) return;
  quote_ = rest.front() == '"' || rest.front() == '\'' ? TakeOne(rest) : 0;
  state_ = &Reader::InValue;
}

void Reader::InValue(Text& rest) {
  const bool is_read = value_is_ != Value::kOther;
  const Text value = TakeUntil(rest, [quote = quote_, is_read](char16_t c) {
    return (quote ? c == quote : IsBlank(c) || c == '>') || (c == '&' && is_read);
  });
  if (is_read) AddToValue(value);
  if (rest.empty()) return;
  if (rest.front() == '&' && is_read) {
    TakeOne(rest);
    reference_.Begin(Reference::Place::kAddress);
    state_ = &Reader::InReference;
    return;
  }
  if (quote_) TakeOne(rest);
  if (is_read) EndValue();
  state_ = &Reader::BeforeAttribute;
}

// Browsers drop white space in front of an address, and line breaks in it.
void Reader::AddToValue(Text part) {
  if (value_is_ != Value::kLink && value_is_ != Value::kBackground) {
    value_ += part;
    return;
  }
  if (value_.empty()) TakeUntil(part, [](char16_t c) { return c > ' '; });
  while (!part.empty() && (value_.size() < kLongestLink || HoldsPage(value_))) {
    const size_t known = value_.size();
    value_ += part.substr(0, kLongestLink);
    part.remove_prefix(std::min(part.size(), kLongestLink));
    const auto is_dropped = [](char16_t c) { return c == '\t' || c == '\r' || c == '\n'; };
    value_.erase(std::remove_if(value_.begin() + ptrdiff_t(known), value_.end(), is_dropped), value_.end());
  }
}

void Reader::EndValue() {
  has_other_styles_ |= value_is_ != Value::kStyle && value_is_ != Value::kLink && value_is_ < Value::kWords;
  if (sheet_.AsksFor(attribute_)) sheet_.Answer(attribute_, value_, &marks_);
  switch (value_is_) {
    case Value::kStyle:
      has_style_ = true;
      tag_.style = styles_.Read(value_);
      if (value_.find(u"list-style") != value_.npos || value_.find(u"--") != value_.npos)
        ShowElsewhere(WrittenBy(value_));
      break;
    case Value::kColor:
      hints_.SayColor(Style::kColor, ReadColor(value_));
      break;
    case Value::kBackgroundColor:
      hints_.SayColor(Style::kBackground, ReadColor(value_));
      break;
    case Value::kPlace:
      hints_.Say(Style::kBeside, text::EqualNoCaseAscii(value_, u"left") || text::EqualNoCaseAscii(value_, u"right"));
      break;
    case Value::kClass:
      for (Text rest = value_; SkipSpace(rest);) ApplyRules(u'.', TakeUntil(rest, IsBlank), &class_style_);
      break;
    case Value::kId:
      ApplyRules(u'#', value_, &id_style_);
      break;
    case Value::kMedia:
      are_rules_read_ &= IsForScreens(WithoutComments(value_));
      break;
    case Value::kType:
      are_rules_read_ &= value_.empty() || Name(value_) == "text/css";
      break;
    case Value::kAsked:
      break;
    case Value::kEncoding:
      tag_.holds_html =
          text::EqualNoCaseAscii(value_, u"text/html") || text::EqualNoCaseAscii(value_, u"application/xhtml+xml");
      break;
    case Value::kDirection:
      hints_.Say(Style::kToLeft, text::EqualNoCaseAscii(value_, u"rtl"));
      break;
    case Value::kWords:
      ShowElsewhere(value_);
      break;
    case Value::kPage:
      ShowPageWithin(value_);
      break;
    case Value::kBackground:
      hints_.Say(Style::kPicture, true);
      [[fallthrough]];
    default:
      if (HoldsPage(value_)) ShowPageWithin(HeldPage(value_));
      if (!wants_links_) break;
      if (const Text link = text::Trim(value_).substr(0, kLongestLink); !link.empty())
        content_.links.emplace_back(link);
      if (tag_.name == "base" && content_.base.empty() && value_.size() <= kLongestBase)
        content_.base = text::Trim(value_);
  }
  value_.clear();
  value_is_ = Value::kOther;
}

void Reader::ApplyRules(char16_t sign, Text name, Style* style) {
  Name selector;
  selector.Append(sign);
  for (size_t i = 0; i < name.size(); ++i) selector.Append(Escaped(name[i], i == 0));
  sheet_.Apply(selector, style);
  sheet_.AddMark(selector, &marks_);
}

void Reader::EndTag() {
  state_ = &Reader::InText;
  raw_ = nullptr;
  if (tag_.name == "br") {
    is_end_tag_ ? open_.End(tag_.name) : void(open_.Start(tag_));
    if (!wants_text_) return;
    const bool is_displayed = open_.LookOfText().is_displayed;
    if (is_displayed) layout_.Break();
    if (!is_displayed || !hidden_layout_.is_at_line_start()) hidden_layout_.Break();
    return;
  }
  if (is_end_tag_) {
    open_.End(tag_.name);
    return PartText();
  }
  tag_.style = StyleOfTag();
  const bool is_html = open_.Start(tag_);
  PartText();
  const auto raw = std::ranges::find(kRawElements, tag_.name, &RawElement::name);
  if (!is_html || raw == std::end(kRawElements)) return;
  raw_ = &*raw;
  word_.clear();
  script_ = Script::kPlain;
  state_ = tag_.name == "script" ? &Reader::InScript : &Reader::InRawText;
}

Style Reader::StyleOfTag() {
  if (!is_hidden_ && !has_other_styles_ && sheet_.is_empty() && tag_.name != "a") return tag_.style;
  Style style = hints_;
  if (tag_.name == "a") style.SayColor(Style::kColor, kLinkColor);
  if (is_hidden_) style.Say(Style::kDisplayed, false);
  if (!sheet_.is_empty()) {
    Style name_style;
    sheet_.Apply("*", &name_style);
    sheet_.Apply(tag_.name, &name_style);
    if (sheet_.has_paths()) {
      marks_.styles = {style, name_style, class_style_, id_style_, tag_.style};
      tag_.place = std::make_shared<StyleSheet::Place>(StyleSheet::Place{.marks = marks_});
    }
    style.Add(name_style);
    style.Add(class_style_);
    style.Add(id_style_);
  }
  style.Add(tag_.style);
  return style;
}

void Reader::PartText() {
  using Border = OpenElements::Border;
  const auto part = [](Layout& layout, Border border) {
    if (border == Border::kLine) layout.StartLine();
    if (border == Border::kBox || border == Border::kCell) layout.AddBlank();
  };
  if (!wants_text_) return;
  const OpenElements::Borders borders = open_.TakeBorders();
  if (borders.seen == Border::kLine)
    beside_ = Border::kNone;
  else if (borders.seen == Border::kCell || beside_ != Border::kNone || !layout_.has_blank())
    beside_ = std::max(beside_, borders.seen);
  part(layout_, borders.seen);
  part(hidden_layout_, borders.hidden);
  hidden_border_ = std::max(hidden_border_, borders.hidden);
}

void Reader::Show(Text text) {
  if (text.empty() || !wants_text_) return;
  const Look& look = open_.LookOfText();
  if (!look.is_seen) return ShowHidden(text, look.is_preformatted);
  if (look.is_backwards != is_backwards_) {
    is_backwards_ = look.is_backwards;
    layout_.Add(is_backwards_ ? u"\u202E" : u"\u202C", false);
  }
  if (beside_ != OpenElements::Border::kNone && !std::ranges::all_of(text, IsBlank)) ReadOtherWay(text);
  layout_.Add(text, look.is_preformatted);
  hidden_border_ = {};
  if (!hidden_layout_.is_at_line_start()) ShowBehindHidden(text);
}

// What is seen has one reading of the two pieces, and what is hidden the other.
void Reader::ReadOtherWay(Text text) {
  const bool is_gap = std::exchange(beside_, OpenElements::Border::kNone) == OpenElements::Border::kGap;
  KeepLineSoFar();
  if (!is_gap) SkipSpace(text);
  if (line_so_far_.empty() || !IsLetter(line_so_far_.back()) || !IsLetter(text.front())) return;
  // "Name" and "Price" in a table are two words.
  if (!is_gap && IsSmall(line_so_far_.back()) && !IsSmall(text.front())) return;
  if (hidden_layout_.is_at_line_start()) BeginHiddenLine();
  hidden_layout_.SetBlank(is_gap);
  behind_hidden_ = 0;
}

void Reader::ShowHidden(Text text, bool is_preformatted) {
  using Border = OpenElements::Border;
  if (hidden_layout_.is_at_line_start() && !layout_.is_at_line_start() && hidden_border_ != Border::kLine) {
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

// Up to the end of a word.
void Reader::ShowBehindHidden(Text text) {
  const size_t enough = std::min(kAroundHidden - std::min(behind_hidden_, kAroundHidden), text.size());
  const auto end = std::find_if(text.begin() + enough, text.end(), IsBlank);
  hidden_layout_.Add({text.begin(), end});
  behind_hidden_ += text.size();
  if (end != text.end()) hidden_layout_.StartLine();
}

void Reader::ShowElsewhere(Text line) {
  if (line = text::Trim(line); !line.empty()) (elsewhere_ += line) += u"\r\n";
  if (elsewhere_.empty() || !hidden_layout_.is_at_line_start()) return;
  hidden_layout_.Add(std::exchange(elsewhere_, {}), true);
  hidden_layout_.StartLine();
}

void Reader::KeepLineSoFar() {
  const Text added = Text(content_.text).substr(kept_);
  kept_ = content_.text.size();
  line_so_far_ += added.substr(added.size() - std::min(added.size(), kAroundHidden));
  line_so_far_.erase(0, line_so_far_.size() - std::min(line_so_far_.size(), kAroundHidden));
}

void Reader::AfterExclamationMark(Text& rest) {
  constexpr Text kComment = u"--", kCharacterData = u"[CDATA[";
  const Text start = open_.is_in_foreign() && (word_ + rest.front()).starts_with(u'[') ? kCharacterData : kComment;
  if (rest.front() != start[word_.size()]) {
    state_ = &Reader::InDeclaration;
    return;
  }
  word_ += TakeOne(rest);
  if (word_ == kComment) {
    comment_ = Comment::kStart;
    state_ = &Reader::InComment;
  } else if (word_ == kCharacterData) {
    word_.clear();
    state_ = &Reader::InCharacterData;
  }
}

// A comment ends with "-->" or "--!>"; "<!-->" and "<!--->" are whole ones.
void Reader::InComment(Text& rest) {
  const Text before = rest;
  if (comment_ == Comment::kText) SkipTo(rest, '-');
  const char16_t c = rest.empty() ? u'\0' : TakeOne(rest);
  const bool may_be_for_outlook = comment_text_.empty() ? comment_ == Comment::kStart && c == '[' : true;
  if (may_be_for_outlook) comment_text_ += before.substr(0, before.size() - rest.size());
  if (c == 0) return;
  if (c == '>' && comment_ != Comment::kDash && comment_ != Comment::kText)
    EndComment();
  else if (c == '!' && comment_ == Comment::kDashes)
    comment_ = Comment::kDashesAndMark;
  else if (c != '-')
    comment_ = Comment::kText;
  else if (comment_ == Comment::kStart)
    comment_ = Comment::kStartAndDash;
  else if (comment_ == Comment::kText || comment_ == Comment::kDashesAndMark)
    comment_ = Comment::kDash;
  else
    comment_ = Comment::kDashes;
}

// <!--[if mso]>...<![endif]-->
void Reader::EndComment() {
  state_ = &Reader::InText;
  std::u16string comment = std::exchange(comment_text_, {});
  if (found_) return;
  comment.erase(std::min(comment.rfind(u"--"), comment.size()));
  const size_t start = comment.find(u"]>");
  const Text condition = Text(comment).substr(0, start);
  if (start == comment.npos || condition.find(u"mso") == condition.npos || condition.find(u'!') != condition.npos)
    return;
  ShowPageWithin(Text(comment).substr(start + 2));
}

// Not all mail programs show it. One in Base64 is smaller than the one around it, which limits their depth by itself.
void Reader::ShowPageWithin(Text page) {
  const int depth = depth_ + (page.size() > value_.size() / 4 * 3);
  if (depth > kDeepestPage) return ShowElsewhere(page);
  Content shown;
  Reader reader(&shown, wants_text_ ? StylesIn(page) : StyleSheet(), wants_links_, wants_text_);
  reader.depth_ = depth;
  reader.Read(page);
  reader.Finish();
  std::ranges::move(shown.links, std::back_inserter(content_.links));
  ShowElsewhere(shown.text);
  ShowElsewhere(shown.hidden);
}

void Reader::InDeclaration(Text& rest) {
  if (!SkipTo(rest, '>')) return;
  TakeOne(rest);
  state_ = &Reader::InText;
}

// Up to "]]>".
void Reader::InCharacterData(Text& rest) {
  constexpr Text kEnd = u"]]";
  if (word_.empty()) Show(TakeUntil(rest, [](char16_t c) { return c == ']'; }));
  if (rest.empty()) return;
  if (word_ == kEnd && rest.front() == '>') {
    TakeOne(rest);
    state_ = &Reader::InText;
  } else if (rest.front() != ']') {
    Show(std::exchange(word_, {}));
  } else if (word_ == kEnd) {
    Show({&rest.front(), 1});
    TakeOne(rest);
  } else {
    word_ += TakeOne(rest);
  }
}

void Reader::InRawText(Text& rest) {
  if (word_.empty()) {
    const Text text = TakeUntil(rest, [this](char16_t c) { return c == '<' || (c == '&' && raw_->has_references); });
    ShowRaw(text);
    if (rest.empty()) return;
    if (TakeOne(rest) == '<') {
      word_ = u"<";
    } else {
      reference_.Begin(Reference::Place::kText);
      state_ = &Reader::InReference;
    }
  } else if (word_ == raw_->end && EndsName(rest.front())) {
    EndStyle();
    BeginTag(true);
    tag_.name = raw_->name;
    word_.clear();
    state_ = &Reader::BeforeAttribute;
  } else if (word_.size() < raw_->end.size() && text::ToLowerAscii(rest.front()) == raw_->end[word_.size()]) {
    word_ += text::ToLowerAscii(TakeOne(rest));
  } else {
    ShowRaw(word_);
    word_.clear();
  }
}

void Reader::ShowRaw(Text text) {
  if (raw_->is_shown) Show(text);
  if (raw_->name == "style" && (wants_text_ || found_)) rules_ += text;
}

void Reader::EndStyle() {
  if (!raw_ || raw_->name != "style") return;
  if (!found_)
    ShowElsewhere(WrittenBy(rules_));
  else if (are_rules_read_ && !open_.IsInTemplate())
    found_->Read(rules_);
  rules_.clear();
}

// A script may hide in a comment, and then hold another one, whose end is not its own.
void Reader::InScript(Text& rest) {
  constexpr Text kComment = u"<!--", kScript = u"<script", kEnd = u"</script";
  if (script_ == Script::kPlain && word_.empty() && !SkipTo(rest, '<')) return;
  const char16_t c = text::ToLowerAscii(rest.front());
  if (word_ == kEnd && EndsName(c)) {
    if (script_ != Script::kInScriptOfComment) return InRawText(rest);
    script_ = Script::kInComment;
  } else if (word_ == kScript && EndsName(c) && script_ == Script::kInComment) {
    script_ = Script::kInScriptOfComment;
  }
  TakeOne(rest);
  if (c == '>' && dashes_ >= 2) script_ = Script::kPlain;
  dashes_ = c == '-' ? dashes_ + 1 : 0;
  if (c == '<') word_.clear();
  word_ += c;
  if (word_ == kComment && script_ == Script::kPlain) {
    script_ = Script::kInComment;
    dashes_ = 2;
  }
  const auto begins = [&](Text whole) { return whole.starts_with(word_); };
  if (!begins(kComment) && !begins(kScript) && !begins(kEnd)) word_.clear();
}

}  // namespace html
