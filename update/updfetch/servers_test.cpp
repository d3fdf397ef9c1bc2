// The ways of a download to its server.
#include "platform/testing/ftp_server.h"
#include "platform/testing/proxy_server.h"
#include "update/updfetch/updfetch_test.h"

namespace updfetch {
namespace {

using testing::AllOf;
using testing::Not;
using testing::StartsWith;
using testing_support::FtpServer;
using testing_support::ProxyServer;

TestServer AccountAt(const auto& server) {
  return {server.port(), "127.0.0.1", server.kUser, server.kPassword};
}

TestServer WithWrongPassword(TestServer server) {
  server.password = "guess";
  return server;
}

TEST_F(UpdfetchTest, PasswordsOpenServerAndProxyAndReachNoLog) {
  const ProxyServer proxy;
  for (const bool has_tls : {false, true}) {
    for (const char* scheme : {"basic", "digest"}) {
      SCOPED_TRACE(testing::Message() << scheme << " " << has_tls);
      const WebServer server(WebServer::WithPassword(scheme), has_tls);
      Publish(server);
      TestServer entry = AccountAt(server);
      if (has_tls) {
        entry.name = "https://127.0.0.1";
        EXPECT_EQ(FetchAnew({{entry}}), Outcome{ConnectionError});
        server.Trust();
      }
      EXPECT_EQ(FetchAnew({{entry}}), Outcome{Downloaded});
      EXPECT_EQ(FetchAnew({{WithWrongPassword(entry)}}), Outcome{AuthenticationFailed});
      EXPECT_EQ(FetchAnew({.servers = {entry}, .proxy = AccountAt(proxy)}), Outcome{Downloaded});
      EXPECT_EQ(FetchAnew({.servers = {entry}, .proxy = WithWrongPassword(AccountAt(proxy))}),
                Outcome{AuthenticationFailed});
      EXPECT_EQ(FetchAnew({.servers = {entry}, .proxy = {{proxy.port()}}}), Outcome{AuthenticationFailed});
    }
  }
  EXPECT_THAT(NewLog(), AllOf(HasSubstr("Server[0]"), HasSubstr("certificate"), Not(HasSubstr(WebServer::kPassword)),
                              Not(HasSubstr(ProxyServer::kPassword))));
}

TEST_F(UpdfetchTest, AProxyThatAsksForADigestGetsOne) {
  const ScriptedWebServer proxy([](const std::string& request, LineSocket& client) {
    EXPECT_THAT(request, Not(HasSubstr("Basic")));
    const bool has_digest = request.find("Proxy-Authorization: Digest username=\"ann\"") != request.npos;
    client.Write(has_digest ? kOk : "HTTP/1.1 407 No\r\nProxy-Authenticate: Digest realm=\"a\", nonce=\"1\"\r\n\r\n");
  });
  const TestServer account = {proxy.port(), "127.0.0.1", "ann", "secret"};
  EXPECT_EQ(Fetch({.servers = {{1}}, .file = "rev7", .proxy = account}, UPDL_DownloadFile), Outcome{Downloaded});
}

TEST_F(UpdfetchTest, TheNextServerIsTriedOnlyWhenOneCannotBeReached) {
  const WebServer good, without_index;
  Publish(good);
  const testing_support::ReservedPort closed;
  const TestServer up = {good.port()}, down = {closed.number()}, unknown = {80, std::string(70, 'a')};
  EXPECT_EQ(FetchAnew({{down, unknown, up}}), Outcome{Downloaded});
  EXPECT_EQ(FetchAnew({.servers = {up, {without_index.port()}, down}, .preferred = 2}), Outcome{Downloaded});
  EXPECT_EQ(FetchAnew({.servers = {up, {without_index.port()}}, .preferred = 3}), Outcome{Downloaded});
  EXPECT_EQ(FetchAnew({.servers = {up, {without_index.port()}}, .preferred = 1}), Outcome{ConnectionError});
  EXPECT_THAT(NewLog(), HasSubstr("Failed to fetch the folder's page /quillon/ from 127.0.0.1"));
  EXPECT_EQ(FetchAnew({{down, unknown}}), Outcome{ConnectionError});
  EXPECT_EQ(FetchAnew({{{80, good.Url()}}}), Outcome{Downloaded});
}

TEST_F(UpdfetchTest, TheFormTellsWhoAsksAndAServerThatTakesNoneGetsAPlainRequest) {
  std::vector<std::string> requests;
  std::optional<ScriptedWebServer> server([&](const std::string& request, LineSocket& client) {
    requests.push_back(request);
    client.Write(request.starts_with("POST") ? "HTTP/1.1 405 No\r\n\r\n" : kOk + std::string("text"));
  });
  const updconfig::Config config = TestOrder{{{server->port()}}, "rev7"}.NewConfig();
  UPDL_SetProp(config.get(), UPTL_VALUEID_ADMINEMAIL, com::Variant(u"a+b&c=%#; ü@example.com"));
  UPDL_SetProp(config.get(), UPTL_VALUEID_PRODUCTCODE, com::Variant(u"QL"));
  UPDL_SetProp(config.get(), UPTL_VALUEID_PRODUCTVERSION, com::Variant(ULONG(15)));
  std::string events;
  const auto note = [](std::uintptr_t data, DWORD event, const char*) {
    *reinterpret_cast<std::string*>(data) += std::to_string(event);
  };
  LONG status = 0;
  UPDL_DownloadFile(config.get(), NewContext().get(), note, reinterpret_cast<std::uintptr_t>(&events), 0, 0, 0,
                    &status);
  server.reset();

  EXPECT_EQ(sys::ReadWholeFile(Path("rev7")), "text");
  EXPECT_THAT(events, StartsWith("5412763"));
  const char kForm[] =
      "\r\n\r\npath=/quillon/"
      "rev7&email=a%2Bb%26c%3D%25%23%3B%20%C3%BC@example.com&prodcode=QL&prodver=15&build=0&installID=";
  EXPECT_THAT(requests, ElementsAre(AllOf(StartsWith("GET /quillon/ "), HasSubstr("User-Agent: autodownload")),
                                    AllOf(StartsWith("POST /quillon/rev7 "), testing::EndsWith(kForm)),
                                    StartsWith("GET /quillon/rev7 ")));
}

TEST_F(UpdfetchTest, ARequestIsSentThreeTimesToAServerThatKeepsAsking) {
  for (const std::string challenge : {"Basic", "Digest realm=\"a\", nonce=\"1\""}) {
    std::atomic<int> forms = 0;
    const ScriptedWebServer server([&](const std::string& request, LineSocket& client) {
      forms += request.starts_with("POST");
      client.Write(forms == 0 ? kOk : "HTTP/1.1 401 No\r\nWWW-Authenticate: " + challenge + "\r\n\r\n");
    });
    EXPECT_EQ(Fetch({{{server.port(), "127.0.0.1", "ann", "secret"}}}), Outcome{AuthenticationFailed});
    EXPECT_EQ(forms, 3);
  }
}

TEST_F(UpdfetchTest, AStopEndsTheRunningDownloadOrTheNextAndNoOther) {
  const Context context = NewContext();
  const ScriptedWebServer stalling([&](const std::string& request, LineSocket& client) {
    client.Write(kOk);
    if (request.starts_with("GET")) return;
    UPTL_Stop(context.get());
    ScriptedWebServer::KeepSilent(request, client);
  });
  EXPECT_EQ(Fetch({{{stalling.port()}}}, UPDL_Download, context), Outcome{Aborted});
  EXPECT_EQ(Fetch({{{stalling.port()}}}, UPDL_DownloadFile, context), (Outcome{Aborted, S_FALSE}));

  const WebServer server;
  Publish(server);
  UPTL_Stop(context.get());
  EXPECT_EQ(Fetch({{{server.port()}}}, UPDL_Download, context), Outcome{Aborted});
  EXPECT_EQ(Fetch({{{server.port()}}}, UPDL_Download, context), Outcome{Downloaded});
}

TEST_F(UpdfetchTest, FtpWorksInBothModesAndThroughAProxy) {
  const FtpServer server;
  const ProxyServer proxy;
  Publish(server);
  const testing_support::ReservedPort closed;
  TestOrder order = {.servers = {{closed.number()}, AccountAt(server)}, .source = UPTL_SOURCE_FTP, .preferred = 1};
  EXPECT_EQ(FetchAnew(order), Outcome{Downloaded});
  EXPECT_THAT(server.Log(), AllOf(HasSubstr("<- EPRT"), Not(HasSubstr("<- EPSV"))));
  EXPECT_EQ(Fetch(order), Outcome{UpToDate});
  order.ftp_mode = 1;
  EXPECT_EQ(FetchAnew(order), Outcome{Downloaded});
  EXPECT_THAT(server.Log(), AllOf(HasSubstr("<- EPSV"), HasSubstr("<- QUIT")));

  order.ftp_mode = 0;
  order.proxy = AccountAt(proxy);
  EXPECT_EQ(FetchAnew(order), Outcome{Downloaded});
  EXPECT_THAT(proxy.Log(), HasSubstr("CONNECT 127.0.0.1:" + std::to_string(server.port())));
  order.proxy.reset();

  order.file = "missing.zip";
  EXPECT_EQ(FetchAnew(order), Outcome{ConnectionError});
  order.preferred = 0;
  EXPECT_EQ(FetchAnew(order), (Outcome{ConnectionError, E_FAIL}));
  order.servers = {WithWrongPassword(AccountAt(server))};
  EXPECT_EQ(FetchAnew(order), (Outcome{ConnectionError, E_FAIL}));
  EXPECT_THAT(NewLog(), Not(HasSubstr(FtpServer::kPassword)));
}

TEST_F(UpdfetchTest, AStopEndsTheWaitForAnFtpServersGreeting) {
  const ScriptedWebServer mute(ScriptedWebServer::KeepSilent);
  const Context context = NewContext();
  const auto stop = [](std::uintptr_t data, DWORD event, const char*) {
    if (event == kConnecting) UPTL_Stop(reinterpret_cast<DownloadStateContext*>(data));
  };
  const updconfig::Config config = TestOrder{.servers = {{mute.port()}}, .source = UPTL_SOURCE_FTP}.NewConfig();
  LONG status = 0;
  UPDL_Download(config.get(), context.get(), stop, reinterpret_cast<std::uintptr_t>(context.get()), 0, 0, 0, &status);
  EXPECT_EQ(status, Aborted);
}

}  // namespace
}  // namespace updfetch
