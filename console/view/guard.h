// No exception may pass through Qt.
#pragma once

#include <functional>

namespace view {

// Runs what a person has asked for, and tells him when it fails.
void Guard(const std::function<void()>& deed);

// The same once Qt is through with the click or key, and after the deeds before it. Keys that arrive together would
// otherwise start a deed inside the dialog of the last one, and take away what that is working on.
void Later(std::function<void()> deed);

}  // namespace view
