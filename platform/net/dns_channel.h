// One question's way to the name servers and back. Everything together ends in time.
#pragma once

#include <ares.h>

#include <chrono>
#include <string>

#include "platform/net/dns.h"

namespace net {

// Results are c-ares's status codes.
class DnsChannel {
 public:
  explicit DnsChannel(const DnsOptions& options);
  ~DnsChannel();
  DnsChannel(const DnsChannel&) = delete;
  DnsChannel& operator=(const DnsChannel&) = delete;

  // "host" or "host:port"; the system's servers look up the address of a name.
  int UseServer(const std::string& server);
  int Ask(const std::string& name, DnsType type, std::string* reply);

 private:
  struct Call;
  int Finish(const Call& call);
  void WaitForServers(int milliseconds);

  const std::chrono::steady_clock::time_point end_;
  sys::Event* const cancel_;
  int status_;
  int refusal_ = ARES_ECONNREFUSED;  // why no server answers
  ares_channel channel_ = nullptr;
};

}  // namespace net
