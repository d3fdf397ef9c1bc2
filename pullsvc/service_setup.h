// The service as the installation knows it. What fails throws a std::runtime_error with the message for the user.
#pragma once

#include <string>
#include <vector>

namespace pullsvc {

bool IsServiceRunning(const std::u16string& name);
// Waits for its end. False when it did not run.
bool StopRunningService(const std::u16string& name);

// With this program, in the place of one that is installed.
void InstallService(const std::u16string& name, const std::vector<std::u16string>& dependencies);
void RemoveService(const std::u16string& name);

}  // namespace pullsvc
