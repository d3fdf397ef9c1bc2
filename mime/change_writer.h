// Writes a loaded mail as it came, but for what was changed since: signatures over the rest still verify.
#pragma once

#include "mime/entity.h"

namespace mime {

// `original` holds the bytes that the root was loaded from, at the same positions.
void WriteChanges(CMimeEntity& root, IStream* original, IStream* stream);

}  // namespace mime
