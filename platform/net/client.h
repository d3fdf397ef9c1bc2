// The client for http, https and ftp. One call is one request: whoever is asked for a password sends again. A server's
// certificate has to be one that the system trusts. The library is `download`, which keeps libcurl out of the processes
// that fetch nothing.
//
//   net::Client client({.user_agent = "example", .abort = &stop});
//   net::Request request = {.url = "http://example.org/list"};
//   net::Response response = client.Send(request, take);
//   if (response.status == 401 && (response.offered & net::kBasic)) {
//     request.login = {net::kBasic, user, password};
//     response = client.Send(request, take);
//   }
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/system/file.h"
#include "platform/system/wait.h"

namespace net {

// Of these the client speaks Basic and Digest. For Digest it needs the challenge of an earlier answer of its own.
enum AuthScheme : DWORD { kNoScheme = 0, kBasic = 1, kNtlm = 2, kPassport = 4, kDigest = 8, kNegotiate = 0x10 };

// The better of the two that the client speaks.
constexpr AuthScheme BestScheme(DWORD offered) {
  return offered & kDigest ? kDigest : AuthScheme(offered & kBasic);
}

struct Login {
  AuthScheme scheme = kNoScheme;  // with none nothing is sent; for ftp any other will do
  std::string user = {};
  std::string password = {};
};

enum class NetworkEvent { kResolving, kResolved, kConnecting, kConnected, kRequestSent, kResponseReceived, kClosed };

struct ClientOptions {
  std::string user_agent = {};
  std::string proxy = {};  // "host:port". Empty for none, whatever the environment says.
  std::chrono::milliseconds timeout = std::chrono::seconds(30);  // for connecting, and for each silence
  sys::Waitable* abort = nullptr;                                // ends a call at once when it is signalled

  // Both are called on the thread that uses the client. `subject` is a host's name, its address, or empty. The bytes
  // are those of the file that is put, else of the answer's body.
  std::function<void(NetworkEvent event, const std::string& subject)> on_event = {};
  std::function<void(ULONGLONG bytes, std::optional<ULONGLONG> total)> on_progress = {};
};

struct FtpOptions {
  bool active = false;  // the server connects to the client; never through a proxy
  bool tunnel = false;  // through the proxy by CONNECT; else the proxy is asked to fetch the file
  bool as_text = false;
};

struct Request {
  enum Method { kGet, kPost, kPut, kHead };  // for ftp, kHead with a folder's address only logs in and goes there

  std::string url;
  Method method = kGet;
  std::vector<std::string> fields = {};  // "Name: value"
  std::string body = {};                 // of kPost
  sys::File* file = nullptr;             // of kPut, which sends all of it
  Login login = {};                      // never goes to a host that a redirection names
  Login proxy_login = {};
  FtpOptions ftp = {};
};

struct Response {
  enum Outcome {
    kAnswered,  // `status` tells how; the body of a success has come whole
    kBadAddress,
    kUnknownHost,
    kNoConnection,  // refused, or not made in time
    kTimedOut,
    kBroken,    // an untrusted certificate, a body that ends before its time, a file that cannot be read
    kRefused,   // too many redirections; by ftp the login, the folder or the file
    kDeclined,  // by the caller's `take`
    kAborted,
  };

  Outcome outcome;
  int status = 0;           // of HTTP, also a proxy's; 200 for a success by ftp
  DWORD offered = 0;        // with 401 and 407: the AuthSchemes
  std::string reason = {};  // for the log, unless it succeeded; without credentials

  bool succeeded() const { return outcome == kAnswered && status / 100 == 2; }
};

// It keeps its connection from one request to the next, and is for one thread at a time.
class Client {
 public:
  // Gets the body of a success piece by piece, and ends the request by returning false. Other bodies are not read.
  using Take = std::function<bool(std::string_view piece)>;

  explicit Client(ClientOptions options);
  ~Client();

  // Up to five redirections to http and https are followed, but none from https to http. What a call-back throws comes
  // out here.
  Response Send(const Request& request, const Take& take = {});

 private:
  class Session;
  const std::unique_ptr<Session> session_;
};

// A path as it stands in an address: what would mean something else there becomes %XX.
std::string EscapePath(std::string_view path);

}  // namespace net
