// Fetches one file by http, https or ftp, for those who need no more of the client. The library is `download`.
#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <string_view>

#include "platform/system/wait.h"
#include "platform/text/types.h"

namespace net {

struct Proxy {
  enum class Scheme { kAny, kBasic, kDigest };

  std::string address;      // "host:port". Empty for none, whatever the environment says.
  std::string credentials;  // "user:password", or empty
  Scheme scheme = Scheme::kAny;
};

struct DownloadOptions {
  Proxy proxy = {};
  std::chrono::milliseconds timeout = std::chrono::seconds(30);  // for connecting, and for each silence
  ULONGLONG size_limit = 64 << 20;
  sys::Waitable* abort = nullptr;  // ends the download at once when it is signalled
};

struct DownloadResult {
  enum Outcome {
    kDone,
    kBadAddress,
    kNetworkError,  // no such host, no connection, an untrusted certificate, a file that ends before its time
    kTimedOut,
    kRefused,  // the server's answer is not the file
    kTooLarge,
    kAborted,
  };

  Outcome outcome;
  std::string reason = {};  // for the log; without credentials
};

// `take` gets the file piece by piece, and aborts by returning false. A few redirections to http and https are
// followed, but none from https to http.
DownloadResult Download(const std::string& url, const DownloadOptions& options,
                        const std::function<bool(std::string_view piece)>& take);

}  // namespace net
