// What the product's registry key says about conversions.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace tnefconv {

struct Settings {
  std::string temp_folder;
  std::string archive_folder;  // of the debug archive; empty while it is off
  bool converts_text = true;
  bool generates_text = false;  // for mails that have only an HTML body
  DWORD maximum_bytes = 50 << 20;
};

// What cannot be read keeps its default.
Settings ReadSettings();

}  // namespace tnefconv
