// A name server on this machine that answers by a table, so that no test needs a network.
//
//   testing_support::DnsServer server;
//   server.Set("example.com", net::DnsType::kMx, {{{"example.com", net::DnsType::kMx, 60, {"10", "mx.example.com"}}}});
//   net::AskDns("example.com", net::DnsType::kMx, {.server = server.address()});
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/net/dns.h"

namespace testing_support {

struct DnsReply {
  std::vector<net::DnsRecord> records = {};  // of the types that net::DnsRecord lists
  int code = 0;                              // 2: server failure, 3: no such name, 5: refused
  bool is_silent = false;
  bool is_broken = false;  // it ends in its last record
  DWORD delay = 0;         // in milliseconds; other questions are answered meanwhile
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
  // One more record for the name, valid for an hour.
  void Add(const std::string& name, net::DnsType type, std::vector<std::string> fields);
  // For all names below a domain, or with "" for all, whatever else was set. Without a reply that ends.
  void SetBelow(const std::string& domain, std::optional<DnsReply> reply);
  void SetDelay(DWORD milliseconds);  // of all replies, besides their own
  // Replies without records then have an SOA record, by which they hold for so long.
  void SetNegativeTime(DWORD seconds);

  int questions() const;                   // how many have come in
  std::vector<std::string> names() const;  // that they asked for, in their order

 private:
  struct State;
  const std::unique_ptr<State> state_;
};

}  // namespace testing_support
