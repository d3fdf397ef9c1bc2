/*
 * A link's host is cut into cleaned labels, the store is asked for the record of the host and then
 * of each parent domain, and the patterns found are tried on the whole link. The labels from
 * SplitHost feed CollectPatterns, whose pointers feed is_phish. Deciphered records stay in
 * records_ and a pattern is compiled at its first trial, so later links of the same lookup reuse
 * both.
 */
#include "common/blocklist/lookup.h"

#include <re2/re2.h>

#include "common/blocklist/record.h"
#include "platform/net/url.h"
#include "platform/system/trace.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/regex.h"

namespace blocklist {
namespace {

constexpr size_t kLongestHost = 259;
constexpr std::string_view kEscaped = " \"#%&/<>?[\\]^`{|}";

std::string JoinLabels(const BlocklistLookup::Labels& labels, size_t first) {
  std::string host = labels[first];
  for (size_t i = first + 1; i < labels.size(); ++i) host.append(1, '.').append(labels[i]);
  return host;
}

// After an erase the search goes on at the same place, so "(?i)(?i)a" becomes "a".
std::string StripInlineCaseFlag(std::string pattern) {
  constexpr std::string_view kFlag = "(?i)";
  for (size_t at = 0; (at = pattern.find(kFlag, at)) != pattern.npos;) pattern.erase(at, kFlag.size());
  return pattern;
}

// No link can make RE2 slow. What it lacks or reads otherwise than Perl does is left to an engine that tries all ways.
std::function<bool(std::string_view url)> Compile(const std::string& pattern) {
  // Searches the pattern's own text. A backreference such as \1 or a lookahead such as "(?=" sends
  // it to the other engine, even where RE2 would accept it; of the groups that begin with "(?",
  // "(?:" alone may stay.
  static const RE2 kReadOtherwise(R"(\\[1-9<>'`BpPv]|\[[.=]|\(\?[^:])", RE2::Latin1);
  RE2::Options options(RE2::Latin1);
  options.set_dot_nl(true);
  options.set_log_errors(false);
  // Shared, because std::function has to be copyable and an RE2 is not.
  const auto linear = std::make_shared<const RE2>(pattern, options);
  if (linear->ok() && !RE2::PartialMatch(pattern, kReadOtherwise))
    return [linear](std::string_view url) { return RE2::PartialMatch({url.data(), url.size()}, *linear); };
  const text::Regex any(text::NarrowToWide(pattern), text::Regex::kDotMatchesLineBreaks);
  return [any](std::string_view url) { return any.Search(text::NarrowToWide(url)); };
}

}  // namespace

BlocklistLookup::Labels BlocklistLookup::SplitHost(std::string_view url) {
  const std::string_view host = net::SplitUrl(url).host;
  Labels labels(1);
  // Such a host gives the same single empty label as a link without one.
  if (host.size() > kLongestHost) return labels;
  for (const char c : net::UnescapeUrl(host)) {
    if (BYTE(c) < 0x20 || BYTE(c) >= 0x7F) continue;
    if (c == '.') {
      // A dot opens a new label only after a filled one, so "..A.b." ends as "a" and "b".
      if (!labels.back().empty()) labels.emplace_back();
    } else if (kEscaped.find(c) != kEscaped.npos) {
      // A decoded character of this set is escaped again, in lower case: "%2F" becomes "/" and
      // then "%2f".
      labels.back() += text::Format("%%%02x", BYTE(c));
    } else {
      labels.back() += text::ToLowerAscii(c);
    }
  }
  if (labels.size() > 1 && labels.back().empty()) labels.pop_back();
  return labels;
}

BlocklistLookup::Patterns BlocklistLookup::CollectPatterns(const Labels& labels) {
  Patterns patterns;
  // For "a.b.com" this asks for "a.b.com", "b.com" and "com", in that order.
  for (size_t i = 0; i < labels.size(); ++i) {
    const std::string host = JoinLabels(labels, i);
    const std::string_view value = store_.Get(RecordKey(key_string_, host));
    if (value.empty()) continue;
    // A map's nodes never move and a record's vector is filled only when new, so pointers handed
    // out earlier stay valid.
    const auto [record, is_new] = records_.try_emplace(host);
    if (is_new) {
      for (const std::string& text : ReadRecord(key_string_, host, value)) {
        record->second.push_back({StripInlineCaseFlag(text)});
      }
    }
    for (Pattern& pattern : record->second) patterns.push_back(&pattern);
  }
  return patterns;
}

// Stops at the first match, so a bad pattern behind it goes unnoticed. Compiling changes the
// pattern through its pointer: threads must not share the patterns of one lookup without a lock.
bool BlocklistLookup::is_phish(std::string_view url, const Patterns& patterns) {
  return std::ranges::any_of(patterns, [&](Pattern* pattern) {
    try {
      if (!pattern->compiled) pattern->compiled = Compile(pattern->text);
      return pattern->compiled(url);
    } catch (const std::runtime_error&) {
      const std::string failure =
          text::Format("bad_expression exception on pattern [%s] while checking <%s>", pattern->text, url)
              .substr(0, 1023);
      sys::Trace(failure);
      throw LookupFailure(failure);
    }
  });
}

}  // namespace blocklist
