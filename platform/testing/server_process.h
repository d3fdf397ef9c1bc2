// A real server for a test: a program of the system that runs in the foreground, on a free port of the loopback
// address, with a temporary folder of its own. It ends with the test, also with one that crashes.
//
//   ServerProcess server;
//   const std::string settings = server.Write("server.conf", "port " + std::to_string(server.port()));
//   server.Start({"/usr/sbin/server", "--foreground", settings});
#pragma once

#include <signal.h>
#include <sys/types.h>

#include <string>
#include <string_view>
#include <vector>

#include "platform/text/types.h"

namespace testing_support {

// A port of 127.0.0.1, for TCP and UDP, that the system gives to nobody else while the object exists. Whoever asks for
// it by its number, as servers do, gets it; until then connections to it are refused.
class ReservedPort {
 public:
  ReservedPort();
  ~ReservedPort();
  ReservedPort(const ReservedPort&) = delete;
  ReservedPort& operator=(const ReservedPort&) = delete;

  WORD number() const { return number_; }

 private:
  int tcp_ = -1;
  int udp_ = -1;
  WORD number_ = 0;
};

// What fails throws a std::runtime_error that holds the program's output.
class ServerProcess {
 public:
  using Command = std::vector<std::string>;  // the program's full path, then its arguments

  // `account` is for a server that refuses root: when the test runs as root, the folder and the programs are that
  // account's. The signal is one that ends the server without waiting for its clients.
  explicit ServerProcess(const std::string& account = "", int stop_signal = SIGKILL);
  ~ServerProcess();
  ServerProcess(const ServerProcess&) = delete;
  ServerProcess& operator=(const ServerProcess&) = delete;

  WORD port() const { return port_.number(); }
  std::string address() const { return "127.0.0.1:" + std::to_string(port()); }
  const std::string& folder() const { return folder_; }

  // Puts a file into the folder, or into one below it, which is made. The result is its path.
  std::string Write(const std::string& name, std::string_view content) const;
  // Runs a tool that prepares the server's data, and waits for its success.
  void Run(const Command& tool) const;
  // Makes certificate.pem and key.pem in the folder. `name` is as in "IP:127.0.0.1" or "DNS:localhost".
  void MakeCertificate(const std::string& name) const;

  // Returns when the port takes TCP connections. After Stop the server can be started again, on the same port.
  void Start(const Command& server);
  void Stop();
  // A running server of one process stands still: connections are taken, and nothing is answered.
  void Freeze() const;
  void Thaw() const;

  std::string Output() const;  // of all programs so far

 private:
  pid_t Launch(const Command& command) const;
  [[noreturn]] void Fail(const std::string& what) const;

  const ReservedPort port_;
  const int stop_signal_;
  uid_t user_;
  gid_t group_;
  std::string folder_;
  pid_t server_ = -1;
};

}  // namespace testing_support
