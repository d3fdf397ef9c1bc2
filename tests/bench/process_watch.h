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

  // Prints a line for each process. False when one goes on growing, or none has lasted: a process that was replaced
  // meanwhile is left out. A pool that fills grows too, but comes to an end.
  bool Report() const;

 private:
  using Usage = std::array<long, 3>;  // kilobytes of its own memory, descriptors, threads

  size_t rounds_ = 0;
  std::map<Process, std::vector<Usage>> samples_;
};

}  // namespace suite_testing
