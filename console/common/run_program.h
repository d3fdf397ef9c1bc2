// Runs another program to its end. It blocks: call it on a worker.
#pragma once

#include <atomic>
#include <string>
#include <vector>

namespace console {

struct ProgramEnd {
  int exit_code;       // 128 and its number for a signal
  std::string output;  // both the standard output and the standard error
};

// The first argument is the program's path; no shell sees any of them. The program is killed soon after `cancelled` has
// become true. One that cannot be started is a _com_error.
ProgramEnd RunProgram(std::vector<std::string> arguments, const std::atomic<bool>* cancelled = nullptr);

}  // namespace console
