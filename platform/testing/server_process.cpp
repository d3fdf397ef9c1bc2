/*
 * Runs a program in a temporary folder on a reserved port, and ends it with the object or with the
 * test. ReservedPort keeps the number bound for TCP and UDP while a server shares it. Write, Run
 * and MakeCertificate prepare the folder, then Start launches the server and polls the port until
 * it takes connections. Launch is the one way to start programs, so all of them share the account,
 * the folder and the output file that Fail quotes.
 */
#include "platform/testing/server_process.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <grp.h>
#include <pwd.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <system_error>

#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/testing/loopback.h"

namespace fs = std::filesystem;

namespace testing_support {
namespace {

constexpr char kOutput[] = "output";
constexpr std::chrono::seconds kTimeToStart{60};

// Takes a port that nobody has, and then allows a server to share it. -1 when it is taken.
int Reserve(int type, WORD port) {
  const int descriptor = socket(AF_INET, type | SOCK_CLOEXEC, 0);
  const sockaddr_in address = Loopback(port);
  const int on = 1;
  // The order matters: with SO_REUSEADDR set before the bind, a port that others share could be
  // given out as free.
  if (bind(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0 &&
      setsockopt(descriptor, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) == 0) {
    return descriptor;
  }
  close(descriptor);
  return -1;
}

}  // namespace

ReservedPort::ReservedPort() {
  for (int attempt = 0; attempt < 100; ++attempt) {
    // Port 0 lets the system choose a number for TCP. UDP then has to get the same one; where it
    // is taken, the TCP socket is closed and another number is tried.
    tcp_ = Reserve(SOCK_STREAM, 0);
    sockaddr_in address = {};
    socklen_t size = sizeof address;
    if (getsockname(tcp_, reinterpret_cast<sockaddr*>(&address), &size) != 0) break;
    number_ = ntohs(address.sin_port);
    udp_ = Reserve(SOCK_DGRAM, number_);
    if (ConnectToLoopback(udp_, number_)) return;  // to itself, so that it gets none of the server's datagrams
    close(tcp_);
  }
  throw std::system_error(errno, std::generic_category(), "No free port");
}

ReservedPort::~ReservedPort() {
  close(tcp_);
  close(udp_);
}

ServerProcess::ServerProcess(const std::string& account, int stop_signal)
    : stop_signal_(stop_signal), user_(geteuid()), group_(getegid()) {
  // Only root can change to another account, so in a test without root `account` has no effect.
  if (user_ == 0 && !account.empty()) {
    const passwd* const entry = getpwnam(account.c_str());
    if (!entry) throw std::runtime_error("There is no account " + account);
    user_ = entry->pw_uid;
    group_ = entry->pw_gid;
  }
  folder_ = (fs::temp_directory_path() / "quillon-server-XXXXXX").string();
  if (!mkdtemp(folder_.data()) || chown(folder_.c_str(), user_, group_) != 0) {
    throw std::system_error(errno, std::generic_category(), folder_);
  }
}

ServerProcess::~ServerProcess() {
  // Comes first, so that the server no longer writes into the folder while it is removed.
  Stop();
  std::error_code error;
  fs::remove_all(folder_, error);
  if (error) fprintf(stderr, "%s stays behind: %s\n", folder_.c_str(), error.message().c_str());
}

std::string ServerProcess::Write(const std::string& name, std::string_view content) const {
  const std::string path = sys::JoinPath(folder_, name);
  fs::create_directories(sys::FolderOf(path));
  // The file is made by the test's user, so it is handed to the account the server runs under.
  if (!sys::ReplaceFile(path, content) || chown(path.c_str(), user_, group_) != 0) Fail(path + " cannot be written");
  return path;
}

void ServerProcess::Run(const Command& tool) const {
  // Stays -1 if waitpid fails, which then counts as a failure, as does an end by a signal.
  int status = -1;
  waitpid(Launch(tool), &status, 0);
  if (status != 0) Fail(tool[0] + " failed");
}

void ServerProcess::MakeCertificate(const std::string& name) const {
  Run({"/usr/bin/openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-subj",
       "/CN=Test server", "-addext", "subjectAltName=" + name, "-keyout", "key.pem", "-out", "certificate.pem"});
}

void ServerProcess::Start(const Command& server) {
  server_ = Launch(server);
  const auto end = std::chrono::steady_clock::now() + kTimeToStart;
  while (!TakesConnections(port())) {
    // 0 means that the server still runs. Otherwise it is already reaped, and `server_` is cleared
    // so that Stop does not signal a process id that may by now belong to another program.
    if (waitpid(server_, nullptr, WNOHANG) != 0) {
      server_ = -1;
      Fail(server[0] + " has ended");
    }
    if (std::chrono::steady_clock::now() > end) Fail(server[0] + " does not listen");
    usleep(2000);
  }
}

void ServerProcess::Stop() {
  if (server_ < 0) return;
  kill(server_, stop_signal_);
  // The exchange makes a second Stop do nothing; the wait reaps the process before a new Start.
  waitpid(std::exchange(server_, -1), nullptr, 0);
}

void ServerProcess::Freeze() const {
  // WUNTRACED lets the wait return once the process has really stopped, not merely been signalled.
  if (server_ > 0 && kill(server_, SIGSTOP) == 0) waitpid(server_, nullptr, WUNTRACED);
}

void ServerProcess::Thaw() const {
  if (server_ > 0) kill(server_, SIGCONT);
}

std::string ServerProcess::Output() const {
  return sys::ReadWholeFile(sys::JoinPath(folder_, kOutput)).value_or("");
}

// The test may have threads, so the child makes nothing but system calls.
pid_t ServerProcess::Launch(const Command& command) const {
  if (access(command[0].c_str(), X_OK) != 0) Fail(command[0] + " is not installed; see packages.txt");
  // Both lists are built before the fork: memory allocation in the child could wait forever for a
  // lock that another thread held at that moment.
  std::vector<char*> arguments;
  for (const std::string& argument : command) arguments.push_back(const_cast<char*>(argument.c_str()));
  arguments.push_back(nullptr);
  std::vector<char*> variables;  // with the test's installation among them, it would count as one of its programs
  for (char** variable = environ; *variable; ++variable) {
    if (!std::string_view(*variable).starts_with("QUILLON_HOME=")) variables.push_back(*variable);
  }
  variables.push_back(nullptr);

  const pid_t child = fork();
  if (child < 0) Fail(command[0] + " cannot be started");
  if (child > 0) return child;
  // Root's groups would stay, and a folder that is closed to them is open to others.
  if (user_ != geteuid() && setgroups(0, nullptr) != 0) _exit(126);
  // The group goes first, since after setuid the process may lack the right to change it. The
  // folder becomes the current one, so commands can name files in it without a path.
  if (setgid(group_) != 0 || setuid(user_) != 0 || chdir(folder_.c_str()) != 0) _exit(126);
  // The system would end a frozen server together with the shell that has started the tests.
  setsid();
  // Has to follow setuid and setgid, because a change of credentials clears this setting. The
  // signal comes when the thread that forked ends, so that thread must outlive the server.
  prctl(PR_SET_PDEATHSIG, stop_signal_);
  // Appending keeps the output of earlier programs, and lets both streams share the file. The
  // descriptor closes at execve, but its two copies stay open.
  const int output = open(kOutput, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
  dup2(output, STDOUT_FILENO);
  dup2(output, STDERR_FILENO);
  execve(arguments[0], arguments.data(), variables.data());
  // Skips the exit handlers and the stdio buffers that were copied from the test.
  _exit(127);
}

void ServerProcess::Fail(const std::string& what) const {
  throw std::runtime_error(what + "\n" + Output());
}

}  // namespace testing_support
