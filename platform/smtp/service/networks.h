// Networks and places as settings name them.
#pragma once

#include <boost/asio/ip/address.hpp>
#include <boost/asio/ip/network_v4.hpp>
#include <boost/asio/ip/network_v6.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <string>
#include <vector>

namespace smtp {

// 10.0.0.0/8, 2001:db8::/32, or a single address.
class Networks {
 public:
  explicit Networks(const std::vector<std::string>& texts);  // throws a std::runtime_error that names the wrong one

  bool Contain(const std::string& address) const;

 private:
  std::vector<boost::asio::ip::network_v4> v4_;
  std::vector<boost::asio::ip::network_v6> v6_;
};

// Who counts as one where nobody may have more than his share: each address, but in IPv6, where anybody can have all
// networks of one, a /48.
std::string PartyOf(const std::string& address);
// A /64 of that: providers give one to each of their customers' machines.
std::string HostOf(const std::string& address);

// 127.0.0.1:25 or [::1]:25. Throws a std::runtime_error for anything else.
boost::asio::ip::tcp::endpoint ParseEndpoint(const std::string& text);

}  // namespace smtp
