/*
 * Reads networks, addresses and endpoints from text by way of Boost.Asio; a bad setting throws,
 * while an address that cannot be read is in no network and counts as its own party.
 */
#include "platform/smtp/service/networks.h"

#include <stdexcept>

namespace smtp {
namespace {

namespace ip = boost::asio::ip;

template <class Network, class Address>
bool IsIn(const std::vector<Network>& networks, const Address& address) {
  return std::any_of(networks.begin(), networks.end(), [&](const Network& network) {
    return Network(address, network.prefix_length()).canonical() == network;
  });
}

// An IPv4 address stays as it is.
std::string Network6Of(const std::string& address, unsigned short prefix) {
  boost::system::error_code error;
  const ip::address_v6 v6 = ip::make_address_v6(address, error);
  // With a prefix of 48, 2001:db8:1:2::5 becomes 2001:db8:1::/48.
  return error ? address : ip::network_v6(v6, prefix).canonical().to_string();
}

}  // namespace

Networks::Networks(const std::vector<std::string>& texts) {
  for (const std::string& text : texts) {
    const bool is_v6 = text.find(':') != text.npos;
    const std::string whole = text.find('/') != text.npos ? text : text + (is_v6 ? "/128" : "/32");
    boost::system::error_code error;
    if (is_v6) {
      v6_.push_back(ip::make_network_v6(whole, error).canonical());
    } else {
      v4_.push_back(ip::make_network_v4(whole, error).canonical());
    }
    if (error) throw std::runtime_error("\"" + text + "\" is no network.");
  }
}

bool Networks::Contain(const std::string& text) const {
  boost::system::error_code error;
  const ip::address address = ip::make_address(text, error);
  return !error && (address.is_v4() ? IsIn(v4_, address.to_v4()) : IsIn(v6_, address.to_v6()));
}

std::string PartyOf(const std::string& address) {
  return Network6Of(address, 48);
}

std::string HostOf(const std::string& address) {
  return Network6Of(address, 64);
}

ip::tcp::endpoint ParseEndpoint(const std::string& text) {
  // The last colon, since an IPv6 address has its own: [::1]:25 gives ::1 and 25.
  const size_t colon = text.rfind(':');
  std::string host = text.substr(0, colon);
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  boost::system::error_code error;
  const ip::address address = ip::make_address(host, error);
  char* end = nullptr;
  const std::string port = colon == text.npos ? "" : text.substr(colon + 1);
  const unsigned long number = strtoul(port.c_str(), &end, 10);
  // An empty port needs its own check, for strtoul makes 0 of it and leaves `end` at the
  // terminator. A number too big for strtoul comes back as ULONG_MAX and fails the range.
  if (error || port.empty() || *end || number > 0xFFFF) {
    throw std::runtime_error("\"" + text + "\" is no address to listen at, such as 127.0.0.1:2525.");
  }
  return {address, static_cast<unsigned short>(number)};
}

}  // namespace smtp
