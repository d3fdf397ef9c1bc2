#include "platform/smtp/service/server_handle.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cstdlib>

#include "platform/net/url.h"
#include "platform/smtp/service.h"
#include "platform/system/local_socket.h"
#include "platform/text/starts.h"

namespace smtp {
namespace {

// The system reaches its own addresses from the same ones. No name server has a say in it, and nothing is sent.
bool IsOnThisMachine(const curl_sockaddr& address) {
  const sys::Socket probe(socket(address.family, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  sockaddr_storage own = {};
  socklen_t size = sizeof own;
  if (connect(probe.descriptor(), &address.addr, address.addrlen) != 0) return false;
  if (getsockname(probe.descriptor(), reinterpret_cast<sockaddr*>(&own), &size) != 0) return false;
  if (address.family == AF_INET6) {
    const auto& there = reinterpret_cast<const sockaddr_in6&>(address.addr).sin6_addr;
    return IN6_ARE_ADDR_EQUAL(&there, &reinterpret_cast<const sockaddr_in6&>(own).sin6_addr);
  }
  const in_addr_t there = reinterpret_cast<const sockaddr_in&>(address.addr).sin_addr.s_addr;
  return there == reinterpret_cast<const sockaddr_in&>(own).sin_addr.s_addr || ntohl(there) >> 24 == IN_LOOPBACKNET;
}

}  // namespace

// Without a path the library greets with the first label of the machine's name, for which strict servers refuse mail.
std::string WithGreeting(std::string url, const std::string& own_name) {
  const size_t scheme_end = url.find("://");
  if (scheme_end == url.npos) return url;
  if (url.find('/', scheme_end + 3) == url.npos) url += '/';
  return url.ends_with('/') ? url + own_name : url;
}

ServerHandle::ServerHandle(const std::string& url) : handle_(curl_easy_init()) {
  Set(CURLOPT_URL, WithoutAccount(url).c_str());
  Set(CURLOPT_PROTOCOLS_STR, "smtp,smtps");
  Set(CURLOPT_PROXY, "");  // whatever the environment says
  // As for every other TLS connection of the suite.
  if (const char* const trusted = getenv("SSL_CERT_FILE")) Set(CURLOPT_CAINFO, trusted);
  const net::UrlParts account = net::SplitUrl(url);
  if (!account.user.empty()) {
    // Not within the address, where the library takes the first @ for the end of the account.
    Set(CURLOPT_USERNAME, net::UnescapeUrl(account.user).c_str());
    Set(CURLOPT_PASSWORD, net::UnescapeUrl(account.password).c_str());
  }
  Set(CURLOPT_USE_SSL, long(CURLUSESSL_TRY));
  // Mail servers know each other by no authority: any certificate is better than none. A password is for the right
  // server only.
  may_go_in_clear_ = account.user.empty() && text::StartsNoCaseAscii(url, "smtp:");
  Set(CURLOPT_SSL_VERIFYPEER, long(!may_go_in_clear_));
  Set(CURLOPT_SSL_VERIFYHOST, may_go_in_clear_ ? 0L : 2L);
  Set(CURLOPT_NOSIGNAL, 1L);
  Set(CURLOPT_QUICK_EXIT, 1L);  // a stop does not wait for a name server
  const curl_opensocket_callback open = [](void* handle, curlsocktype, curl_sockaddr* address) {
    return static_cast<const ServerHandle*>(handle)->OpenSocket(*address);
  };
  Set(CURLOPT_OPENSOCKETFUNCTION, open);
  Set(CURLOPT_OPENSOCKETDATA, this);
}

curl_socket_t ServerHandle::OpenSocket(const curl_sockaddr& address) const {
  if (!may_go_in_clear_ && !IsOnThisMachine(address)) Set(CURLOPT_USE_SSL, long(CURLUSESSL_ALL));
  return socket(address.family, address.socktype | SOCK_CLOEXEC, address.protocol);
}

}  // namespace smtp
