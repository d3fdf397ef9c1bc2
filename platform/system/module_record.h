// What a library of the suite says about itself: version, exports by ordinal, numbered texts. The build writes one for
// each library; the loader reads it.
#pragma once

#include "platform/text/types.h"

namespace sys {

struct ModuleExport {
  WORD ordinal;
  const char* name;
};
struct ModuleText {
  DWORD id;
  const char* text;
};
struct ModuleRecord {
  WORD version[4];
  const ModuleExport* exports;  // ended by an entry without a name
  const ModuleText* texts;      // ended by an entry without a text
};

}  // namespace sys
