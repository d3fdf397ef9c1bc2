/*
 * Finds the nearest place at or behind a position that needs a decision. Each kind of place has
 * its own NextPlace or NextMatch, which remembers its last result and searches again when the
 * position has gone past it. Scanner::Next asks those that matter for the form and returns the
 * finding that begins first. As results are kept, a caller must never go back to a smaller
 * position.
 */
#include "contentservers/htmlclean/scanner.h"

#include "platform/text/compare.h"

namespace htmlclean {
namespace {

using text::RegexGroup;
using View = std::u16string_view;

constexpr size_t kNone = View::npos;

// Gives NUL behind the end, so the searches can look ahead without checking the length first.
char16_t At(View text, size_t position) {
  return position < text.size() ? text[position] : u'\0';
}

bool ContinuesWith(View text, size_t position, View lower_part) {
  return text::EqualNoCaseAscii(text.substr(position, lower_part.size()), lower_part);
}

template <class Accept>
size_t FindCharacter(View text, char16_t first, size_t from, Accept accept) {
  size_t at = text.find(first, from);
  while (at != kNone && !accept(at)) at = text.find(first, at + 1);
  return at;
}

size_t FindTagIn(View text, size_t from) {
  return FindCharacter(text, '<', from, [&](size_t at) {
    return text::IsLetter(At(text, at + 1)) || (At(text, at + 1) == '/' && text::IsLetter(At(text, at + 2)));
  });
}
// Text also has its declarations filtered, such as a doctype. In streams these aren't found and
// are copied.
size_t FindTagOrDeclarationIn(View text, size_t from) {
  const auto begins_name = [](char16_t c) { return text::IsLetter(c) || c == '!'; };
  return FindCharacter(text, '<', from, [&](size_t at) {
    return begins_name(At(text, at + 1)) || (At(text, at + 1) == '/' && begins_name(At(text, at + 2)));
  });
}

size_t FindCommentIn(View text, size_t from) {
  return text.find(u"<!--", from);
}
// HTML readers end a comment at "--!>" as well.
size_t FindCommentEndIn(View text, size_t from) {
  return FindCharacter(text, '-', from,
                       [&](size_t at) { return text.substr(at, 3) == u"-->" || text.substr(at, 4) == u"--!>"; });
}

// ISO-2022-JP: an escape sequence to Japanese characters, and one back.
size_t FindJapaneseIn(View text, size_t from) {
  return FindCharacter(text, 0x1B, from, [&](size_t at) {
    return At(text, at + 1) == '$' && (At(text, at + 2) == 'B' || At(text, at + 2) == '@');
  });
}
size_t FindJapaneseEndIn(View text, size_t from) {
  return FindCharacter(text, 0x1B, from, [&](size_t at) {
    return At(text, at + 1) == '(' && View(u"BDJI").find(At(text, at + 2)) != kNone;
  });
}

// The character behind the name is checked so that a longer name, like "stylex", isn't taken for a
// style sheet.
size_t FindStyleIn(View text, size_t from) {
  return FindCharacter(text, '<', from, [&](size_t at) {
    const char16_t behind = At(text, at + 6);
    return ContinuesWith(text, at, u"<style") && (text::IsSpace(behind) || behind == '/' || behind == '>');
  });
}
size_t FindTagEndIn(View text, size_t from) {
  return text.find('>', from);
}
size_t FindStyleEndIn(View text, size_t from) {
  return FindCharacter(text, '<', from, [&](size_t at) { return ContinuesWith(text, at, u"</style>"); });
}

}  // namespace

size_t NextPlace::From(size_t position) {
  // A failed search leaves npos, which is below no position, so it isn't repeated for the rest of
  // the document.
  if (!is_known_ || place_ < position) place_ = search_(text_, position);
  is_known_ = true;
  return place_;
}

RegexGroup NextMatch::From(size_t position) {
  if (!is_known_ || match_.begin < position) {
    text::RegexMatch match;
    match_ = pattern_.get().Search(text_, &match, position) ? match[0] : RegexGroup();
  }
  is_known_ = true;
  return match_;
}

Scanner::Scanner(View html, Form form, const ScrubConfig& config)
    : html_(html),
      form_(form),
      whitelist_(html, config.whitelist),
      ignore_(html, config.ignore),
      tag_(html, form == Form::kText ? FindTagOrDeclarationIn : FindTagIn),
      comment_(html, FindCommentIn),
      comment_end_(html, FindCommentEndIn),
      japanese_(html, FindJapaneseIn),
      japanese_end_(html, FindJapaneseEndIn),
      style_(html, FindStyleIn),
      style_tag_end_(html, FindTagEndIn),
      style_end_(html, FindStyleEndIn) {}

Finding Scanner::Next(size_t position) {
  // With no offer this stands: an empty finding at the end, which makes the caller copy the
  // remaining text.
  Finding first = {Finding::kNothing, html_.size(), html_.size()};
  // Of findings at one place the one that is offered first wins.
  const auto offer = [&](Finding::Kind kind, const RegexGroup& place) {
    // A place without a match must not begin before the end of the document, or it would win here.
    // Being strict, the comparison makes the order of offers count: a comment also looks like a
    // declaration to the tag search, so it has to be offered before the tag.
    if (place.begin < first.begin) first = {kind, place.begin, place.end};
  };
  if (form_ == Form::kText) {
    offer(Finding::kPassing, FindJapaneseText(position));
    offer(Finding::kPassing, FindComment(position));
  } else {
    offer(Finding::kPassing, whitelist_.From(position));
    offer(Finding::kStyleSheet, FindStyleSheet(position));
  }
  offer(Finding::kIgnored, ignore_.From(position));
  const size_t tag = tag_.From(position);
  // A tag at 10 ends at 11, or at 12 with a slash. The character behind the "<" exists, as the
  // search has looked at it.
  if (tag != kNone) offer(Finding::kTag, {tag, tag + 1 + (html_[tag + 1] == '/')});
  return first;
}

RegexGroup Scanner::FindJapaneseText(size_t position) {
  const size_t begin = japanese_.From(position);
  // Both escape sequences have three characters. Without the one back there is no passing text,
  // and tags behind the first are filtered as usual.
  const size_t end = begin == kNone ? kNone : japanese_end_.From(begin + 3);
  return end == kNone ? RegexGroup() : RegexGroup{begin, end + 3};
}

// "<!-->" and "<!--->" are whole comments.
RegexGroup Scanner::FindComment(size_t position) {
  const size_t begin = comment_.From(position);
  if (begin == kNone) return {};
  if (html_.substr(begin + 4, 1) == u">") return {begin, begin + 5};
  if (html_.substr(begin + 4, 2) == u"->") return {begin, begin + 6};
  const size_t end = comment_end_.From(begin + 4);
  // The end found is the first dash, and going on to the ">" covers both ways to close, of three
  // and of four characters. A comment that is never closed is no finding here and is left to the
  // tag search.
  return end == kNone ? RegexGroup() : RegexGroup{begin, html_.find('>', end) + 1};
}

RegexGroup Scanner::FindStyleSheet(size_t position) {
  const size_t begin = style_.From(position);
  const size_t tag_end = begin == kNone ? kNone : style_tag_end_.From(begin);
  // The first ">" ends the opening tag even within quotes. If any of the three places is missing
  // there is no style sheet, and the tag is filtered like others. The 8 below is the length of the
  // closing tag.
  const size_t end = tag_end == kNone ? kNone : style_end_.From(tag_end);
  return end == kNone ? RegexGroup() : RegexGroup{begin, end + 8};
}

}  // namespace htmlclean
