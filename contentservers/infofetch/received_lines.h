// The Received lines of a message.
#pragma once

#include <string>
#include <vector>

#include "platform/com/interfaces.h"

namespace infofetch {

// In small letters and the newest first. The result is that of the last read; a failed one leaves `lines` alone.
HRESULT ReadReceivedLines(IStream* message, std::vector<std::string>* lines);

}  // namespace infofetch
