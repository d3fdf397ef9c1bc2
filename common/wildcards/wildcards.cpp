#include "common/wildcards/wildcards.h"

namespace {

// One after the other: a star behind a backslash repeats it.
std::u16string ToPattern(std::u16string_view entry) {
  constexpr std::u16string_view kEscaped = u".+/\\()][}{#";
  std::u16string pattern;
  for (const char16_t c : entry) {
    const bool follows_backslash = pattern.ends_with(u'\\');
    if (kEscaped.find(c) != kEscaped.npos) {
      pattern.append({u'\\', c});
    } else if (c == u'*' && !follows_backslash) {
      pattern.append(u".*");
    } else {
      pattern.push_back(c == u'?' && !follows_backslash ? u'.' : c);
    }
  }
  return pattern + u'$';
}

}  // namespace

void AddWildcardPattern(std::u16string_view entry, ExclusionGroup* group) {
  if (entry.empty()) return;
  try {
    group->patterns.emplace_back(ToPattern(entry), text::Regex::kIgnoreCase | text::Regex::kDotMatchesLineBreaks);
  } catch (const text::BadPattern&) {
  }
}

bool MatchAnyPattern(const ExclusionGroup& group, std::u16string_view text) {
  return std::any_of(group.patterns.begin(), group.patterns.end(), [&](const text::Regex& pattern) {
    try {
      return pattern.Search(text);
    } catch (const text::TooComplex&) {
      return false;
    }
  });
}

std::u16string EscapeSqlText(std::u16string_view text) {
  std::u16string escaped;
  for (const char16_t c : text) escaped.append(c == u'"' || c == u'%' || c == u'\'' ? 2 : 1, c);
  return escaped;
}
