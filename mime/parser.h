// Reads a raw mail into the entity tree. Malformed structure is absorbed; only reading and storing can fail.
#pragma once

#include "mime/entity.h"

namespace mime {

// True when the root's own header named a multipart type that was followed or a transfer encoding that was undone.
bool ParseMessage(CMimeEntity& root, IStream* stream);

}  // namespace mime
