// Writes the entity tree as a mail. The text is made anew from the tree; only bodies stay byte for byte what they were.
#pragma once

#include "mime/entity.h"

namespace mime {

// Every entity with its header, multipart delimiters, and its body in the encoding that its header names.
void SaveMime(CMimeEntity& root, IStream* stream, bool dot_stuffing);

// One plain text: the header, the text bodies as they are, every other body as a uuencoded file.
void SavePlain(CMimeEntity& root, IStream* stream, bool dot_stuffing);

}  // namespace mime
