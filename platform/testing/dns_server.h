// A name server on this machine that answers by a table, so that no test needs a network.
//
//   testing_support::DnsServer server;
//   server.Set("example.com", net::DnsType::kMx, {{{"example.com", net::DnsType::kMx, 60, {"10", "mx.example.com"}}}});
//   net::AskDns("example.com", net::DnsType::kMx, {.server = server.address()});
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/net/dns.h"

namespace testing_support {

struct DnsReply {
  std::vector<net::DnsRecord> records = {};  // of the types that net::DnsRecord lists
  int code = 0;                              // 2: server failure, 3: no such name, 5: refused
  bool is_silent = false;
  bool is_broken = false;  // it ends in its last record
};

class DnsServer {
 public:
  DnsServer();
  ~DnsServer();
  DnsServer(const DnsServer&) = delete;
  DnsServer& operator=(const DnsServer&) = delete;

  std::string address() const;  // 127.0.0.1 and the port

  // At any time, also in place of an earlier reply. A name without any reply does not exist.
  void Set(const std::string& name, net::DnsType type, DnsReply reply);
  int questions() const;  // how many have come in

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

}  // namespace testing_support
