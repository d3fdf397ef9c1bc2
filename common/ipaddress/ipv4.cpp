/*
 * Reads the four bytes from dotted decimal text or, when SplitIPv4 refuses it, from an IPv6
 * address that maps an IPv4 one.
 */
#include "common/ipaddress/ipv4.h"

#include <arpa/inet.h>

#include "common/ipaddress/ip_address.h"

std::optional<IPv4Bytes> ReadIPv4(std::string_view text) {
  IPv4Bytes bytes;
  if (IPParts parts; SplitIPv4(text, &parts)) {
    for (size_t i = 0; i < bytes.size(); ++i) {
      // The part has one to three digits, so stoi neither throws nor overflows.
      const int number = std::stoi(parts[i]);
      if (number > 255) return std::nullopt;
      bytes[i] = BYTE(number);
    }
    return bytes;
  }
  in6_addr address;
  if (inet_pton(AF_INET6, std::string(text).c_str(), &address) != 1 || !IN6_IS_ADDR_V4MAPPED(&address)) {
    return std::nullopt;
  }
  std::copy(std::end(address.s6_addr) - bytes.size(), std::end(address.s6_addr), bytes.begin());
  return bytes;
}
