// The processes of the installation, and whether one of them grows.
#pragma once

#include <sys/types.h>

#include <array>
#include <map>
#include <string>
#include <vector>

namespace suite_testing {

using Process = std::pair<std::string, pid_t>;  // with the name of its program
std::vector<Process> RunningPrograms();

class ProcessWatch {
 public:
  void Sample();

  // Compares the first third of each process's samples with the last, and prints a line for it. False when one has
  // grown, or none has lasted: a process that was replaced meanwhile is left out.
  bool Report() const;

 private:
  using Usage = std::array<long, 3>;  // kilobytes of its own memory, descriptors, threads

  size_t rounds_ = 0;
  std::map<Process, std::vector<Usage>> samples_;
};

}  // namespace suite_testing
