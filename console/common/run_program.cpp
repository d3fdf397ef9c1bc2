/*
 * Starts a program with both its outputs going into an unnamed temporary file, polls until it has
 * ended and then reads the file back. A pipe could fill up and stall the program while nothing
 * reads it; with a file the loop can simply wait and look at `cancelled`.
 */
#include "console/common/run_program.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>

#include "console/common/failure.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/text/convert.h"

namespace console {
namespace {

constexpr useconds_t kLookEvery = 10'000;

[[noreturn]] void Raise(const std::string& program, int error) {
  throw _com_error(E_FAIL, text::FromUtf8(program + ": " + std::strerror(error)));
}

pid_t Start(std::vector<std::string>& arguments, const sys::File& output) {
  std::vector<char*> pointers;
  for (std::string& argument : arguments) pointers.push_back(argument.data());
  pointers.push_back(nullptr);
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, output.descriptor(), STDOUT_FILENO);
  posix_spawn_file_actions_adddup2(&files, output.descriptor(), STDERR_FILENO);
  posix_spawn_file_actions_addopen(&files, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
  // File actions run in their order, so this must come after the dup2 lines, which need the
  // descriptor that it closes.
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  pid_t process = 0;
  const int error = posix_spawn(&process, pointers[0], &files, nullptr, pointers.data(), environ);
  posix_spawn_file_actions_destroy(&files);
  if (error) Raise(arguments[0], error);
  return process;
}

}  // namespace

ProgramEnd RunProgram(std::vector<std::string> arguments, const std::atomic<bool>* cancelled) {
  sys::File output;
  if (!output.OpenUnnamed(sys::TempFolder())) RaiseLastError();
  const pid_t process = Start(arguments, output);
  int status = 0;
  for (pid_t ended; (ended = waitpid(process, &status, WNOHANG)) != process; usleep(kLookEvery)) {
    if (ended < 0) Raise(arguments[0], errno);
    // The loop goes on after the kill, since only waitpid tells the end. SIGKILL is 9, so the exit
    // code is then 128 + 9 = 137.
    if (cancelled && *cancelled) kill(process, SIGKILL);
  }
  ProgramEnd end{WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status),
                 std::string(output.Size().value_or(0), '\0')};
  // The program wrote through duplicates of this descriptor, which share its offset, so reading
  // has to go back to the start first.
  if (!output.Seek(0, SEEK_SET) || !output.Read(end.output.data(), end.output.size())) RaiseLastError();
  return end;
}

}  // namespace console
