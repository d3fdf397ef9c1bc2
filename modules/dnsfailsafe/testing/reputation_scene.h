// One of the modules that judge servers and links, in a real engine and with a name server of its own.
#pragma once

#include "modules/framework/testing/module_scene.h"
#include "platform/system/registry.h"
#include "platform/testing/dns_server.h"

namespace reputation_testing {

struct Mail {
  std::string text = "From: ann@example.com\r\n\r\n";
  std::string ip = "192.0.2.1";  // of the connection
  std::string sender = "ann@example.com";
  std::vector<std::string> recipients = {"bob@localhost"};
  std::string helo = "mx.example.com";
  bool is_trial = false;
};

Mail From(const std::string& ip);
Mail WithText(const std::string& text, const std::string& html = "");

class ReputationScene : public framework_testing::ModuleScene {
 public:
  ReputationScene();

  void Set(const std::string& statement) const;  // in config.mdb
  static sys::RegKey Config();
  void List(const std::string& name) { names.Add(name, net::DnsType::kA, {"127.0.0.2"}); }

  void Start(const std::string& library);
  void Stop() { engine_.reset(); }
  void Refresh() { RefreshModules(*engine_); }

  // The block report; "" without a verdict, "failed" when the engine fails. Any thread may call it.
  std::string Judge(const Mail& mail);
  // What a verdict leaves in the properties, numbers with their VARTYPE: "spf plugin=22:6 reason=3:60002 spam=11:-1".
  const std::string& marks() const { return marks_; }  // of the last mail
  // The names that were asked since the last call, in the order of the alphabet.
  std::vector<std::string> NewQuestions();
  // Until so many have come in, from the start.
  void WaitForQuestions(int count) const;

  testing_support::DnsServer names;

 private:
  std::optional<mta_testing::TestEngine> engine_;
  std::mutex marks_lock_;
  std::string marks_;
  size_t known_questions_ = 0;
};

}  // namespace reputation_testing
