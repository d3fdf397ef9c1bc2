#include "outside/scoring/rule_set.h"

#include "outside/scoring/failure.h"

namespace scoring {
namespace {

// For each place. Most of it is for the states of the automaton, which are made as mail needs them; when it is used up
// they are made anew.
constexpr int64_t kMemory = 64 << 20;
constexpr std::string_view kAnchorsAtLines = "(?m)";
constexpr size_t kSecondTextSearch = kPlaceCount;

constexpr Place PlaceOf(size_t search) {
  return search == kSecondTextSearch ? kText : Place(search);
}

RE2::Options PatternOptions() {
  RE2::Options options(RE2::Quiet);
  options.set_case_sensitive(false);
  options.set_max_mem(kMemory);
  return options;
}

}  // namespace

RuleSet::Search::Search() : patterns(PatternOptions(), RE2::UNANCHORED) {}

// A pattern with [a-z]* or the like is half matched almost anywhere in a text. In one search with the phrases, the
// automaton needs each of its states once for every beginning of a phrase, and it makes its states while mail waits.
size_t RuleSet::SearchFor(const Rule& rule) {
  if (rule.place != kText) return rule.place;
  for (const std::string_view repeated : {"]*", "]+", "]{"}) {
    if (rule.pattern.find(repeated) != rule.pattern.npos) return kSecondTextSearch;
  }
  return kText;
}

RuleSet::RuleSet(std::span<const RuleFile> files) {
  for (const RuleFile& file : files) {
    for (const Rule& rule : file.rules) {
      Search& search = searches_[SearchFor(rule)];
      std::string error;
      if (search.patterns.Add(std::string(kAnchorsAtLines) + rule.pattern, &error) < 0) {
        RefuseLine(file.path, rule.line, error.substr(0, error.find(": " + std::string(kAnchorsAtLines))));
      }
      search.rules.push_back(rule);
    }
  }
  for (size_t i = 0; i < searches_.size(); ++i) {
    if (searches_[i].rules.empty() || searches_[i].patterns.Compile()) continue;
    throw Failure(kBadRules, "The patterns for the place " + std::string(kPlaceNames[PlaceOf(i)]) + " are too large");
  }
}

std::vector<const Rule*> RuleSet::Match(const Places& places) const {
  std::vector<const Rule*> matched;
  std::vector<int> found;
  for (size_t i = 0; i < searches_.size(); ++i) {
    const Search& search = searches_[i];
    if (search.rules.empty()) continue;
    RE2::Set::ErrorInfo error = {RE2::Set::kNoError};
    search.patterns.Match(places[PlaceOf(i)], &found, &error);
    if (error.kind != RE2::Set::kNoError) {
      throw Failure(kNotEnoughMemory, "The search in the place " + std::string(kPlaceNames[PlaceOf(i)]) + " failed");
    }
    for (const int index : found) matched.push_back(&search.rules[size_t(index)]);
  }
  std::ranges::sort(matched, {},
                    [](const Rule* rule) { return std::pair(-rule->weight, std::string_view(rule->name)); });
  return matched;
}

}  // namespace scoring
