// The programs behind ./quillon, at work in a test's installation.
#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <system_error>

#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/layout.h"
#include "platform/system/path.h"
#include "platform/system/registry.h"
#include "platform/system/service_keeping.h"
#include "platform/testing/processes.h"

namespace suite_testing {

// A program that runs beside the test, with its output in a file, or where `output` leads. It is killed at the end of
// its scope, and told to stop when the thread that has started it ends before, as in a test that took too long.
class Program {
 public:
  explicit Program(std::vector<std::string> arguments, int output = -1)
      : output_(sys::JoinPath(sys::InstallationFolder(), "output" + std::to_string(++programs_))) {
    arguments[0] = sys::JoinPath(sys::ProgramFolder(), arguments[0]);
    arguments.insert(arguments.begin(), {"/usr/bin/setpriv", "--pdeathsig", "TERM"});
    std::vector<char*> pointers;
    for (std::string& argument : arguments) pointers.push_back(argument.data());
    pointers.push_back(nullptr);
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, output_.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND,
                                     0600);
    if (output >= 0) posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&files, STDOUT_FILENO, STDERR_FILENO);
    const int error = posix_spawn(&id_, pointers[0], &files, nullptr, pointers.data(), environ);
    posix_spawn_file_actions_destroy(&files);
    if (error) throw std::system_error(error, std::generic_category(), arguments[0]);
  }
  ~Program() { End(SIGKILL); }
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

  pid_t id() const { return id_; }
  std::string Output() const { return sys::ReadWholeFile(output_).value_or(""); }
  // Sends a signal, 0 for none, and waits. What the program ended with; -1 for a signal.
  int End(int signal) {
    if (id_ < 0) return -1;
    if (signal) kill(id_, signal);
    int status = 0;
    waitpid(std::exchange(id_, -1), &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  }

 private:
  static inline std::atomic<int> programs_ = 0;
  const std::string output_;
  pid_t id_ = -1;
};

// ./quillon serve
class Service : public Program {
 public:
  // Returns when it listens, or has ended.
  Service() : Program({"quillon-serve"}) {
    constexpr std::string_view kListens = "Quillon listens at ";
    for (int i = 0; i < 3000 && address_.empty(); ++i) {
      usleep(10'000);
      const std::string output = Output();
      const size_t at = output.find(kListens);
      if (at == output.npos || output.find('\n', at) == output.npos) continue;
      const size_t start = at + kListens.size();
      address_ = output.substr(start, output.find(',', start) - start);
    }
    EXPECT_FALSE(address_.empty()) << Output();
  }
  ~Service() {
    End(SIGKILL);
    testing_support::KillServicesOf(sys::InstallationFolder());
  }
  // On a port that the system chooses.
  static void Set(const char16_t* name, const std::u16string& value) {
    sys::RegKey settings;
    settings.Create(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Smtp");
    settings.SetText(name, value);
  }

  const std::string& address() const { return address_; }

 private:
  std::string address_;
};

}  // namespace suite_testing
