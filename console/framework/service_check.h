// Tells the person, when the console opens, which of the suite's services do not run.
#pragma once

#include <vector>

namespace console {

// Each finding is logged, and is a notice. Those that follow from a stopped mail server are only logged.
void CheckServices();

// For a service that only one node needs: which of the two texts apply to it. Each finding is logged.
std::vector<int> FindingsOn(const char16_t* service, int disabled, int stopped);

}  // namespace console
