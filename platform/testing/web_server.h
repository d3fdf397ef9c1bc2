// Web servers on the loopback address: a real one, lighttpd, and one that misbehaves as a test tells it.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "platform/system/threads.h"
#include "platform/testing/line_socket.h"
#include "platform/testing/server_process.h"

namespace testing_support {

class WebServer {
 public:
  // `settings` are further lines of lighttpd's configuration.
  explicit WebServer(std::string_view settings = "", bool has_tls = false);

  // Settings with which it asks for kUser and kPassword. The scheme is "basic" or "digest".
  static std::string WithPassword(std::string_view scheme = "basic");
  static constexpr char kUser[] = "ann";
  static constexpr char kPassword[] = "web p%41ss:word";

  WORD port() const { return process_.port(); }
  std::string Url(const std::string& name = "") const { return scheme_ + process_.address() + "/" + name; }
  std::string folder() const;  // what it publishes
  void Publish(const std::string& name, std::string_view content) const;
  void Stop() { process_.Stop(); }
  // With TLS: this process, and those that it starts from now on, trust its certificate, which is for 127.0.0.1.
  void Trust() const;

 private:
  ServerProcess process_;
  const std::string scheme_;
};

// It takes one connection at a time, reads the request's head and a short body, and leaves the rest to a function.
class ScriptedWebServer {
 public:
  // The connection is closed when the function returns.
  using Script = std::function<void(const std::string& request, LineSocket& client)>;
  explicit ScriptedWebServer(Script script);
  ~ScriptedWebServer() { ends_.Set(); }

  // A script: it says nothing until the client leaves.
  static void KeepSilent(const std::string&, LineSocket& client) { client.ReadLine(); }

  WORD port() const { return port_; }
  std::string address() const { return "127.0.0.1:" + std::to_string(port_); }
  std::string Url(const std::string& name = "") const { return "http://" + address() + "/" + name; }

 private:
  void Serve(const Script& script);

  LineSocket listener_;
  const WORD port_;
  sys::Event ends_{true};
  sys::Thread thread_;
};

}  // namespace testing_support
