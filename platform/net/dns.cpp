#include "platform/net/dns.h"

#include <ares.h>

#include "platform/net/dns_channel.h"
#include "platform/net/dns_reply.h"

namespace net {
namespace {

constexpr size_t kLongestName = 253;
constexpr size_t kLongestLabel = 63;

struct SystemServer {
  std::mutex lock;
  std::string name;
};

SystemServer& TheSystemServer() {
  static SystemServer& server = *new SystemServer;
  return server;
}

std::string ServerOf(const DnsOptions& options) {
  if (!options.server.empty()) return options.server;
  SystemServer& server = TheSystemServer();
  const std::lock_guard hold(server.lock);
  return server.name;
}

bool CanExist(std::string_view name) {
  if (name.ends_with('.')) name.remove_suffix(1);
  if (name.size() > kLongestName || name.find('\0') != name.npos) return false;
  for (size_t start = 0; start <= name.size();) {
    const size_t end = std::min(name.find('.', start), name.size());
    if (end == start || end - start > kLongestLabel) return false;
    start = end + 1;
  }
  return true;
}

// A backslash would change the meaning of what follows it.
std::string Escape(std::string_view name) {
  std::string escaped;
  for (const char c : name) escaped.append(c == '\\' ? 2 : 1, c);
  return escaped;
}

DnsError ErrorOf(int status) {
  switch (status) {
    case ARES_ECANCELLED:
      return kDnsCancelled;
    case ARES_ETIMEOUT:
      return kDnsTimeOut;
    case ARES_ECONNREFUSED:
      return kDnsNoServer;
    case ARES_ESERVFAIL:
    case ARES_EREFUSED:
    case ARES_ENOTIMP:
      return kDnsServerFailed;
    default:
      return kDnsBadAnswer;
  }
}

DnsAnswer Failure(int status) {
  return {.error = ErrorOf(status), .error_text = ares_strerror(status)};
}

}  // namespace

DnsAnswer AskDns(std::string_view name, DnsType type, const DnsOptions& options) {
  if (name.empty()) return Failure(ARES_EBADNAME);
  if (!CanExist(name)) return {.answered = true};

  DnsChannel channel(options);
  int status = channel.UseServer(ServerOf(options));
  if (status != ARES_SUCCESS) return Failure(status);
  std::string reply;
  status = channel.Ask(Escape(name), type, &reply);
  // Without records of the type, and without the name, the question is answered all the same.
  const bool exists = status == ARES_SUCCESS || status == ARES_ENODATA;
  if (!exists && status != ARES_ENOTFOUND) return Failure(status);
  if (reply.empty()) return {.answered = true};  // a name that is never asked for
  auto records = ReadDnsRecords(reply);
  if (!records) return Failure(ARES_EBADRESP);
  return {.answered = true, .exists = exists, .records = std::move(*records)};
}

void SetSystemDnsServer(const std::string& name) {
  SystemServer& server = TheSystemServer();
  const std::lock_guard hold(server.lock);
  server.name = name;
}

}  // namespace net
