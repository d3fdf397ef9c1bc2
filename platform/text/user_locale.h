// The locale in which dates and numbers are shown to people.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace text {

PLATFORM_API const std::string& UserLocale();  // "en-US" unless the installation's settings name another

}  // namespace text
