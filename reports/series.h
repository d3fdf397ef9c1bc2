// Lists in the order of their keys: rows grouped by day, and two lists merged into one.
#pragma once

#include <cmath>
#include <vector>

#include "platform/text/date.h"

namespace reports {

// The record into which a row counts; rows come in the order of their dates.
template <class Day>
Day& RecordOfDay(std::vector<Day>* days, text::OleDate date) {
  const text::OleDate day = std::floor(date);
  if (days->empty() || day > days->back().day) days->emplace_back().day = day;
  return days->back();
}

constexpr auto kCompareDays = [](const auto& a, const auto& b) { return a.day <=> b.day; };

// Calls `take` once for each key, in their order, with the record of each list that has it, and else with null.
template <class A, class B, class Compare, class Take>
void Merge(const std::vector<A>& first, const std::vector<B>& second, Compare compare, Take take) {
  auto a = first.begin();
  auto b = second.begin();
  while (a != first.end() || b != second.end()) {
    bool has_a = a != first.end(), has_b = b != second.end();
    if (has_a && has_b) {
      const auto order = compare(*a, *b);
      has_a = order <= 0;
      has_b = order >= 0;
    }
    take(has_a ? &*a++ : nullptr, has_b ? &*b++ : nullptr);
  }
}

}  // namespace reports
