// Reads a raw mail into the entity tree. Malformed structure is absorbed; only reading and storing can fail, and a mail
// with far more parts, fields or levels than any honest one has (E_ABORT).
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
