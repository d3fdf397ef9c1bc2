// The form of the times in the greylisting database: UTC, "07 03 2011 14:05:09 007".
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/text/date.h"

namespace greylisting {

std::u16string FormatLogTime(text::FileTime utc);
// Nothing for any other text, and for a day or an hour that no calendar has.
std::optional<text::FileTime> ParseLogTime(std::u16string_view text);

// Whole minutes from then to the present. A moment that is still to come counts as long past.
ULONGLONG MinutesSince(text::FileTime utc);

}  // namespace greylisting
