// Whether a domain lets a server send mail in its name: the function check_host() of RFC 7208.
//
//   const spf::Sender sender = {spf::ReadAddress("192.0.2.1"), "mx.example.com", "ann@example.com"};
//   const spf::Result result = spf::CheckHost(sender, spf::DomainOf(sender), ask);
//
// A domain's explanation (exp=) is checked for errors, but nobody reads it, so it is not fetched.
#pragma once

#include <functional>
#include <string>

#include "common/spf/record.h"
#include "platform/net/dns.h"

namespace spf {

enum class Result { kPass, kFail, kSoftFail, kNeutral, kPermError, kTempError, kNone };

struct Sender {
  AddressBytes ip;      // of the server
  std::string helo;     // may be empty
  std::string address;  // "" stands for the postmaster of the HELO domain
};

// An IPv4 address may be written as an IPv6 one.
AddressBytes ReadAddress(std::string_view text);

std::string DomainOf(const Sender& sender);

// Asks name servers for all names at once. The answers are in the order of the names.
using AskDns = std::function<std::vector<net::DnsAnswer>(const std::vector<std::string>& names, net::DnsType type)>;

constexpr size_t kMostExchangers = 10;

// Whatever the records say, ten of their terms at most ask for something: each for one name and, after an `mx`, for the
// exchangers. To those come the names of the server, once.
Result CheckHost(const Sender& sender, const std::string& domain, const AskDns& ask,
                 size_t most_exchangers = kMostExchangers);

}  // namespace spf
