/*
 * Sends questions through a c-ares channel and waits for the replies on the caller's thread. The
 * constructor sets the common end of all waiting and prepares the channel on which the other
 * methods work. FindAddresses and Ask start calls whose callbacks fill a Call, and Finish repeats
 * WaitForServers until that Call has ended. The callbacks run inside the library's functions on
 * this same thread, so there is no lock. When the time is up or the event is signalled, Finish
 * cancels whatever is still open.
 */
#include "platform/net/dns_channel.h"

#include <netdb.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <climits>

#include "platform/net/dns_sockets.h"

namespace net {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

constexpr int kTries = 3;

int InitializeLibrary() {
  static const int status = ares_library_init(ARES_LIB_INIT_ALL);
  return status;
}

// When all servers refuse, the library only tells that none was reached.
void NoteRefusal(int reply_code, int* refusal) {
  if (reply_code == 2) *refusal = ARES_ESERVFAIL;
  if (reply_code == 4) *refusal = ARES_ENOTIMP;
  if (reply_code == 5) *refusal = ARES_EREFUSED;
}

// As the library's own, but a server that hangs up must not end the process with a signal.
constexpr ares_socket_functions kSocketFunctions = {
    .asocket = [](int family, int type, int protocol,
                  void*) { return socket(family, type | SOCK_NONBLOCK | SOCK_CLOEXEC, protocol); },
    .aclose = [](int socket, void*) { return close(socket); },
    .aconnect = [](int socket, const sockaddr* address, socklen_t size,
                   void*) { return connect(socket, address, size); },
    .arecvfrom =
        [](int socket, void* data, size_t size, int flags, sockaddr* from, socklen_t* from_size, void* refusal) {
          const ssize_t received = recvfrom(socket, data, size, flags, from, from_size);
          // The low four bits of a reply's fourth byte are its code. The size check also keeps out
          // the -1 of a failed call.
          if (received > 3) NoteRefusal(static_cast<const BYTE*>(data)[3] & 0xF, static_cast<int*>(refusal));
          return received;
        },
    .asendv =
        [](int socket, const iovec* parts, int count, void*) {
          msghdr message = {};
          message.msg_iov = const_cast<iovec*>(parts);
          message.msg_iovlen = size_t(count);
          return sendmsg(socket, &message, MSG_NOSIGNAL);
        },
};

// All addresses of a server, in the form in which the library takes them: it may answer at one of them only.
std::string ServerList(const ares_addrinfo& found) {
  std::string list;
  for (const ares_addrinfo_node* node = found.nodes; node; node = node->ai_next) {
    char address[NI_MAXHOST], port[NI_MAXSERV];
    const int flags = NI_NUMERICHOST | NI_NUMERICSERV;
    getnameinfo(node->ai_addr, node->ai_addrlen, address, sizeof address, port, sizeof port, flags);
    const bool is_ipv6 = node->ai_family == AF_INET6;
    // The brackets keep the colons of an IPv6 address apart from that of the port, as in
    // "[2001:db8::1]:53".
    list += (list.empty() ? "" : ",") + std::string(is_ipv6 ? "[" : "") + address + (is_ipv6 ? "]:" : ":") + port;
  }
  return list;
}

// The shortest time of all addresses and aliases, as the list is only good until the first of them
// expires.
DWORD TimeToLive(const ares_addrinfo& found) {
  int seconds = INT_MAX;
  for (const ares_addrinfo_node* node = found.nodes; node; node = node->ai_next)
    seconds = std::min(seconds, node->ai_ttl);
  for (const ares_addrinfo_cname* alias = found.cnames; alias; alias = alias->next)
    seconds = std::min(seconds, alias->ttl);
  return DWORD(std::max(seconds, 0));
}

}  // namespace

// The library writes here through a plain pointer, so a Call must stay in its place until it has
// ended.
struct DnsChannel::Call {
  bool has_ended = false;
  int status = ARES_SUCCESS;
  std::string result;
  DWORD seconds = 0;
};

DnsChannel::DnsChannel(DWORD time_out, sys::Event* cancel)
    : end_(steady_clock::now() + milliseconds(time_out)), cancel_(cancel) {
  // Each further try waits twice as long.
  ares_options settings = {};
  // With 2000 ms and one silent server the tries begin after about 0, 501 and 1503 ms, and the
  // common end cuts the third short. The 1 keeps very short times from becoming 0.
  settings.timeout = int(time_out / 4 + 1);
  settings.tries = kTries;
  status_ = InitializeLibrary();
  if (status_ == ARES_SUCCESS) status_ = ares_init_options(&channel_, &settings, ARES_OPT_TIMEOUTMS | ARES_OPT_TRIES);
  if (status_ == ARES_SUCCESS) ares_set_socket_functions(channel_, &kSocketFunctions, &refusal_);
}

DnsChannel::~DnsChannel() {
  if (channel_) ares_destroy(channel_);
}

int DnsChannel::UseServers(const std::string& addresses) {
  // Tells of a failed constructor too, even for "". FindAddresses and Ask use the channel without
  // a look at status_.
  if (status_ != ARES_SUCCESS || addresses.empty()) return status_;
  return ares_set_servers_ports_csv(channel_, addresses.c_str());
}

int DnsChannel::FindAddresses(const std::string& server, std::string* addresses, DWORD* seconds) {
  const size_t colon = server.find(':');
  const std::string port = colon == server.npos ? "53" : server.substr(colon + 1);
  const ares_addrinfo_hints hints = {ARES_AI_NUMERICSERV, AF_UNSPEC, 0, 0};
  const auto take = [](void* call, int status, int, ares_addrinfo* found) {
    *static_cast<Call*>(call) = {true, status, found ? ServerList(*found) : "", found ? TimeToLive(*found) : 0};
    ares_freeaddrinfo(found);
  };
  Call call;
  ares_getaddrinfo(channel_, server.substr(0, colon).c_str(), port.c_str(), &hints, take, &call);
  const int status = Finish(call);
  *addresses = std::move(call.result);
  *seconds = call.seconds;
  return status;
}

std::vector<DnsChannel::Reply> DnsChannel::Ask(const std::vector<std::string>& names, DnsType type) {
  const auto take = [](void* call, int status, int, unsigned char* bytes, int size) {
    *static_cast<Call*>(call) = {true, status, std::string(reinterpret_cast<char*>(bytes), size)};
  };
  constexpr int kInternet = 1;
  // Has its full size from the start, so that the pointers given to the library stay valid.
  std::vector<Call> calls(names.size());
  for (size_t i = 0; i < names.size(); ++i)
    ares_query(channel_, names[i].c_str(), kInternet, int(type), take, &calls[i]);
  std::vector<Reply> replies;
  for (Call& call : calls) {
    // While one call is awaited the others go on, so the wait is for the slowest and not for the
    // sum. After a cancellation the rest have ended as well, and those that already had a reply
    // keep it.
    const int status = Finish(call);
    replies.push_back({status, std::move(call.result)});
  }
  return replies;
}

int DnsChannel::Finish(const Call& call) {
  while (!call.has_ended) {
    // Rounded up, so that a last fraction of a millisecond is still waited for.
    const auto left = std::chrono::ceil<milliseconds>(end_ - steady_clock::now()).count();
    const bool is_cancelled = cancel_ && sys::WaitFor(*cancel_, 0);
    if (left <= 0 || is_cancelled) {
      end_status_ = is_cancelled ? ARES_ECANCELLED : ARES_ETIMEOUT;
      ares_cancel(channel_);  // ends all calls
    } else {
      WaitForServers(int(left));
    }
  }
  // The library reports the same status for a time-out and for the event; end_status_ tells which
  // it was.
  if (call.status == ARES_ECANCELLED) return end_status_;
  return call.status == ARES_ECONNREFUSED ? refusal_ : call.status;
}

void DnsChannel::WaitForServers(int longest) {
  std::vector<pollfd> entries = SocketsOf(channel_);
  if (cancel_) entries.push_back({cancel_->descriptor(), POLLIN, 0});

  timeval most = {longest / 1000, longest % 1000 * 1000}, time;
  const timeval* const next = ares_timeout(channel_, &most, &time);
  // Rounded up: with 400 microseconds left, a 0 would make poll return at once and the loop spin
  // until they are over.
  poll(entries.data(), entries.size(), int(next->tv_sec * 1000 + (next->tv_usec + 999) / 1000));

  // The event's descriptor is not one of the library's sockets.
  if (cancel_) entries.pop_back();
  ServeSockets(channel_, entries);
}

}  // namespace net
