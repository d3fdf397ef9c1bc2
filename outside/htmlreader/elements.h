// What the reader knows of the elements of HTML.
#pragma once

#include "outside/htmlreader/name.h"

namespace html {

enum Trait : std::uint32_t {
  kVoid = 1 << 0,           // holds nothing, and so has no end
  kFormatting = 1 << 1,     // goes on behind the end of the element in which it began
  kSpecial = 1 << 2,        // the end of a plain element around it is passed over in it
  kScope = 1 << 3,          // so is the end of any element around it
  kEndsParagraph = 1 << 4,  // where it begins
  kHeading = 1 << 5,
  kTablePart = 1 << 6,     // text that stands in it directly is shown in front of the table
  kLine = 1 << 7,          // begins and ends a line
  kPreformatted = 1 << 8,  // its white space is shown
  kNeverShown = 1 << 9,
  kLeavesForeign = 1 << 10,  // ends the SVG or MathML around it
  kHasOwnRules = 1 << 11,    // for what else ends where it begins, or whether it begins at all
  kBoundsFormatting = 1 << 12,
  kLimitsTags = 1 << 13  // not all count that stand in it
};

std::uint32_t TraitsOf(Name element);

}  // namespace html
