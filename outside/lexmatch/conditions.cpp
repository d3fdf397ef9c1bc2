/*
 * Sorts the operands of a list into conditions, clauses and terms, and judges them from the
 * entries that occurred. Conditions that can hold without any word are counted beforehand, so a
 * judgement need not visit them. Judge() takes the occurred entries condition by condition, and
 * Holds() takes those of one condition clause by clause; both rely on ascending order, which keeps
 * a group together.
 */
#include "outside/lexmatch/conditions.h"

#include <algorithm>

namespace lexmatch {

Conditions::Conditions(std::span<const DWORD> operands) {
  while (!operands.empty()) {
    const size_t size = ConditionSize(operands), first_clause = needed_.size();
    for (size_t i = 0; i < size; ++i) {
      // The first term opens a clause whatever its operand says, and its NOT is ignored too.
      if (i == 0 || !(operands[i] & kJoiner)) needed_.push_back(0);
      const bool is_negated = i > 0 && (operands[i] & kNot);
      needed_.back() += !is_negated;
      terms_.push_back({Index(free_clauses_.size()), Index(needed_.size() - 1), is_negated});
    }
    // For "red AND green OR NOT blue" the clauses need 2 and 0 terms, which makes one free clause.
    free_clauses_.push_back(Index(std::ranges::count(std::span(needed_).subspan(first_clause), Index{0})));
    free_conditions_ += free_clauses_.back() > 0;
    operands = operands.subspan(size);
  }
}

Judgement Conditions::Judge(std::span<const Index> occurred) const {
  Judgement judgement;
  size_t untouched_free_conditions = free_conditions_;
  while (!occurred.empty()) {
    const std::span<const Index> entries = TakeGroup(occurred, &Term::condition);
    // A condition with an occurred word no longer holds unseen; Holds() decides on it.
    untouched_free_conditions -= free_clauses_[terms_[entries.front()].condition] > 0;
    if (!Holds(entries)) continue;
    judgement.is_hit = true;
    std::ranges::copy_if(entries, std::back_inserter(judgement.marked),
                         [this](Index entry) { return !terms_[entry].is_negated; });
  }
  judgement.is_hit |= untouched_free_conditions > 0;
  return judgement;
}

// The entries must not be empty, since the first one names the group.
std::span<const Index> Conditions::TakeGroup(std::span<const Index>& entries, Index Term::*group) const {
  size_t size = 1;
  while (size < entries.size() && terms_[entries[size]].*group == terms_[entries.front()].*group) ++size;
  return std::exchange(entries, entries.subspan(size)).first(size);
}

bool Conditions::Holds(std::span<const Index> occurred) const {
  Index untouched_free_clauses = free_clauses_[terms_[occurred.front()].condition];
  while (!occurred.empty()) {
    const std::span<const Index> entries = TakeGroup(occurred, &Term::clause);
    const Index needed = needed_[terms_[entries.front()].clause];
    const auto is_negated = [this](Index entry) { return terms_[entry].is_negated; };
    // Entries are distinct, so an equal count means that all terms without NOT occurred. A clause
    // that needs none cannot pass here, as at least one of its negated words occurred.
    if (entries.size() == needed && std::ranges::none_of(entries, is_negated)) return true;
    untouched_free_clauses -= needed == 0;
  }
  return untouched_free_clauses > 0;
}

}  // namespace lexmatch
