// Whether this account can work in the installation. Its files belong to whoever made them, and to their group.
#pragma once

#include <string>

// Names the first file or folder that this account cannot use, and why; empty when all is well.
std::string FindUnusableFile();
