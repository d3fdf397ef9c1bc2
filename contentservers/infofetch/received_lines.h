// The Received lines of a message.
#pragma once

#include <string>
#include <string_view>

#include "platform/com/interfaces.h"

namespace infofetch {

// In small letters and the newest first, each with its CR LF. The result is that of the last read; a failed one leaves
// `lines` alone.
HRESULT ReadReceivedLines(IStream* message, std::string* lines);

// The first of these lines, without its CR LF; only a folded one has some inside.
std::string_view TakeReceivedLine(std::string_view* lines);

}  // namespace infofetch
