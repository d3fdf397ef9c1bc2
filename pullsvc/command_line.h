// What the arguments of the program ask for. Without a known word it runs the service.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace pullsvc {

struct CommandLine {
  enum Action { kRun, kInstall, kRemove, kReinstall, kIncompatible, kInvalid };

  Action action = kRun;
  std::vector<std::u16string> dependencies = {};  // services that the installed one needs

  bool operator==(const CommandLine&) const = default;
};

// The arguments, joined by blanks. A word stands behind "-" or "/", in any case, and may go on.
CommandLine ParseCommandLine(std::string_view arguments);

}  // namespace pullsvc
