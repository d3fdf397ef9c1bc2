// Tests of the client's requests, its credentials and how it tells failures apart.
#include "platform/net/client.h"

#include <gmock/gmock.h>

#include <thread>

#include "platform/testing/web_server.h"

namespace net {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing_support::LineSocket;
using testing_support::ScriptedWebServer;
using testing_support::WebServer;

// Sends the request back as the body, so that a test can look at what the client has sent. There
// is no Content-Length, so the body lasts until the connection closes.
void Echo(const std::string& request, LineSocket& client) {
  client.Write("HTTP/1.1 200 OK\r\n\r\n" + request);
}

// Collects the pieces in the order of their arrival. The Response is ignored, so a failed request
// shows as a body that lacks what the test expects.
std::string BodyOf(Client& client, const Request& request) {
  std::string body;
  client.Send(request, [&](std::string_view piece) { return !body.append(piece).empty(); });
  return body;
}

TEST(Client, SendsWhatItIsGivenAndKeepsNothingOfItForTheNextRequest) {
  const ScriptedWebServer server(Echo);
  Client client({.user_agent = "agent"});
  const std::string post =
      BodyOf(client, {server.Url("a"), Request::kPost, {"A: 1", "B: 2"}, "x=y", {}, {kBasic, "u", "p"}});
  // "dTpw" is "u:p" in Base64, the form in which Basic carries user and password. The last part
  // checks that the body follows the empty line after the headers.
  for (const char* part :
       {"POST /a HTTP/1.1", "User-Agent: agent\r\n", "A: 1\r\nB: 2\r\n", "Basic dTpw", "\r\n\r\nx=y"}) {
    EXPECT_THAT(post, HasSubstr(part));
  }
  // The same client now gets just a URL. A method, header, body or login left over from the POST
  // would show in this echo.
  EXPECT_THAT(BodyOf(client, {server.Url("b")}),
              AllOf(HasSubstr("GET /b"), Not(testing::ContainsRegex("A: 1|Authorization|Content-Length"))));
}

TEST(Client, OneCallIsOneRequestWhateverTheChallenge) {
  std::atomic<int> requests = 0;
  const ScriptedWebServer server([&](const std::string&, LineSocket& client) {
    ++requests;
    // The realm holds a comma and the word Basic inside its quotes. Whoever splits the header at
    // every comma would find Basic among the offers, but just Digest and NTLM are expected.
    client.Write(
        "HTTP/1.1 401 No\r\nWWW-Authenticate: Digest realm=\"a, Basic b\", nonce=\"1\", NTLM\r\n"
        "Connection: close\r\nContent-Length: 2\r\n\r\nno");
  });
  Client client({});
  int calls = 0;
  // Digest comes twice, so that its second call follows a challenge that the client has already
  // seen.
  for (const AuthScheme scheme : {kNoScheme, kDigest, kDigest, kBasic}) {
    const Response response =
        client.Send({.url = server.Url(), .login = {scheme, "u", "p"}}, [](auto) { return false; });
    EXPECT_EQ(response.outcome, Response::kAnswered);
    EXPECT_EQ(response.status, 401);
    EXPECT_EQ(response.offered, kDigest | kNtlm);
    // Both counters rise by one in each round, up to 4. A repeated request inside Send, as an
    // answer to the challenge, would put requests ahead.
    EXPECT_EQ(requests, ++calls);
  }
}

TEST(Client, AnswersTheChallengeOfARealServer) {
  for (const char* scheme : {"basic", "digest"}) {
    const WebServer server(WebServer::WithPassword(scheme));
    server.Publish("file", "content");
    Client client({});
    Request request = {server.Url("file")};
    // The call without a login is refused, but its answer names the schemes, from which BestScheme
    // chooses.
    request.login = {BestScheme(client.Send(request).offered), WebServer::kUser, WebServer::kPassword};
    EXPECT_EQ(BodyOf(client, request), "content") << scheme;
    // Once more with the same client, since a login has to work beyond the first request.
    EXPECT_EQ(BodyOf(client, request), "content") << scheme;
  }
}

TEST(Client, TakesNoCredentialsToAnotherHost) {
  // This server echoes the request that reaches it after the redirect, so the body shows whether
  // the login went along.
  const ScriptedWebServer other(Echo);
  const ScriptedWebServer server([&](const std::string&, LineSocket& client) {
    client.Write("HTTP/1.1 302 Moved\r\nLocation: http://localhost:" + std::to_string(other.port()) + "/new\r\n\r\n");
  });
  Client client({});
  EXPECT_THAT(BodyOf(client, {.url = server.Url(), .login = {kBasic, "u", "p"}}),
              AllOf(HasSubstr("GET /new"), Not(HasSubstr("Authorization"))));
}

TEST(Client, TellsItsFailuresApart) {
  const ScriptedWebServer silent(ScriptedWebServer::KeepSilent);
  const ScriptedWebServer circle(
      [](const std::string&, LineSocket& client) { client.Write("HTTP/1.1 302 Moved\r\nLocation: /\r\n\r\n"); });
  const WebServer secure("", true);
  secure.Trust();
  Client client({});
  // A label of a DNS name has at most 63 characters, so no host can have this name with its 70.
  EXPECT_EQ(client.Send({"http://" + std::string(70, 'a') + ".invalid"}).outcome, Response::kUnknownHost);
  EXPECT_EQ(client.Send({"http://" + testing_support::ServerProcess().address()}).outcome, Response::kNoConnection);
  // Each answer leads back to the same path, so the request ends when the client stops following.
  EXPECT_EQ(client.Send({circle.Url()}).outcome, Response::kRefused);
  // A 404 is an answer as well. It also shows that the server runs and its authority is accepted,
  // so neither explains the failure of the next line.
  EXPECT_EQ(client.Send({secure.Url("missing")}).status, 404);
  EXPECT_EQ(client.Send({"https://localhost:" + std::to_string(secure.port())}).outcome, Response::kBroken);
  EXPECT_EQ(Client({.timeout = std::chrono::milliseconds(200)}).Send({silent.Url()}).outcome, Response::kTimedOut);
}

TEST(Client, AServerThatSendsAByteNowAndThenIsGivenUp) {
  const ScriptedWebServer dripping([](const std::string&, LineSocket& client) {
    // The 1000 bytes promised would take about 20 seconds at one in 20 ms. No pause comes near the
    // time-out of 100 ms, so a limit that began anew with each byte would not end this.
    client.Write("HTTP/1.1 200 OK\r\nContent-Length: 1000\r\n\r\n");
    while (client.Write("x")) std::this_thread::sleep_for(std::chrono::milliseconds(20));
  });
  Client client({.timeout = std::chrono::milliseconds(100)});
  EXPECT_EQ(client.Send({dripping.Url()}).outcome, Response::kTimedOut);
}

TEST(Client, TellsEventsAndProgressAndHandsOnWhatACallbackThrows) {
  const ScriptedWebServer server([](const std::string&, LineSocket& client) {
    client.Write("HTTP/1.1 200 OK\r\nContent-Length: 3\r\nConnection: close\r\n\r\nabc");
  });
  using enum NetworkEvent;
  std::vector<NetworkEvent> events;
  std::pair<ULONGLONG, std::optional<ULONGLONG>> progress;
  Client client({.on_event = [&](NetworkEvent event, const std::string&) { events.push_back(event); },
                 .on_progress =
                     [&](ULONGLONG bytes, std::optional<ULONGLONG> total) {
                       // Each call overwrites the last, so the final count and total remain: 3 of
                       // the 3 bytes in Content-Length.
                       progress = {bytes, total};
                     }});
  EXPECT_TRUE(client.Send({server.Url()}).succeeded());
  EXPECT_EQ(events,
            (std::vector{kResolving, kResolved, kConnecting, kConnected, kRequestSent, kResponseReceived, kClosed}));
  EXPECT_THAT(progress, testing::Pair(3, 3));
  // The exception has to come out of Send unchanged, and the next line shows that the client can
  // still be used after it.
  EXPECT_THROW(client.Send({server.Url()}, [](auto) -> bool { throw std::range_error(""); }), std::range_error);
  EXPECT_EQ(BodyOf(client, {server.Url()}), "abc");
}

}  // namespace
}  // namespace net
