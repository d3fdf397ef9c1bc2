// Reads a header block into fields.
#pragma once

#include <vector>

#include "mime/entity.h"
#include "mime/stream_io.h"

namespace mime {

// Up to and including the empty line, or to the end of the input. Lines that are no field are dropped.
void ParseHeaders(CStreamTextReader& reader, const Context& context, std::vector<Header>& headers);

// The field that an unfolded line holds, or null.
Header ParseHeaderLine(std::string_view line, const Context& context);

}  // namespace mime
