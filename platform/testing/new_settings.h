// What setup gives a new installation, for the installation of a test.
#pragma once

#include <string>

namespace testing_support {

// Copies registrykey.ini, the registry, the databases, Data and the scoring rules, and names `folder` in them as the
// installation's place. There are none until the build's target "installation" has made them.
void TakeNewSettings(const std::string& folder);

}  // namespace testing_support
