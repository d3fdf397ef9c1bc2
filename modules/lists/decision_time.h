// When an address came on the blacklist or the whitelist, as their column `decided` has it: a text in UTC, and so a
// later one is greater. It is empty or NULL where nobody knows. The database fills it in for new entries, whoever makes
// them.
#pragma once

#include <string>

#include "platform/system/clock.h"
#include "platform/text/format.h"

namespace lists {

constexpr size_t kDecisionTimeSize = 23;

inline std::u16string DecisionTimeOfNow() {
  const text::DateTime now = text::FromFileTime(sys::Now());
  return text::Format(u"%04d-%02d-%02d %02d:%02d:%02d.%03d", now.year, now.month, now.day, now.hour, now.minute,
                      now.second, now.millisecond);
}

}  // namespace lists
