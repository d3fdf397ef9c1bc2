// Whether this account can work in the installation. Its files belong to whoever made them, and to their group.
#pragma once

#include <string>

#include "platform/system/settings_check.h"

// Names the first file or folder that this account cannot use, and why; empty when all is well. Whoever has locked the
// settings is waited for, so many milliseconds.
std::string FindUnusableFile(DWORD patience = sys::kPatience);
