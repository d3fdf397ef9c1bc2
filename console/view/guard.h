// No exception may pass through Qt.
#pragma once

#include <functional>

namespace view {

// Runs what a person has asked for, and tells him when it fails.
void Guard(const std::function<void()>& deed);

}  // namespace view
