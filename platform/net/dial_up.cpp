/*
 * Runs the commands of the phone book as child processes and turns the way they end into error
 * numbers. Dialling, hanging up and asking for the status all go through Run, which reads the
 * command line, puts the input into a pipe, and has Spawn start the process and Await watch it.
 * Nothing is remembered between calls: a connection is just the name of its entry, and whether it
 * is active is found out by running its status command.
 */
#include "platform/net/dial_up.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include "platform/system/error.h"
#include "platform/system/ini_file.h"
#include "platform/system/ini_sections.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/system/service_launch.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"

namespace net {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// The stop cuts the remaining time down to time_after_stop. With the default of zero, the command
// is ended as soon as the stop is seen.
struct Command {
  const char* key;
  Clock::duration time;
  Clock::duration time_after_stop = {};
};
constexpr Command kStatus = {"status", 10s};
constexpr Command kDial = {"dial", 2min};
constexpr Command kHangUp = {"hangup", 10s, 1500ms};

constexpr DWORD kExitCodes = 0x20000000;  // a command's failure is this and its exit code
constexpr DWORD kLoginRefused = kExitCodes + 19;
// Just below the exit codes, so that the comparisons with kExitCodes do not take it for one.
constexpr DWORD kNoCommand = kExitCodes - 1;
constexpr int kKilledBySignal = 128;  // and the signal's number, as shells tell it
constexpr useconds_t kLookPeriod = 5000;

constexpr std::pair<DWORD, const char16_t*> kErrorTexts[] = {
    {ERROR_CANNOT_OPEN_PHONEBOOK, u"The phone book cannot be opened."},
    {ERROR_CANNOT_FIND_PHONEBOOK_ENTRY, u"The phone book has no such entry."},
    {ERROR_AUTHENTICATION_FAILURE, u"The login was refused."},
    {ERROR_CANCELLED, u"The command was stopped."},
    {kNoCommand, u"The phone book's entry lacks a command."},
};

std::string PhoneBook() {
  return sys::JoinPath(sys::InstallationFolder(), kPhoneBook);
}

// In a process group of its own, so that its children can be ended with it. Returns a value of errno.
int Spawn(std::vector<std::string> arguments, const sys::Socket& input, pid_t* process) {
  std::vector<char*> pointers;
  // The pointers lead into the strings of arguments, which therefore have to live until the
  // process is spawned.
  for (std::string& argument : arguments) pointers.push_back(argument.data());
  pointers.push_back(nullptr);
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  // The copy on standard input stays open in the new program, although the pipe itself closes on
  // exec. The actions run in this order: closing everything from 3 upwards first would take the
  // pipe away before it is copied.
  posix_spawn_file_actions_adddup2(&files, input.descriptor(), STDIN_FILENO);
  posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP);
  const int error = posix_spawnp(process, pointers[0], &files, &attributes, pointers.data(), environ);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  return error;
}

DWORD Await(pid_t process, const Command& command, sys::Event& stop) {
  Clock::time_point end = Clock::now() + command.time;
  int status = 0;
  // waitpid gives 0 while the process runs, so the loop looks again after each kLookPeriod, here 5
  // ms.
  for (pid_t ended; (ended = waitpid(process, &status, WNOHANG)) != process; usleep(kLookPeriod)) {
    if (ended < 0) return sys::ErrorOfErrno(errno);
    const bool is_stopped = sys::WaitFor(stop, 0);
    // The minimum keeps the first end found: a stop seen at 2 s ends a hang-up at 3.5 s, and later
    // rounds cannot move that on. Nor does the stop lengthen the command's own time.
    if (is_stopped) end = std::min(end, Clock::now() + command.time_after_stop);
    if (Clock::now() < end) continue;
    // A negative number means the process group, which Spawn has given the number of this process,
    // so its children in the group end too.
    kill(-process, SIGKILL);
    // Collects the ended process, which would otherwise remain as a zombie.
    TEMP_FAILURE_RETRY(waitpid(process, nullptr, 0));
    return is_stopped ? DWORD(ERROR_CANCELLED) : DWORD(ERROR_TIMEOUT);
  }
  if (status == 0) return ERROR_SUCCESS;
  // Exit code 19 gives kLoginRefused. An end by SIGKILL, signal 9, counts as 128 + 9 = 137.
  return kExitCodes + (WIFEXITED(status) ? WEXITSTATUS(status) : kKilledBySignal + WTERMSIG(status));
}

DWORD Run(const std::string& entry, const Command& command, sys::Event& stop, std::string_view input = {}) {
  // A missing key counts as an empty command line and ends in kNoCommand.
  const auto arguments = sys::SplitCommandLine(sys::ReadIniValue(PhoneBook(), entry, command.key).value_or(""));
  if (arguments.empty()) return kNoCommand;
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return sys::ErrorOfErrno(errno);
  const sys::Socket reading(ends[0]);
  {
    // Closed at the end of this block, before the process starts. An open writing end here would
    // keep the command from ever seeing the end of its input.
    const sys::Socket writing(ends[1]);
    // Nobody reads the pipe yet, so a blocking write of more than it holds would never return.
    // This way it comes up short and the input is rejected.
    fcntl(ends[1], F_SETFL, O_NONBLOCK);
    if (!input.empty() && write(ends[1], input.data(), input.size()) != ssize_t(input.size())) {
      return ERROR_INVALID_PARAMETER;
    }
  }
  pid_t process;
  if (const int error = Spawn(arguments, reading, &process)) return sys::ErrorOfErrno(error, arguments[0]);
  return Await(process, command, stop);
}

}  // namespace

DWORD RasEnumConnections(sys::Event& stop, std::vector<RasConnection>* active) {
  active->clear();
  // A phone book that cannot be read counts as one without entries, which is a success with no
  // connections.
  for (const std::string& entry : sys::ReadIniSections(PhoneBook()).value_or(std::vector<std::string>())) {
    const DWORD status = RasGetConnectStatus({entry}, stop);
    // Just the stop ends the search, and what was found before it stays in the list. An entry
    // whose status fails otherwise, by a time-out for example, is left out.
    if (status == ERROR_CANCELLED) return status;
    if (status == ERROR_SUCCESS) active->push_back({entry});
  }
  return ERROR_SUCCESS;
}

DWORD RasGetEntryDialParams(const RasDialParams& params) {
  const auto entries = sys::ReadIniSections(PhoneBook());
  if (!entries) return ERROR_CANNOT_OPEN_PHONEBOOK;
  const auto is_named = [&](const std::string& entry) { return text::EqualNoCase(entry, params.entry); };
  return std::ranges::any_of(*entries, is_named) ? DWORD(ERROR_SUCCESS) : DWORD(ERROR_CANNOT_FIND_PHONEBOOK_ENTRY);
}

DWORD RasDial(const RasDialParams& params, sys::Event& stop, std::optional<RasConnection>* connection) {
  if (const DWORD error = RasGetEntryDialParams(params)) return error;
  const std::string login = params.user + '\n' + params.password + '\n';
  // The command reads two lines. A line end inside the user or the password, as in "a\nb", makes
  // three and would shift the password, so it is rejected before there is a connection.
  if (std::ranges::count(login, '\n') != 2) return ERROR_INVALID_PARAMETER;
  *connection = RasConnection{params.entry};
  const DWORD result = Run(params.entry, kDial, stop, login);
  return result == kLoginRefused ? DWORD(ERROR_AUTHENTICATION_FAILURE) : result;
}

DWORD RasHangUp(const RasConnection& connection, sys::Event& stop) {
  return Run(connection.entry, kHangUp, stop);
}

DWORD RasGetConnectStatus(const RasConnection& connection, sys::Event& stop) {
  const DWORD result = Run(connection.entry, kStatus, stop);
  // An exit code other than 0 means that the connection is not active. A time-out, the stop or a
  // missing command says nothing about that and is passed on as it is.
  return result > kExitCodes ? DWORD(ERROR_INVALID_HANDLE) : result;
}

std::u16string RasGetErrorString(DWORD error) {
  if (error > kExitCodes) return text::Format(u"The command has ended with the exit code %lu.", error - kExitCodes);
  for (const auto& [number, text] : kErrorTexts) {
    if (number == error) return text;
  }
  return sys::ErrorText(error);
}

}  // namespace net
