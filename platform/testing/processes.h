// The programs that run for a test's installation.
#pragma once

#include <signal.h>

#include <filesystem>
#include <string>
#include <vector>

#include "platform/system/file.h"
#include "platform/system/service_keeping.h"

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

// By their programs: one that is only just starting does not answer to its name yet.
inline void KillServicesOf(const std::string& installation_folder) {
  for (const std::u16string& service : sys::AutomaticServices()) {
    sys::ServiceConfig config;
    sys::SignalService(service, SIGKILL);
    if (sys::QueryServiceConfig(service, &config) != 0) continue;
    for (const pid_t process : ProcessesOf(installation_folder)) {
      const std::string command = sys::ReadWholeFile("/proc/" + std::to_string(process) + "/cmdline").value_or("");
      if (command.c_str() == config.program) kill(process, SIGKILL);
    }
  }
}

}  // namespace testing_support
