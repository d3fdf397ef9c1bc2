// Rules, ready to be looked for: all patterns of a place are found in one pass over its text.
#pragma once

#include <re2/set.h>

#include <span>

#include "outside/scoring/places.h"
#include "outside/scoring/rule_file.h"

namespace scoring {

// What the rules bring together. Signs of one kind come together in honest mail, too: whoever settles an estate writes
// of all that advance-fee letters have. So no rule with a limit brings more than that, and of what those of one kind
// bring beyond it a third counts: two never bring more than one and a third times the limit.
LONGLONG PointsOf(std::span<const Rule* const> rules);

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
