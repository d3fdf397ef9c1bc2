#include "outside/htmlreader/tags.h"

#include <algorithm>

#include "outside/htmlreader/reference.h"
#include "platform/text/starts.h"

namespace html {
namespace {

using Text = std::u16string_view;

bool EndsName(char16_t c) {
  return IsBlank(c) || c == '/' || c == '>';
}

template <class Predicate>
Text TakeUntil(Text& rest, Predicate ends) {
  const Text taken(rest.begin(), std::ranges::find_if(rest, ends));
  rest.remove_prefix(taken.size());
  return taken;
}

void SkipSpace(Text& rest) {
  TakeUntil(rest, [](char16_t c) { return !IsBlank(c); });
}

Attribute TakeAttribute(Text& rest) {
  Attribute attribute;
  attribute.name.Append(rest.front());  // whatever it is
  rest.remove_prefix(1);
  for (const char16_t c : TakeUntil(rest, [](char16_t c) { return EndsName(c) || c == '='; })) attribute.name.Append(c);
  SkipSpace(rest);
  if (!rest.starts_with(u'=')) return attribute;
  rest.remove_prefix(1);
  SkipSpace(rest);
  if (rest.starts_with(u'"') || rest.starts_with(u'\'')) {
    const char16_t quote = rest.front();
    rest.remove_prefix(1);
    attribute.written = TakeUntil(rest, [quote](char16_t c) { return c == quote; });
    rest.remove_prefix(std::min<size_t>(rest.size(), 1));
  } else {
    attribute.written = TakeUntil(rest, [](char16_t c) { return IsBlank(c) || c == '>'; });
  }
  return attribute;
}

// Three characters before its end, which is "-->" or "--!>". "<!-->" and "<!--->" are whole ones.
size_t EndOfComment(Text page) {
  constexpr size_t kStart = 4;
  size_t at = kStart - 2;
  while ((at = page.find(u"--", at)) != page.npos) {
    const Text behind = page.substr(at + 2);
    if (behind.starts_with(u'>')) return at;
    if (behind.starts_with(u"!>") && at >= kStart) return at + 1;
    ++at;
  }
  return at;
}

// "</style", and what ends the name.
bool BeginsTag(Text text, Text start) {
  return text.size() > start.size() && EndsName(text[start.size()]) && text::StartsNoCaseAscii(text, start);
}

size_t EndOf(Text end, Text page) {
  for (auto at = page.begin(); (at = std::find(at, page.end(), u'<')) != page.end(); ++at) {
    if (BeginsTag({at, page.end()}, end)) return size_t(at - page.begin());
  }
  return page.npos;
}

// A script may hide in a comment, and then hold another one, whose end is not its own.
size_t EndOfScript(Text page) {
  enum { kPlain, kInComment, kInScriptOfComment } place = kPlain;
  size_t at = 0;
  for (; (at = page.find_first_of(u"<-", at)) != page.npos; ++at) {
    const Text here = page.substr(at);
    if (here.starts_with(u"-->")) {
      place = kPlain;
    } else if (place == kPlain && here.starts_with(u"<!--")) {
      place = kInComment;
      ++at;  // its dashes may end it, too
    } else if (place == kInComment && BeginsTag(here, u"<script")) {
      place = kInScriptOfComment;
    } else if (BeginsTag(here, u"</script")) {
      if (place != kInScriptOfComment) return at;
      place = kInComment;
    }
  }
  return at;
}

}  // namespace

struct PieceReader::Element {
  Name name;
  Text end;
  Piece piece = Piece::kUnseen;
};
constexpr PieceReader::Element PieceReader::kElements[] = {
    {"style", u"</style", Piece::kStyle}, {"script", u"</script"},          {"title", u"</title"},
    {"noframes", u"</noframes"},          {"noembed", u"</noembed"},        {"iframe", u"</iframe"},
    {"xmp", u"</xmp", Piece::kText},      {"plaintext", u"", Piece::kText}, {"textarea", u"</textarea", Piece::kText}};

void PieceReader::BeginElement() {
  const auto known = std::ranges::find(kElements, tag_.name, &Element::name);
  element_ = known == std::end(kElements) ? nullptr : &*known;
}

Piece PieceReader::Take(Text& rest, bool is_in_foreign, bool is_last) {
  constexpr Text kCharacterData = u"<![CDATA[";
  begun_ = Piece::kNone;
  if (element_) return TakeElement(rest, is_last);
  if (is_in_tag_ && !rest.empty()) return TakeTag(rest, is_last);
  text_ = TakeUntil(rest, [](char16_t c) { return c == '<' || c == '&'; });
  if (!text_.empty()) return Piece::kText;
  if (rest.empty()) return Piece::kNone;
  if (rest.front() == '&') return TakeReference(rest, is_last);
  if (rest.starts_with(u"<!--")) {
    const size_t end = EndOfComment(rest);
    return TakeTo(end, 3, rest, is_last, end == rest.npos ? Piece::kUnseen : Piece::kComment);
  }
  if (is_in_foreign && rest.starts_with(kCharacterData)) {
    Text data = rest.substr(kCharacterData.size());
    const Piece piece = TakeTo(data.find(u"]]>"), 3, data, is_last, Piece::kText);
    if (piece != Piece::kNone) rest = data;
    return piece;
  }
  const size_t name = rest.starts_with(u"</") ? 2 : 1;
  if (rest.size() == name && !is_last) return Piece::kNone;
  if (rest.size() > name && text::IsLetter(rest[name])) return TakeTag(rest, is_last);
  const bool is_text = rest.size() == name || (name == 1 && rest[1] != '!' && rest[1] != '?');
  return is_text ? TakeTo(name, 0, rest, true, Piece::kText)
                 : TakeTo(rest.find(u'>'), 1, rest, is_last, Piece::kUnseen);  // <!DOCTYPE html>, <?xml?>, </>
}

// Up to its end, which is a number of characters long.
Piece PieceReader::TakeTo(size_t end, size_t end_size, Text& rest, bool is_last, Piece piece) {
  if (end == rest.npos && !is_last) return begun_ = piece, Piece::kNone;
  text_ = rest.substr(0, end);
  rest.remove_prefix(std::min(text_.size() + end_size, rest.size()));
  return piece;
}

Piece PieceReader::TakeElement(Text& rest, bool is_last) {
  const size_t end = element_->name == "script" ? EndOfScript(rest) : EndOf(element_->end, rest);
  const Piece piece = TakeTo(end, 0, rest, is_last, element_->piece);
  if (piece == Piece::kNone) return piece;
  if (element_->name == "textarea") text_ = WithoutReferences(text_, Place::kText, &plain_);
  element_ = nullptr;
  return piece;
}

Piece PieceReader::TakeReference(Text& rest, bool is_last) {
  constexpr size_t kEnough = 40;  // for a name
  Text left = rest.substr(1);
  text_ = plain_ = html::TakeReference(left, Place::kText);
  if (!is_last && (left.empty() || rest.size() < kEnough)) return Piece::kNone;
  rest = left;
  return Piece::kText;
}

Piece PieceReader::TakeTag(Text& rest, bool is_last) {
  constexpr size_t kMostAttributes = 1000;  // of a part
  Text left = rest;
  tag_.begins = !is_in_tag_;
  if (tag_.begins) {
    tag_.is_end = left.substr(1).starts_with(u'/');
    left.remove_prefix(1 + tag_.is_end);
    tag_.name = Name(TakeUntil(left, EndsName));
    tag_.closes_itself = false;
  }
  tag_.attributes.clear();
  while (!left.empty() && left.front() != '>' && tag_.attributes.size() < kMostAttributes) {
    tag_.closes_itself = left.front() == '/';
    if (EndsName(left.front()))
      left.remove_prefix(1);
    else
      tag_.attributes.push_back(TakeAttribute(left));
  }
  if (left.empty() && !is_last) return begun_ = Piece::kTag, Piece::kNone;
  tag_.ends = left.starts_with(u'>');
  is_in_tag_ = !tag_.ends;
  rest = left.substr(tag_.ends);
  return Piece::kTag;
}

}  // namespace html
