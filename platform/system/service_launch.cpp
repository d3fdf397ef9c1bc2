#include "platform/system/service_launch.h"

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <map>
#include <mutex>
#include <set>
#include <system_error>

#include "platform/system/error.h"
#include "platform/system/file.h"
#include "platform/system/installation.h"
#include "platform/system/layout.h"
#include "platform/system/service.h"
#include "platform/system/service_keeping.h"

namespace sys {
namespace {

constexpr char kStartVariable[] = "QUILLON_SERVICE_START";  // names the socket's descriptor to the program
constexpr int kStartDescriptor = 3;                         // the first behind standard input, output and error

std::atomic<DWORD> start_time_out = 30000;

struct Launches {
  std::mutex lock;
  std::map<std::string, pid_t> last;  // by command line
  std::set<pid_t> starting;
  bool are_over = false;
};

// It is never destroyed: programs may be launched until the very end of the process.
Launches& OwnLaunches() {
  static Launches& launches = *new Launches;
  return launches;
}

// The service begins as a session of its own, in the installation's folder, with nothing open but the socket.
class Surroundings {
 public:
  explicit Surroundings(const Socket& socket) {
    posix_spawn_file_actions_init(&files_);
    posix_spawn_file_actions_adddup2(&files_, socket.descriptor(), kStartDescriptor);
    posix_spawn_file_actions_addclosefrom_np(&files_, kStartDescriptor + 1);
    posix_spawn_file_actions_addopen(&files_, STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_addopen(&files_, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
    posix_spawn_file_actions_adddup2(&files_, STDOUT_FILENO, STDERR_FILENO);
    posix_spawn_file_actions_addchdir_np(&files_, InstallationFolder().c_str());

    sigset_t none, all;
    sigemptyset(&none);
    sigfillset(&all);
    posix_spawnattr_init(&attributes_);
    posix_spawnattr_setsigmask(&attributes_, &none);
    posix_spawnattr_setsigdefault(&attributes_, &all);
    posix_spawnattr_setflags(&attributes_, POSIX_SPAWN_SETSID | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);

    variables_.push_back(start_variable_.data());
    for (char** variable = environ; *variable; ++variable) variables_.push_back(*variable);
    variables_.push_back(nullptr);
  }
  ~Surroundings() {
    posix_spawn_file_actions_destroy(&files_);
    posix_spawnattr_destroy(&attributes_);
  }
  Surroundings(const Surroundings&) = delete;
  Surroundings& operator=(const Surroundings&) = delete;

  int Spawn(char* const* arguments, pid_t* process) {
    return posix_spawn(process, arguments[0], &files_, &attributes_, arguments, variables_.data());
  }

 private:
  posix_spawn_file_actions_t files_;
  posix_spawnattr_t attributes_;
  std::string start_variable_ = kStartVariable + ("=" + std::to_string(kStartDescriptor));
  std::vector<char*> variables_;
};

struct Started {
  int error;
  pid_t process;
};

// By way of a process that ends at once: the service then isn't the caller's child, who would have to wait for its end.
// That process answers through a pipe of its own, for the service may send its first report earlier.
Started Spawn(std::vector<std::string> arguments, const Socket& service_end) {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return {errno, 0};
  const Socket answer(ends[0]), answering(ends[1]);
  Surroundings surroundings(service_end);
  std::vector<char*> pointers;
  for (std::string& argument : arguments) pointers.push_back(argument.data());
  pointers.push_back(nullptr);

  // It gets none of our threads, so it may call nothing that could need one of their locks: no handlers of fork, and
  // nothing that a sanitizer stands in for.
  const pid_t between = _Fork();
  if (between < 0) return {errno, 0};
  if (between == 0) {
    Started started = {};
    started.error = surroundings.Spawn(pointers.data(), &started.process);
    syscall(SYS_write, answering.descriptor(), &started, sizeof started);
    syscall(SYS_exit_group, 0);
  }
  TEMP_FAILURE_RETRY(waitpid(between, nullptr, 0));
  Started started;
  const ssize_t size = TEMP_FAILURE_RETRY(read(answer.descriptor(), &started, sizeof started));
  return size == sizeof started ? started : Started{EIO, 0};
}

// From its launch until its first report, or until that is given up.
class Start {
 public:
  // Nobody may miss a process that is just being launched.
  Start(const std::string& command_line, std::vector<std::string> arguments, const Socket& service_end) {
    const std::lock_guard hold(OwnLaunches().lock);
    started_ = OwnLaunches().are_over ? Started{ECANCELED, 0} : Spawn(std::move(arguments), service_end);
    if (started_.error != 0) return;
    OwnLaunches().last[command_line] = started_.process;
    OwnLaunches().starting.insert(started_.process);
  }
  // Once launches are over, nobody goes on without the program in the moment that the process has left.
  ~Start() {
    std::unique_lock hold(OwnLaunches().lock);
    OwnLaunches().starting.erase(started_.process);
    if (!OwnLaunches().are_over) return;
    hold.unlock();
    for (;;) pause();
  }
  Start(const Start&) = delete;
  Start& operator=(const Start&) = delete;

  int error() const { return started_.error; }
  pid_t process() const { return started_.process; }

 private:
  Started started_;
};

}  // namespace

std::vector<std::string> SplitCommandLine(const std::string& text) {
  if (FileExists(text)) return {text};  // a path with blanks
  std::vector<std::string> arguments;
  bool inside = false, quoted = false;
  for (const char c : text) {
    if (c == '"') quoted = !quoted;
    const bool separates = c == ' ' && !quoted;
    if (!separates && !inside) arguments.emplace_back();
    inside = !separates;
    if (inside && c != '"') arguments.back() += c;
  }
  return arguments;
}

void SetServiceStartTimeOut(DWORD milliseconds) {
  start_time_out = milliseconds;
}

DWORD LaunchService(const std::string& command_line) {
  std::vector<std::string> arguments = SplitCommandLine(command_line);
  if (arguments.empty()) return ERROR_FILE_NOT_FOUND;
  arguments[0] = PlaceOfCode(arguments[0]);
  int ends[2];
  if (socketpair(AF_UNIX, SOCK_SEQPACKET | SOCK_CLOEXEC, 0, ends) != 0) return ErrorOfErrno(errno);
  const Socket own_end(ends[0]);
  Socket service_end(ends[1]);
  const Start start(command_line, arguments, service_end);
  if (start.error() != 0) return ErrorOfErrno(start.error(), arguments[0]);
  service_end = Socket();  // so that the service's end is noticed

  pollfd first_report = {own_end.descriptor(), POLLIN, 0};
  if (TEMP_FAILURE_RETRY(poll(&first_report, 1, int(start_time_out))) == 0) {
    kill(-start.process(), SIGKILL);
    return ERROR_SERVICE_REQUEST_TIMEOUT;
  }
  DWORD error;
  const bool reported = recv(own_end.descriptor(), &error, sizeof error, 0) == sizeof error;
  return reported ? error : DWORD(ERROR_SERVICE_REQUEST_TIMEOUT);
}

void KillWhatIsStarting() {
  const std::lock_guard hold(OwnLaunches().lock);
  OwnLaunches().are_over = true;
  for (const pid_t process : OwnLaunches().starting) kill(-process, SIGKILL);
}

bool HasRunningLaunches() {
  const std::lock_guard hold(OwnLaunches().lock);
  return std::ranges::any_of(OwnLaunches().last, [](const auto& launch) { return kill(-launch.second, 0) == 0; });
}

bool WasLaunchedHere(pid_t process) {
  const pid_t session = process > 0 ? getsid(process) : -1;
  const std::lock_guard hold(OwnLaunches().lock);
  return std::ranges::any_of(OwnLaunches().last, [&](const auto& launch) { return launch.second == session; });
}

bool WasStartedAsService() {
  return std::getenv(kStartVariable) != nullptr;
}

Starter::Starter() {
  const char* const descriptor = std::getenv(kStartVariable);
  if (!descriptor) return;
  socket_ = Socket(std::atoi(descriptor));
  unsetenv(kStartVariable);
  fcntl(socket_.descriptor(), F_SETFD, FD_CLOEXEC);
}

void Starter::Tell(DWORD error) {
  if (!socket_.is_open()) return;
  send(socket_.descriptor(), &error, sizeof error, MSG_NOSIGNAL);  // nobody may be listening any more
  socket_ = Socket();
}

}  // namespace sys
