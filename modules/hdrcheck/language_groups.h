// The language groups of the table `antispam2_charsets`, for the check and for the console. text::LanguageGroups has
// their code pages.
#pragma once

#include <iterator>

#include "platform/text/types.h"

namespace hdrcheck {

// In the order of their ids, which begin with 1.
inline constexpr const char16_t* kLanguageGroupNames[] = {
    u"Western Europe and United States",
    u"Central Europe",
    u"Baltic",
    u"Greek",
    u"Cyrillic",
    u"Turkish",
    u"Japanese",
    u"Korean",
    u"Traditional Chinese",
    u"Simplified Chinese",
    u"Thai",
    u"Hebrew",
    u"Arabic",
    u"Vietnamese",
    u"Indic",
    u"Georgian",
    u"Armenian",
};

inline const char16_t* LanguageGroupName(DWORD id) {
  return id >= 1 && id <= std::size(kLanguageGroupNames) ? kLanguageGroupNames[id - 1] : u"";
}

}  // namespace hdrcheck
