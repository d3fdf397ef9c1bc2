// Judges the keywords and conditions of a list by the entries whose words occurred, and looks at no other entry.
#pragma once

#include <span>
#include <vector>

#include "outside/lexmatch/automaton.h"
#include "outside/lexmatch/operand.h"

namespace lexmatch {

struct Judgement {
  bool is_hit = false;
  std::vector<Index> marked;  // entries, in ascending order
};

class Conditions {
 public:
  explicit Conditions(std::span<const DWORD> operands);

  // The entries are in ascending order.
  Judgement Judge(std::span<const Index> occurred) const;

 private:
  // A condition holds when one of its clauses does: terms that are joined by AND. A keyword is a condition of one term.
  struct Term {
    Index condition;
    Index clause;
    bool is_negated;
  };

  // Takes the entries of one condition, or of one clause, from the front.
  std::span<const Index> TakeGroup(std::span<const Index>& entries, Index Term::*group) const;
  bool Holds(std::span<const Index> occurred) const;

  std::vector<Term> terms_;
  std::vector<Index> needed_;  // of each clause: its terms without NOT
  // A clause that needs nothing holds until one of its words occurs.
  std::vector<Index> free_clauses_;  // of each condition
  size_t free_conditions_ = 0;       // that have such a clause
};

}  // namespace lexmatch
