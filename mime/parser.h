// Reads a raw mail into the entity tree. Malformed structure is absorbed; only reading and storing can fail.
#pragma once

#include "mime/doubts.h"
#include "mime/entity.h"

namespace mime {

struct ParseResult {
  bool followed_root_header = false;  // that named a multipart type or a transfer encoding
  DWORD doubts = 0;                   // bits of Doubt
};
ParseResult ParseMessage(CMimeEntity& root, IStream* stream);

}  // namespace mime
