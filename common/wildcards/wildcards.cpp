/*
 * Matches values, such as mail addresses, against a list of wildcard entries, ignoring case.
 * AddPattern sorts each entry into the simplest form that can hold it: a plain ending, a glob or a
 * regular expression. IsMatch folds the value once and tries the forms in that order until one
 * hits. A plain entry has to match at the end of the value but may begin anywhere in it.
 */
#include "common/wildcards/wildcards.h"

#include <algorithm>

#include "platform/system/trace.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"
#include "platform/text/escape.h"
#include "platform/text/format.h"
#include "platform/text/glob.h"

namespace {

// One after the other: a star behind a backslash repeats it.
std::u16string ToPattern(std::u16string_view entry) {
  // The characters ^, $ and | are not in this set and keep their meaning in an expression. *.org
  // becomes .*\.org$.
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

template <class... T>
void CPatternMatcher::Trace(const char16_t* format, const T&... values) const {
  if (tracing_ == Tracing::kOn && sys::IsTracing()) sys::Trace(text::Format(format, values...));
}

void CPatternMatcher::AddPattern(std::u16string_view entry) {
  // Counted for empty and bad entries too, so that the index in a trace is the entry's place in
  // the list.
  const size_t index = entries_++;
  if (entry.empty()) return;
  Trace(u"[CPatternMatcher::AddPattern] %s", ToPattern(entry));
  const std::u16string folded = text::FoldCase(entry);
  // Leading stars add nothing to an ending: *@x.org is kept as @x.org, and a lone * as the empty
  // ending, which fits every value.
  const std::u16string ending = folded.substr(std::min(folded.find_first_not_of(u'*'), folded.size()));
  if (ending.find_first_of(u"*?^$|") == ending.npos) {
    ending_sizes_.insert(ending.size());
    endings_.insert(ending);
    return;
  }
  // As an expression, "*@*.org" would keep the filters busy for minutes with one mail's long addresses.
  const std::u16string glob = folded.starts_with(u'^') ? folded.substr(1) : u'*' + folded;
  // The star in front stands for the open start: a*.org becomes *a*.org, while ^a*.org becomes
  // a*.org. What still holds an operator or a backslash needs an expression.
  if (glob.find_first_of(u"^$|\\") == glob.npos) return globs_.push_back(glob);
  try {
    // A line break in an address is not its end.
    expressions_.push_back({text::Regex(u"(?-m)" + ToPattern(folded), text::Regex::kDotMatchesLineBreaks), index});
  } catch (const text::BadPattern& error) {
    Trace(u"[CPatternMatcher::AddPattern] %S", error.what());
  }
}

bool CPatternMatcher::IsMatch(std::u16string_view value) const {
  Trace(u"[CPAtternMatcher::IsMatch] Matching [%s] ...", value);
  if (entries_ == 0) return false;
  const std::u16string folded = text::FoldCase(value);
  return HasKnownEnding(folded) ||
         std::ranges::any_of(globs_, [&](const std::u16string& glob) { return text::MatchesGlob(folded, glob); }) ||
         std::ranges::any_of(expressions_, [&](const Expression& expression) { return Finds(expression, folded); });
}

bool CPatternMatcher::HasKnownEnding(std::u16string_view folded) const {
  // One lookup for each stored size replaces a comparison with each ending. Sizes above the
  // value's own are left out, which keeps the subtraction from going below zero.
  return std::any_of(ending_sizes_.begin(), ending_sizes_.upper_bound(folded.size()),
                     [&](size_t size) { return endings_.contains(folded.substr(folded.size() - size)); });
}

bool CPatternMatcher::Finds(const Expression& expression, std::u16string_view folded) const {
  try {
    return expression.pattern.Search(folded);
  } catch (const text::TooComplex&) {
    Trace(u"[CPAtternMatcher::IsMatch] Exception ...");
    Trace(u"[CPAtternMatcher::IsMatch] value [%s]", folded);
    Trace(u"[CPAtternMatcher::IsMatch] entryindex [%d]", expression.index);
    // Counts as no match, and IsMatch goes on with the next expression.
    return false;
  }
}

std::u16string PlainEntry(std::u16string_view entry) {
  const bool is_address = entry.find(u'@') != entry.npos;
  const std::u16string plain = is_address ? text::Address(entry).text() : text::Domain(entry).text();
  // An entry that yields no address or domain is kept as it stands.
  return plain.empty() ? std::u16string(entry) : plain;
}

std::u16string EntryKey(std::u16string_view entry) {
  return text::FoldCase(PlainEntry(entry));
}

std::u16string EscapeSqlText(std::u16string_view text) {
  return text::Doubled(text, u"\"%'");
}
