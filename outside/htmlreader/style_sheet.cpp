#include "outside/htmlreader/style_sheet.h"

#include <algorithm>

#include "platform/text/starts.h"

namespace html {
namespace {

using Text = std::u16string_view;

template <class... Signs>
Text TakeUntil(Text& rest, Signs... signs) {
  const Text taken(rest.begin(), std::ranges::find_if(rest, [=](char16_t c) { return ((c == signs) || ...); }));
  rest.remove_prefix(taken.size());
  return taken;
}

// Of "@media (max-width: 600px)" and the like.
bool HoldsOnScreens(Text condition) {
  constexpr Text kOthers[] = {u"max-width", u"max-device", u"print", u"prefers", u"not "};
  return text::StartsNoCaseAscii(condition, u"@media") && std::ranges::none_of(kOthers, [&](Text other) {
           return text::ToLowerAscii(condition).find(other) != Text::npos;
         });
}

void SkipBlock(Text& rest) {
  size_t depth = 0;
  do {
    TakeUntil(rest, u'{', u'}');
    if (rest.empty()) return;
    rest.front() == '{' ? ++depth : --depth;
    rest.remove_prefix(1);
  } while (depth > 0);
}

// The value of such a property may be shown, or be named by one that is.
bool IsWritten(Text property) {
  property = text::Trim(property);
  return property == u"content" || property.starts_with(u"--") || property.starts_with(u"list-style");
}

}  // namespace

void StyleSheet::Read(Text rules) {
  const std::u16string plain = WithoutComments(rules);
  for (Text rest = plain; !rest.empty();) {
    const Text start = text::Trim(TakeUntil(rest, u'{', u'}', u';'));
    if (rest.empty()) return;
    if (rest.front() == '{' && start.starts_with(u'@') && !HoldsOnScreens(start)) {
      SkipBlock(rest);
      continue;
    }
    const bool is_rule = rest.front() == '{' && !start.starts_with(u'@');
    rest.remove_prefix(1);
    if (is_rule) ReadRule(start, ReadStyle(TakeUntil(rest, u'}')));
  }
}

void StyleSheet::ReadRule(Text selectors, const Style& style) {
  if (style == Style()) return;
  while (!selectors.empty()) {
    const Text selector = text::Trim(TakeUntil(selectors, u','));
    selectors.remove_prefix(std::min<size_t>(selectors.size(), 1));
    const Text last = selector.substr(selector.find_last_of(u" >+~") + 1);
    const Text name = last.substr(0, last.find_first_of(u":["));
    const size_t sign = name.find_last_of(u".#");
    Style& known = rules_[Name(name.substr(sign == name.npos ? 0 : sign))];
    if (name.size() == selector.size() && (sign == name.npos || name.find_first_of(u".#") == sign)) {
      known.Add(style);
    } else {
      if (style.color != kUnsaid) known.color = kUnknownColor;
      if (style.background != kUnsaid) known.background = kUnknownColor;
    }
  }
}

std::u16string WrittenBy(Text rules) {
  std::u16string all;
  const std::u16string plain = WithoutComments(rules);
  for (Text rest = plain; !rest.empty();) {
    const Text before = TakeUntil(rest, u':');
    if (!IsWritten(before.substr(before.find_last_of(u"{;}") + 1))) {
      rest.remove_prefix(std::min<size_t>(rest.size(), 1));
      continue;
    }
    if (!all.empty()) all += ' ';
    while (TakeUntil(rest, u'"', u'\'', u';', u'}'), !rest.empty() && rest.front() != ';' && rest.front() != '}') {
      const char16_t quote = rest.front();
      rest.remove_prefix(1);
      all += TakeUntil(rest, quote, u'\n');
      rest.remove_prefix(std::min<size_t>(rest.size(), 1));
    }
  }
  return all;
}

void StyleSheet::Apply(Name selector, Style* style) const {
  const auto rule = rules_.find(selector);
  if (rule != rules_.end()) style->Add(rule->second);
}

}  // namespace html
