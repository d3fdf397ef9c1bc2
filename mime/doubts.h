// Why mail programs may read a mail differently from each other. No reading is right then: what a program shows, the
// next one takes for something else.
#pragma once

#include "platform/text/types.h"

namespace mime {

enum Doubt : DWORD {
  kNoEmptyLine = 1,      // between the header and a text or the first delimiter line; mail servers put one there
  kLineAmongFields = 2,  // that is none, and behind which fields of weight follow
  kRepeatedField = 4,    // of weight, with another value
  kOddEncoding = 8,      // a transfer encoding with something behind it, or far behind its field's name
  kOddBoundary = 16,     // that is named twice, written in an odd way or never found
  kOddDelimiter = 32,    // a line that begins as a delimiter and goes on
  kTextBehindEnd = 64,   // of a body in Base64, as mailing lists put their footer there: some decode that, too
};

}  // namespace mime
