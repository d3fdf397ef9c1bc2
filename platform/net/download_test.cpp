// Tests of downloading a file: directly, through a proxy and from a server that misbehaves.
#include "platform/net/download.h"

#include <gmock/gmock.h>

#include "platform/testing/proxy_server.h"
#include "platform/testing/web_server.h"

namespace net {
namespace {

using testing::HasSubstr;
using testing_support::LineSocket;
using testing_support::ScriptedWebServer;
using testing_support::ServerProcess;
using testing_support::WebServer;

// Does the whole download in its constructor. After a failure, content still holds the pieces that
// came before it.
struct Fetched {
  explicit Fetched(const std::string& url, const DownloadOptions& options = {}) {
    result = Download(url, options, [&](std::string_view piece) {
      content += piece;
      return true;
    });
  }
  std::string content;
  DownloadResult result;
};

TEST(Download, BringsAFileAsItIsAndFollowsARedirection) {
  const WebServer server(R"(server.modules = ("mod_redirect")
                            url.redirect = ("^/old" => "/new/file", "^/local" => "file:///etc/passwd"))");
  std::string content(3'000'000, '\0');
  // A period of 251 does not divide the usual buffer sizes: a lost block of 4096 bytes would shift
  // the pattern by 80 and show in the comparison.
  for (size_t i = 0; i < content.size(); ++i) content[i] = char(i % 251);
  server.Publish("new/file", content);
  // A client that heeded the environment would go to port 1 instead of the server, and miss the
  // file.
  setenv("http_proxy", "http://127.0.0.1:1", 1);

  // The limit is inclusive: a file of exactly 3'000'000 bytes passes, and a limit one byte lower
  // gives kTooLarge.
  const Fetched fetched(server.Url("old"), {.size_limit = content.size()});
  EXPECT_EQ(fetched.result.outcome, DownloadResult::kDone) << fetched.result.reason;
  EXPECT_TRUE(fetched.content == content);
  EXPECT_EQ(Fetched(server.Url("old"), {.size_limit = content.size() - 1}).result.outcome, DownloadResult::kTooLarge);
  EXPECT_EQ(Fetched(server.Url("missing")).result.outcome, DownloadResult::kRefused);
  EXPECT_EQ(Fetched(server.Url("local")).result.outcome, DownloadResult::kBadAddress);
  EXPECT_EQ(Fetched("file:///etc/passwd").result.outcome, DownloadResult::kBadAddress);
  EXPECT_EQ(Download(server.Url("old"), {}, [](auto) { return false; }).outcome, DownloadResult::kAborted);
}

TEST(Download, TellsHowAServerMisbehaved) {
  const ScriptedWebServer server([](const std::string& request, LineSocket& client) {
    // Ten bytes are promised and five come, so the good status does not make this a finished file.
    if (request.starts_with("GET /cut")) client.Write("HTTP/1.1 200 OK\r\nContent-Length: 10\r\n\r\n12345");
    if (request.starts_with("GET /other")) client.Write("HTTP/1.1 304 Not Modified\r\n\r\n");
    if (request.starts_with("GET /silent")) ScriptedWebServer::KeepSilent(request, client);
    if (request.starts_with("GET /endless") && client.Write("HTTP/1.1 200 OK\r\n\r\n")) {
      // Up to 100 MB in total, a thousand times the limit below. A failing Write ends the loop
      // once the client has gone.
      for (int i = 0; i < 10'000 && client.Write(std::string(10'000, 'x'));) ++i;
    }
  });
  EXPECT_EQ(Fetched(server.Url("cut")).result.outcome, DownloadResult::kNetworkError);
  EXPECT_EQ(Fetched(server.Url("other")).result.outcome, DownloadResult::kRefused);
  EXPECT_EQ(Fetched(server.Url("silent"), {.timeout = std::chrono::milliseconds(50)}).result.outcome,
            DownloadResult::kTimedOut);
  const Fetched endless(server.Url("endless"), {.size_limit = 100'000});
  EXPECT_EQ(endless.result.outcome, DownloadResult::kTooLarge);
  EXPECT_LE(endless.content.size(), 100'000u);
  EXPECT_EQ(Fetched("http://" + ServerProcess().address()).result.outcome, DownloadResult::kNetworkError);
}

TEST(Download, EndsWhenAnotherThreadAbortsIt) {
  sys::Event abort(true);
  const ScriptedWebServer server([&](const std::string& request, LineSocket& client) {
    // Set once the request is here, so the abort meets a download under way. With a timeout of an
    // hour, the test depends on the abort.
    abort.Set();
    ScriptedWebServer::KeepSilent(request, client);
  });
  EXPECT_EQ(Fetched(server.Url(), {.timeout = std::chrono::hours(1), .abort = &abort}).result.outcome,
            DownloadResult::kAborted);
}

TEST(Download, GoesThroughAProxy) {
  // Sends the request back as the body, so content shows what reached the proxy.
  const ScriptedWebServer proxy(
      [](const std::string& request, LineSocket& client) { client.Write("HTTP/1.1 200 OK\r\n\r\n" + request); });
  // By convention this exempts every host from proxies; the one in the options has to win.
  setenv("no_proxy", "*", 1);
  // The password a:%41 has a colon and what looks like an escape. It must arrive as written, not
  // cut at its colon or turned into a:A.
  const Fetched fetched("ftp://127.0.0.1:1/file", {.proxy = {proxy.address(), "ann:a:%41", Proxy::Scheme::kBasic}});
  EXPECT_THAT(fetched.content, HasSubstr("GET ftp://127.0.0.1:1/file"));
  EXPECT_THAT(fetched.content, HasSubstr("Proxy-Authorization: Basic YW5uOmE6JTQx\r\n"));
}

TEST(Download, GivesItsPasswordToAProxyThatAsksForIt) {
  const WebServer server;
  server.Publish("file", "content");
  using testing_support::ProxyServer;
  const ProxyServer proxy;
  const std::string user = ProxyServer::kUser + std::string(":");
  EXPECT_EQ(Fetched(server.Url("file"), {.proxy = {proxy.address(), user + ProxyServer::kPassword}}).content,
            "content");
  // An empty password gets one more try after the 407, and the second refusal is final.
  EXPECT_EQ(Fetched(server.Url("file"), {.proxy = {proxy.address(), user}}).result.outcome, DownloadResult::kRefused);
}

TEST(Download, RefusesACertificateThatNobodyVouchesFor) {
  // The temporary server lives until the end of this statement, long enough because the
  // constructor downloads at once.
  const Fetched fetched(WebServer("", true).Url());
  EXPECT_EQ(fetched.result.outcome, DownloadResult::kNetworkError);
  EXPECT_THAT(fetched.result.reason, HasSubstr("certificate"));
}

}  // namespace
}  // namespace net
