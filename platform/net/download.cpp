/*
 * Sends one request through a Client and turns its response into a DownloadResult. The body passes
 * a counter, shared by both attempts, that ends the transfer at the size limit before a piece too
 * many reaches the caller. A proxy that answers 407 gets the request again, if the credentials and
 * its offered schemes give a login.
 */
#include "platform/net/download.h"

#include "platform/net/client.h"

namespace net {
namespace {

DownloadResult::Outcome OutcomeOf(const Response& response) {
  switch (response.outcome) {
    case Response::kAnswered:
      return response.succeeded() ? DownloadResult::kDone : DownloadResult::kRefused;
    case Response::kBadAddress:
      return DownloadResult::kBadAddress;
    case Response::kTimedOut:
      return DownloadResult::kTimedOut;
    case Response::kRefused:
      return DownloadResult::kRefused;
    case Response::kDeclined:
    case Response::kAborted:
      return DownloadResult::kAborted;
    default:
      return DownloadResult::kNetworkError;
  }
}

Login LoginAt(const Proxy& proxy, AuthScheme scheme) {
  if (proxy.credentials.empty()) return {};
  const size_t colon = proxy.credentials.find(':');
  // Split at the first colon, so "ann:a:b" gives the user ann and the password a:b.
  return {scheme, proxy.credentials.substr(0, colon),
          colon == std::string::npos ? "" : proxy.credentials.substr(colon + 1)};
}

}  // namespace

DownloadResult Download(const std::string& url, const DownloadOptions& options,
                        const std::function<bool(std::string_view)>& take) {
  ULONGLONG size = 0;
  // With a limit of 100, two pieces of 60 bytes leave size at 120, but the caller gets the first
  // alone.
  const Client::Take take_within_limit = [&](std::string_view piece) {
    size += piece.size();
    return size <= options.size_limit && take(piece);
  };
  const Proxy& proxy = options.proxy;
  Client client({.proxy = proxy.address, .timeout = options.timeout, .abort = options.abort});
  Request request = {.url = url};
  if (proxy.scheme == Proxy::Scheme::kBasic) request.proxy_login = LoginAt(proxy, kBasic);
  Response response = client.Send(request, take_within_limit);
  if (response.status == 407 && !request.proxy_login.scheme) {
    // Digest in the options keeps Basic out, even when the proxy offers nothing else.
    const DWORD allowed = proxy.scheme == Proxy::Scheme::kDigest ? kDigest : kDigest | kBasic;
    request.proxy_login = LoginAt(proxy, BestScheme(response.offered & allowed));
    if (request.proxy_login.scheme) response = client.Send(request, take_within_limit);
  }
  // Tested first, because the response tells of a refused piece, not whose refusal it was.
  if (size > options.size_limit) return {DownloadResult::kTooLarge, "Maximum file size exceeded"};
  return {OutcomeOf(response), response.reason};
}

}  // namespace net
