// Rules, ready to be looked for: all patterns of a place are found in one pass over its text.
#pragma once

#include <re2/set.h>

#include <span>

#include "outside/scoring/places.h"
#include "outside/scoring/rule_file.h"

namespace scoring {

// Any number of threads may use it. What fails throws a Failure.
class RuleSet {
 public:
  explicit RuleSet(std::span<const RuleFile> files);

  // The rules that match, the heaviest first.
  std::vector<const Rule*> Match(const Places& places) const;

 private:
  struct Search {
    Search();
    std::vector<Rule> rules;  // by their index in the set
    RE2::Set patterns;
  };
  Search& SearchFor(const Rule& rule);
  void Find(size_t place, std::string_view text, std::vector<const Rule*>* matched) const;

  std::array<std::vector<Search>, kPlaceCount> searches_;
};

}  // namespace scoring
