// The process in which the filters work, and the processor time that one has taken.
#pragma once

#include <time.h>

#include "platform/testing/processes.h"

namespace suite_testing {

inline double ProcessorMilliseconds(pid_t process) {
  clockid_t clock;
  timespec time = {};
  if (clock_getcpuclockid(process, &clock) == 0) clock_gettime(clock, &time);
  return double(time.tv_sec) * 1e3 + double(time.tv_nsec) / 1e6;
}

inline pid_t ScanHost(const std::string& folder) {
  for (const pid_t process : testing_support::ProcessesOf(folder)) {
    const std::string command = sys::ReadWholeFile("/proc/" + std::to_string(process) + "/cmdline").value_or("");
    if (command.find("scanhost") != command.npos) return process;
  }
  throw std::runtime_error("no scan host runs");
}

}  // namespace suite_testing
