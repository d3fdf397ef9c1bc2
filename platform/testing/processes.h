// The programs that run for a test's installation.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "platform/system/file.h"

namespace testing_support {

inline std::vector<pid_t> ProcessesOf(const std::string& installation_folder) {
  const std::string home = "QUILLON_HOME=" + installation_folder + '\0';
  std::vector<pid_t> processes;
  for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
    const std::string variables = sys::ReadWholeFile(entry.path() / "environ").value_or("");
    if (variables.find(home) != variables.npos) processes.push_back(std::stoi(entry.path().filename()));
  }
  return processes;
}

}  // namespace testing_support
