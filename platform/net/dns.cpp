#include "platform/net/dns.h"

#include <ares.h>

#include "platform/net/dns_cache.h"
#include "platform/net/dns_channel.h"
#include "platform/net/dns_reply.h"
#include "platform/text/compare.h"
#include "platform/text/escape.h"

namespace net {
namespace {

constexpr size_t kLongestName = 253;
constexpr size_t kLongestLabel = 63;
constexpr DWORD kLongestNegativeSeconds = 15 * 60;
constexpr int kSilentAfter = 5;
constexpr DWORD kTimeOfSilentServer = 1000;

thread_local sys::Event* cancel_of_thread = nullptr;

struct SystemServer {
  std::mutex lock;
  std::string name;
};

SystemServer& TheSystemServer() {
  static SystemServer& server = *new SystemServer;
  return server;
}

std::string SystemServerName() {
  SystemServer& server = TheSystemServer();
  const std::lock_guard hold(server.lock);
  return server.name;
}

// How many questions in a row each server has left without an answer. One that keeps silent gets less time for each
// further question, or all mail would wait for it in full. It is still asked: a sender can name domains that nobody
// answers for, and shall not end the checks of other mail by that.
class Silences {
 public:
  static Silences& OfProcess() {
    static Silences& silences = *new Silences;  // threads may ask until the very end of the process
    return silences;
  }

  DWORD TimeFor(const std::string& server, DWORD usual) {
    const std::lock_guard hold(lock_);
    const auto found = questions_.find(server);
    return found == questions_.end() || found->second < kSilentAfter ? usual : std::min(usual, kTimeOfSilentServer);
  }

  void Note(const std::string& server, int status) {
    const std::lock_guard hold(lock_);
    if (status == ARES_ETIMEOUT) {
      ++questions_[server];
    } else if (status != ARES_ECANCELLED) {
      questions_.erase(server);
    }
  }

 private:
  std::mutex lock_;
  std::map<std::string, int> questions_;
};

// A backslash would change the meaning of what follows it.
std::string Escape(std::string_view name) {
  return text::Doubled(name, "\\");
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

// The addresses of a server's name stand in the cache like an answer, under a type that no question has.
int UseServer(DnsChannel& channel, const std::string& server, bool bypass_cache) {
  int status = channel.UseServers(server);
  if (status != ARES_EBADSTR) return status;
  const DnsCache::Key key = {SystemServerName(), text::ToLowerAscii(server), DnsType(0)};
  if (const auto known = bypass_cache ? std::nullopt : DnsCache::OfProcess().Find(key)) {
    return channel.UseServers(known->records.front().fields.front());
  }
  std::string addresses;
  DWORD seconds = 0;
  channel.UseServers(key.server);
  status = channel.FindAddresses(server, &addresses, &seconds);
  if (status != ARES_SUCCESS) return status;
  DnsCache::OfProcess().Keep(key, {.records = {{server, key.type, seconds, {addresses}}}}, seconds);
  return channel.UseServers(addresses);
}

// An alias that leads to no record of the type is a negative answer, too.
DWORD SecondsToKeep(const DnsReply& reply, DnsType type) {
  const auto is_wanted = [&](const DnsRecord& record) { return record.type == type || type == DnsType::kAny; };
  DWORD seconds = sys::kInfinite;
  if (std::ranges::none_of(reply.records, is_wanted))
    seconds = std::min(reply.negative_seconds, kLongestNegativeSeconds);
  for (const DnsRecord& record : reply.records) seconds = std::min(seconds, record.time_to_live);
  return seconds;
}

std::optional<DnsAnswer> AnswerWithoutServer(const DnsCache::Key& key, bool bypass_cache) {
  if (key.name.empty()) return Failure(ARES_EBADNAME);
  if (!CanBeDnsName(key.name)) return DnsAnswer{.answered = true};
  return bypass_cache ? std::nullopt : DnsCache::OfProcess().Find(key);
}

// Without records of the type, and without the name, the question is answered all the same.
DnsAnswer ReadAnswer(const DnsCache::Key& key, const DnsChannel::Reply& answered) {
  const bool exists = answered.status == ARES_SUCCESS || answered.status == ARES_ENODATA;
  if (!exists && answered.status != ARES_ENOTFOUND) return Failure(answered.status);
  if (answered.bytes.empty()) return {.answered = true};  // a name that is never asked for
  std::optional<DnsReply> reply = ReadDnsReply(answered.bytes);
  if (!reply) return Failure(ARES_EBADRESP);
  const DWORD seconds = SecondsToKeep(*reply, key.type);
  const DnsAnswer answer = {.answered = true, .exists = exists, .records = std::move(reply->records)};
  DnsCache::OfProcess().Keep(key, answer, seconds);
  return answer;
}

}  // namespace

bool CanBeDnsName(std::string_view name) {
  if (name.ends_with('.')) name.remove_suffix(1);
  if (name.size() > kLongestName || name.find('\0') != name.npos) return false;
  for (size_t start = 0; start <= name.size();) {
    const size_t end = std::min(name.find('.', start), name.size());
    if (end == start || end - start > kLongestLabel) return false;
    start = end + 1;
  }
  return true;
}

std::vector<DnsAnswer> AskDns(const std::vector<std::string>& names, DnsType type, const DnsOptions& options) {
  const std::string server = options.server.empty() ? SystemServerName() : options.server;
  std::vector<DnsAnswer> answers(names.size());
  std::vector<size_t> asked;
  std::vector<std::string> questions;
  for (size_t i = 0; i < names.size(); ++i) {
    if (auto known = AnswerWithoutServer({server, text::ToLowerAscii(names[i]), type}, options.bypass_cache)) {
      answers[i] = std::move(*known);
    } else {
      asked.push_back(i);
      questions.push_back(Escape(names[i]));
    }
  }
  if (asked.empty()) return answers;

  DnsChannel channel(Silences::OfProcess().TimeFor(server, options.time_out),
                     options.cancel ? options.cancel : cancel_of_thread);
  const int server_status = UseServer(channel, server, options.bypass_cache);
  std::vector<DnsChannel::Reply> replies(asked.size(), {server_status, ""});
  if (server_status == ARES_SUCCESS) replies = channel.Ask(questions, type);
  const auto is_answered = [](const DnsChannel::Reply& reply) { return reply.status != ARES_ETIMEOUT; };
  const auto answered = std::ranges::find_if(replies, is_answered);
  Silences::OfProcess().Note(server, answered == replies.end() ? ARES_ETIMEOUT : answered->status);
  for (size_t i = 0; i < asked.size(); ++i) {
    answers[asked[i]] = server_status == ARES_SUCCESS
                            ? ReadAnswer({server, text::ToLowerAscii(names[asked[i]]), type}, replies[i])
                            : Failure(server_status);
  }
  return answers;
}

DnsAnswer AskDns(std::string_view name, DnsType type, const DnsOptions& options) {
  return std::move(AskDns(std::vector{std::string(name)}, type, options).front());
}

DnsCancel::DnsCancel(sys::Event* event) : outer_(std::exchange(cancel_of_thread, event)) {}

DnsCancel::~DnsCancel() {
  cancel_of_thread = outer_;
}

void SetSystemDnsServer(const std::string& name) {
  SystemServer& server = TheSystemServer();
  const std::lock_guard hold(server.lock);
  server.name = name;
}

}  // namespace net
