// Reads the lines of a header block and the fields that they hold.
#pragma once

#include <string>
#include <string_view>

#include "mime/entity.h"
#include "mime/stream_io.h"

namespace mime {

// Takes the next line together with its continuation lines. False at the end of the block: an empty line, or a line
// that the end of the input cut off.
bool ReadHeaderLine(CStreamTextReader& reader, std::string& line);

// The field that such a line holds, or null when it is none.
Header ParseHeaderLine(std::string_view line, const CUtils& context);

}  // namespace mime
