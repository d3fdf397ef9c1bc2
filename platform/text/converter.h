// ICU's converter of a code page, for the sources of this folder.
#pragma once

#include <unicode/ucnv.h>

#include "platform/text/types.h"

namespace text {

// It replaces malformed input and drops a character that is torn off at the end. Null for an unknown page.
icu::LocalUConverterPointer OpenConverter(DWORD code_page);

}  // namespace text
