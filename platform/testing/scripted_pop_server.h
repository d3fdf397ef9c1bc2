// A POP3 server on the loopback address that misbehaves as a test tells it. It takes any password, knows neither CAPA
// nor TLS, and serves any number of clients at once. A test program that uses it links `pop_servers`.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "platform/system/threads.h"
#include "platform/testing/line_socket.h"
#include "platform/testing/server_process.h"

namespace testing_support {

class ScriptedPopServer {
 public:
  enum Next { kAnswerAsUsual, kAnswered, kHangUp };
  // Sees each command first; the greeting is the answer to an empty one. kAnswered without an answer is silence.
  using Script = std::function<Next(const std::string& command, LineSocket& client)>;

  explicit ScriptedPopServer(Script script = nullptr);
  ~ScriptedPopServer() { ends_.Set(); }

  WORD port() const { return port_.number(); }
  std::string address() const { return "127.0.0.1:" + std::to_string(port()); }

  void Put(const std::string& user, std::string mail);  // with CR LF at its end, or empty
  std::vector<std::string> Mails(const std::string& user) const;
  std::vector<std::string> Commands() const;  // of all clients so far

 private:
  struct Mail {
    int id;
    std::string text;
  };
  struct Visit;

  void Serve();
  void Talk(LineSocket& client);
  std::string Answer(const std::string& command, Visit* visit);

  const Script script_;
  const ReservedPort port_;
  LineSocket listener_;
  mutable std::mutex lock_;  // guards the three below
  std::map<std::string, std::vector<Mail>> mailboxes_;
  int last_id_ = 0;
  std::vector<std::string> commands_;
  sys::Event ends_{true};
  sys::Thread thread_;
};

}  // namespace testing_support
