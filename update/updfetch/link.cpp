#include "update/updfetch/link.h"

#include <algorithm>

#include "platform/text/format.h"

namespace updfetch {
namespace {

using net::NetworkEvent;
using net::Response;

constexpr int kMostChallenges = 3;
constexpr std::chrono::minutes kTimeOut(3);

struct EventMeaning {
  NetworkEvent event;
  ProgressEvent number;
  const char16_t* line;
};
constexpr EventMeaning kEvents[] = {
    {NetworkEvent::kResolving, kResolvingName, u"(%#x) INTERNET_STATUS_RESOLVING_NAME : %S"},
    {NetworkEvent::kResolved, kNameResolved, nullptr},
    {NetworkEvent::kConnecting, kConnecting, u"(%#x) INTERNET_STATUS_CONNECTING_TO_SERVER : %S"},
    {NetworkEvent::kConnected, kConnected, u"(%#x) INTERNET_STATUS_CONNECTED_TO_SERVER : %S"},
    {NetworkEvent::kRequestSent, kRequestSent, u"(%#x) INTERNET_STATUS_REQUEST_SENT"},
    {NetworkEvent::kResponseReceived, kResponseReceived, nullptr},
    {NetworkEvent::kClosed, kConnectionClosed, nullptr},
};

// A port that is written into the name stays.
std::string WithPort(std::string host, LONG port) {
  while (host.ends_with('/')) host.pop_back();
  const size_t scheme_end = host.find("://");
  const size_t start = scheme_end == host.npos ? 0 : scheme_end + 3;
  if (host[start] != '[' && std::count(host.begin() + start, host.end(), ':') > 1) host.insert(start, "[") += ']';
  const size_t last = host.find_last_of(":]");
  const bool has_port = last != host.npos && last >= start && host[last] == ':';
  return has_port ? host : text::Format("%s:%d", host, port);
}

std::string ProxyOf(const DownloadConfig& config) {
  if (config.servers.empty() || !config.servers[0].proxy_enabled) return "";
  return WithPort(config.servers[0].proxy_address, config.servers[0].proxy_port);
}

}  // namespace

std::string OriginOf(const ServerEntry& entry, std::string_view scheme) {
  const bool has_scheme = entry.server.find("://") != entry.server.npos;
  return (has_scheme ? "" : std::string(scheme) + "://") + WithPort(entry.server, entry.port);
}

Link::Link(DownloadStateContext& context, const DownloadConfig& config, Progress progress, ULONGLONG size_limit)
    : context_(context),
      progress_(progress),
      size_limit_(size_limit),
      client_({.user_agent = "autodownload",
               .proxy = ProxyOf(config),
               .timeout = kTimeOut,
               .abort = &context.stop(),
               .on_event = std::bind_front(&Link::OnEvent, this)}) {}

void Link::RequireServer(const DownloadConfig& config) const {
  if (!config.servers.empty()) return;
  context_.Error(u"No update server is named");
  throw Failure{OtherError};
}

Response Link::Send(const ServerEntry& entry, net::Request request, const net::Client::Take& take) {
  ULONGLONG size = 0;
  const net::Client::Take take_within_limit = [&](std::string_view piece) {
    size += piece.size();
    return size <= size_limit_ && take(piece);
  };
  for (int server_challenges = 0, proxy_challenges = 0;;) {
    if (server_scheme_ && !entry.user.empty()) request.login = {server_scheme_, entry.user, entry.password};
    if (entry.proxy_enabled && entry.proxy_credentials) {
      request.proxy_login = {proxy_scheme_, entry.proxy_user, entry.proxy_password};
    }
    const Response response = client_.Send(request, take_within_limit);
    if (response.outcome == Response::kAborted) context_.EndAsStopped();
    if (size > size_limit_) {
      context_.Error(u"The download is larger than the limit of %I64u bytes", size_limit_);
      throw Failure{ConnectionError};
    }
    if (response.status != 401 && response.status != 407) return response;
    const bool is_proxy = response.status == 407;
    if (++(is_proxy ? proxy_challenges : server_challenges) == kMostChallenges) Fail(response, AuthenticationFailed);
    (is_proxy ? proxy_scheme_ : server_scheme_) = net::BestScheme(response.offered);
  }
}

void Link::LogFailure(const Response& response) const {
  if (response.outcome == Response::kAnswered) {
    return context_.Error(u"HTTP request failed. Status code: %lu", response.status);
  }
  context_.Error(u"%S", response.reason);
}

void Link::Fail(const Response& response, DownloadStatus status) const {
  LogFailure(response);
  throw Failure{status};
}

void Link::OnEvent(NetworkEvent event, const std::string& subject) const {
  const EventMeaning& meaning = *std::ranges::find(kEvents, event, &EventMeaning::event);
  if (meaning.line) context_.Info(meaning.line, &context_, subject);
  if (progress_.callback) progress_.callback(progress_.data, meaning.number, subject.c_str());
}

}  // namespace updfetch
