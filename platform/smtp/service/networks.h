// Networks as settings name them: 10.0.0.0/8, 2001:db8::/32, or a single address.
#pragma once

#include <boost/asio/ip/address.hpp>
#include <boost/asio/ip/network_v4.hpp>
#include <boost/asio/ip/network_v6.hpp>
#include <string>
#include <vector>

namespace smtp {

class Networks {
 public:
  explicit Networks(const std::vector<std::string>& texts);  // throws a std::runtime_error that names the wrong one

  bool Contain(const boost::asio::ip::address& address) const;

 private:
  std::vector<boost::asio::ip::network_v4> v4_;
  std::vector<boost::asio::ip::network_v6> v6_;
};

// Who counts as one where nobody may have more than his share: each address, but in IPv6, where anybody can have all
// networks of one, a /48.
std::string PartyOf(const std::string& address);

}  // namespace smtp
