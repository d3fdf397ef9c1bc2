// The operand of a list's entry says whether its word is a keyword by itself or a term of a condition.
//
// A condition has no brackets. NOT belongs to its own term and AND binds tighter than OR, so "red AND green OR NOT
// blue" holds when red and green both occur, or when blue does not. Joiner and NOT of a first term mean nothing.
#pragma once

#include <span>

#include "platform/text/types.h"

namespace lexmatch {

enum Operand : DWORD {
  kWordIndex = 0xFFFF,   // of whoever stores a list; no concern of a scan
  kFound = 0x10000,      // only in what the walk over a list gives
  kJoiner = 0x0F000000,  // to the term before: none of these bits is OR, any is AND
  kAnd = 0x01000000,
  kLastTerm = 0x10000000,
  kFirstTerm = 0x20000000,
  kNot = 0x40000000,
};

// How many entries from the first one on belong together: 1 for a keyword. A condition ends when it has had as many
// last terms as first ones, or with the list.
constexpr size_t ConditionSize(std::span<const DWORD> operands) {
  size_t size = 0;
  for (std::ptrdiff_t open = 0; size < operands.size() && (size == 0 || open > 0); ++size)
    open += bool(operands[size] & kFirstTerm) - bool(operands[size] & kLastTerm);
  return size;
}

}  // namespace lexmatch
