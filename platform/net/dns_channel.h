// The way of questions to the name servers and back. Everything together ends in time.
#pragma once

#include <ares.h>

#include <chrono>
#include <string>

#include "platform/net/dns.h"

namespace net {

// Results are c-ares's status codes.
class DnsChannel {
 public:
  DnsChannel(DWORD time_out, sys::Event* cancel);  // as in DnsOptions
  ~DnsChannel();
  DnsChannel(const DnsChannel&) = delete;
  DnsChannel& operator=(const DnsChannel&) = delete;

  // Addresses with or without ports, between commas; "" leaves the servers as they are. ARES_EBADSTR for a name.
  int UseServers(const std::string& addresses);
  // Asks the present servers for those of "host" or "host:port". They are valid for so many seconds.
  int FindAddresses(const std::string& server, std::string* addresses, DWORD* seconds);
  struct Reply {
    int status;
    std::string bytes;
  };
  // All at once; the replies are in the order of the names.
  std::vector<Reply> Ask(const std::vector<std::string>& names, DnsType type);

 private:
  struct Call;
  int Finish(const Call& call);
  void WaitForServers(int milliseconds);

  const std::chrono::steady_clock::time_point end_;
  sys::Event* const cancel_;
  int status_;
  int refusal_ = ARES_ECONNREFUSED;   // why no server answers
  int end_status_ = ARES_ECANCELLED;  // of what was cut short
  ares_channel channel_ = nullptr;
};

}  // namespace net
