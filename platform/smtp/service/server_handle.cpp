#include "platform/smtp/service/server_handle.h"

#include <sys/socket.h>

#include <cstdlib>

#include "platform/net/this_machine.h"
#include "platform/net/url.h"
#include "platform/smtp/service.h"
#include "platform/text/starts.h"

namespace smtp {

// Without a path the library greets with the first label of the machine's name, for which strict servers refuse mail.
std::string WithGreeting(std::string url, const std::string& own_name) {
  const size_t scheme_end = url.find("://");
  if (scheme_end == url.npos) return url;
  if (url.find('/', scheme_end + 3) == url.npos) url += '/';
  return url.ends_with('/') ? url + own_name : url;
}

ServerHandle::ServerHandle(const std::string& url) {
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
  if (!may_go_in_clear_ && !net::IsOnThisMachine(address.addr, address.addrlen))
    Set(CURLOPT_USE_SSL, long(CURLUSESSL_ALL));
  return socket(address.family, address.socktype | SOCK_CLOEXEC, address.protocol);
}

}  // namespace smtp
