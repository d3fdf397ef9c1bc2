// The way of one download to its servers: through the proxy, past their questions for a password, until a stop.
#pragma once

#include "platform/net/client.h"
#include "update/updfetch/config.h"

namespace updfetch {

struct Progress {
  ProgressCallback callback;
  std::uintptr_t data;
};

// "scheme://host:port". `scheme` is for a server that is written without one.
std::string OriginOf(const ServerEntry& entry, std::string_view scheme);

class Link {
 public:
  Link(DownloadStateContext& context, const DownloadConfig& config, Progress progress, ULONGLONG size_limit);

  // Fails when the configuration names none.
  void RequireServer(const DownloadConfig& config) const;

  // Sends until nobody asks for a password any more, and fails at the third time that the server or the proxy does. A
  // stop and a body beyond the limit are failures too; anything else is the caller's to judge.
  net::Response Send(const ServerEntry& entry, net::Request request, const net::Client::Take& take);

  // Both write the lines for a request that has not brought its file.
  void LogFailure(const net::Response& response) const;
  [[noreturn]] void Fail(const net::Response& response, DownloadStatus status = ConnectionError) const;

 private:
  void OnEvent(net::NetworkEvent event, const std::string& subject) const;

  DownloadStateContext& context_;
  const Progress progress_;
  const ULONGLONG size_limit_;
  net::AuthScheme server_scheme_ = net::kNoScheme;  // what they have asked for so far
  net::AuthScheme proxy_scheme_ = net::kNoScheme;
  net::Client client_;  // its end still tells events
};

}  // namespace updfetch
