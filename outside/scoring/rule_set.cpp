#include "outside/scoring/rule_set.h"

#include "outside/scoring/failure.h"
#include "platform/text/convert.h"
#include "platform/text/plain_letters.h"

namespace scoring {
namespace {

// For each search. Most of it is for the states of the automaton, which are made as mail needs them; when it is used up
// they are made anew.
constexpr int64_t kMemory = 16 << 20;
constexpr std::string_view kAnchorsAtLines = "(?m)";

constexpr size_t kStretch = 20'000;  // of a text

// The place that stands for all of its kind: words, the sender, or the page with its links.
constexpr std::array<Place, kPlaceCount> kKinds = {kHeader, kText, kText, kHtml, kHtml, kHeader, kHeader, kHtml};

// An automaton makes its states while mail waits, one for each set of phrases that may have begun. Several small ones
// need fewer. But each goes over the whole place, and some are long.
constexpr size_t SearchesOf(size_t place) {
  return place == kText ? 6 : place == kSubject || place == kLinks ? 5 : 1;
}

// By case or alphabet.
bool TellsLettersApart(std::string_view pattern) {
  return pattern.find("(?-i") != pattern.npos || pattern.find("\\p") != pattern.npos;
}

// How often a group of characters occurs, as a rule does that looks at what words are made of.
bool Counts(std::string_view pattern) {
  return pattern.find("){") != pattern.npos;
}

// Between two words of a phrase may stand any signs, "click - here", but no text in another alphabet. They are not
// counted: each gap is a part of the automaton, and thousands of rules have to fit.
std::string WithAnyGaps(std::string_view pattern) {
  constexpr std::string_view kGap = R"((?:[ -/:-@[-^`{-~\x{A0}-\x{BF}\x{2000}-\x{206F}\x{20A0}-\x{20CF})"
                                    R"(\x{2190}-\x{2BFF}\x{3000}-\x{303F}\x{1F000}-\x{1FAFF}]+))";
  std::string all;
  bool is_in_class = false;
  for (size_t at = 0; at < pattern.size(); ++at) {
    const char c = pattern[at];
    if (c == ' ' && !is_in_class) {
      all += kGap;
      continue;
    }
    all += c;
    if (c == '\\' && at + 1 < pattern.size()) all += pattern[++at];
    if (c == '[') is_in_class = true;
    if (c == ']') is_in_class = false;
  }
  return all;
}

// The text has no accents, so that nobody can hide a word behind some.
std::string PatternOf(const Rule& rule) {
  if (rule.place != kText) return rule.pattern;
  const std::u16string wide = text::FromUtf8(rule.pattern);
  if (text::ToUtf8(wide) != rule.pattern) return rule.pattern;  // it may be no UTF-8 at all
  std::u16string room;
  return WithAnyGaps(text::ToUtf8(text::WithoutAccents(wide, &room)));
}

RE2::Options PatternOptions() {
  RE2::Options options(RE2::Quiet);
  options.set_case_sensitive(false);
  options.set_max_mem(kMemory);
  return options;
}

}  // namespace

LONGLONG PointsOf(std::span<const Rule* const> rules) {
  struct Kind {
    LONGLONG points = 0, limit = 0;
  };
  std::array<Kind, kPlaceCount> kinds;
  LONGLONG all = 0;
  for (const Rule* const rule : rules) {
    if (rule->limit == 0 && rule->weight > 0) {
      all += rule->weight;
      continue;
    }
    Kind& kind = kinds[kKinds[rule->place]];
    kind.points += rule->limit > 0 ? std::min(rule->weight, rule->limit) : rule->weight;
    kind.limit = std::max<LONGLONG>(kind.limit, rule->limit);
  }
  for (const auto& [points, limit] : kinds) all += points > limit ? limit + (points - limit) / 3 : points;
  return all;
}

RuleSet::Search::Search() : patterns(PatternOptions(), RE2::UNANCHORED) {}

// Rules that tell letters apart have a search for themselves: to all others an "a" is an "A", and that halves their
// states. So have those that count, for each number needs states of its own for all phrases that may have begun.
RuleSet::Search& RuleSet::SearchFor(const Rule& rule) {
  std::vector<Search>& searches = searches_[rule.place];
  if (searches.size() == 1 || TellsLettersApart(rule.pattern)) return searches[0];
  if (Counts(rule.pattern)) return searches[1];
  return *std::ranges::min_element(std::span(searches).subspan(2), {},
                                   [](const Search& search) { return search.rules.size(); });
}

RuleSet::RuleSet(std::span<const RuleFile> files) {
  for (size_t place = 0; place < kPlaceCount; ++place) searches_[place] = std::vector<Search>(SearchesOf(place));
  for (const RuleFile& file : files) {
    for (const Rule& rule : file.rules) {
      Search& search = SearchFor(rule);
      std::string error;
      if (search.patterns.Add(std::string(kAnchorsAtLines) + PatternOf(rule), &error) < 0) {
        RefuseLine(file.path, rule.line, error.substr(0, error.find(": " + std::string(kAnchorsAtLines))));
      }
      search.rules.push_back(rule);
    }
  }
  for (size_t place = 0; place < kPlaceCount; ++place) {
    for (Search& search : searches_[place]) {
      if (search.rules.empty() || search.patterns.Compile()) continue;
      throw Failure(kBadRules, "The patterns for the place " + std::string(kPlaceNames[place]) + " are too large");
    }
  }
}

void RuleSet::Find(size_t place, std::string_view text, std::vector<const Rule*>* matched) const {
  for (const auto& [rules, patterns] : searches_[place]) {
    if (rules.empty()) continue;
    std::vector<int> found;
    RE2::Set::ErrorInfo error = {RE2::Set::kNoError};
    patterns.Match(text, &found, &error);
    if (error.kind != RE2::Set::kNoError) {
      throw Failure(kNotEnoughMemory, "The search in the place " + std::string(kPlaceNames[place]) + " failed");
    }
    for (const int index : found) matched->push_back(&rules[size_t(index)]);
  }
}

// An honest text, if it is long enough, has words of many rules. So the mail is judged by the worst stretch of it.
std::vector<const Rule*> RuleSet::Match(const Places& places) const {
  std::vector<const Rule*> matched, worst;
  for (size_t place = 0; place < kPlaceCount; ++place) {
    if (place != kText) Find(place, places[place], &matched);
  }
  std::string_view text = places[kText];
  do {
    const std::string_view stretch = text.substr(0, text.find(' ', kStretch));
    std::vector<const Rule*> found;
    Find(kText, stretch, &found);
    if (PointsOf(found) > PointsOf(worst) || worst.empty()) worst = std::move(found);
    text.remove_prefix(stretch.size());
  } while (!text.empty());
  matched.insert(matched.end(), worst.begin(), worst.end());
  std::ranges::sort(matched, {},
                    [](const Rule* rule) { return std::pair(-rule->weight, std::string_view(rule->name)); });
  return matched;
}

}  // namespace scoring
