// Tests of a connection that talks in lines: its limits, its waits and TLS.
#include "platform/net/client_connection.h"

#include <gmock/gmock.h>

#include "platform/net/host_addresses.h"
#include "platform/testing/dovecot.h"
#include "platform/testing/scripted_pop_server.h"

namespace {

using namespace std::chrono_literals;
using net::ClientConnection;
using net::ConnectionError;
using testing_support::LineSocket;
using testing_support::ScriptedPopServer;

// Gives nullopt when the step throws nothing. An exception of another type passes through and
// fails the test.
std::optional<ConnectionError::Kind> FailureOf(const std::function<void()>& step) {
  try {
    step();
    return std::nullopt;
  } catch (const ConnectionError& error) {
    return error.kind();
  }
}

ScriptedPopServer::Script Says(std::string greeting, ScriptedPopServer::Next next) {
  return [=](const std::string& command, LineSocket& client) {
    if (command.empty()) client.Write(greeting);
    return next;
  };
}

TEST(ClientConnectionTest, KeepsWhatArrivedBeyondARead) {
  // Six bytes after the first line are "ab\r\ncd", so ReadBytes has to pass over a line end and
  // leave "two" for the next ReadLine. That line ends in a bare "\n", and "torn" has no end before
  // the server hangs up.
  const ScriptedPopServer server(Says("one\r\nab\r\ncdtwo\ntorn", ScriptedPopServer::kHangUp));
  ClientConnection connection("localhost", server.port(), {});
  EXPECT_EQ(connection.ReadLine(), "one");
  EXPECT_EQ(connection.ReadBytes(6), "ab\r\ncd");
  EXPECT_EQ(connection.ReadLine(), "two");
  EXPECT_EQ(FailureOf([&] { connection.ReadLine(); }), ConnectionError::kClosed);
  // The first writes after the hang-up can still succeed, since the system takes the bytes before
  // it learns of the reset. Up to 100 MB are tried until one fails.
  const auto write_on = [&] {
    for (int i = 0; i < 10'000; ++i) connection.Write(std::string(10'000, 'x'));
  };
  EXPECT_EQ(FailureOf(write_on), ConnectionError::kClosed);
}

TEST(ClientConnectionTest, WaitsForNoNameServerWhenItHasTheAddress) {
  // With no time to wait, a lookup that needed a name server would throw.
  net::Waiter hasty({.timeout = 0ms});
  for (const auto& [host, family] : {std::pair("127.0.0.1", AF_INET), {"::1", AF_INET6}, {"fe80::1%lo", AF_INET6}})
    EXPECT_EQ(net::AddressesOf(host, 25, hasty).at(0).bytes.ss_family, family) << host;
}

TEST(ClientConnectionTest, ALineHasALimit) {
  // These 262144 bytes hold no line end, so ReadLine passes its limit of 65536 long before the
  // data runs out.
  const ScriptedPopServer server(
      Says(std::string(4 * ClientConnection::kLongestLine, 'x'), ScriptedPopServer::kAnswered));
  EXPECT_EQ(FailureOf([&] { ClientConnection("127.0.0.1", server.port(), {}).ReadLine(); }), ConnectionError::kBroken);
}

TEST(ClientConnectionTest, EveryWaitEndsAtTheTimeOutOrAtTheStop) {
  sys::Event has_ended(true);
  const ScriptedPopServer deaf([&](const std::string&, LineSocket&) {
    sys::WaitFor(has_ended);
    return ScriptedPopServer::kHangUp;
  });
  // Reading and the handshake wait for an answer that does not come. The last one writes 32 MiB,
  // more than the socket's buffers are expected to hold, so that it has to wait for a server that
  // reads nothing.
  const std::function<void(ClientConnection&)> waits[] = {
      [](ClientConnection& connection) { connection.ReadLine(); },
      [](ClientConnection& connection) { connection.StartTls(); },
      [](ClientConnection& connection) { connection.Write(std::string(32 << 20, 'x')); },
  };
  for (const auto& wait : waits) {
    ClientConnection impatient("127.0.0.1", deaf.port(), {.timeout = 200ms});
    EXPECT_EQ(FailureOf([&] { wait(impatient); }), ConnectionError::kTimedOut);
    sys::Event stop(true);
    // An hour is far longer than the test, so what ends this wait is the stop, whether it is set
    // before the wait or during it.
    ClientConnection patient("127.0.0.1", deaf.port(), {.timeout = 1h, .stop = &stop});
    const sys::Thread stopper([&] { stop.Set(); });
    EXPECT_EQ(FailureOf([&] { wait(patient); }), ConnectionError::kStopped);
  }
  // Lets the server's scripts return; they wait for this event, and the server is destroyed before
  // it.
  has_ended.Set();
}

TEST(ClientConnectionTest, TlsChecksAuthorityAndNameAndDropsWhatCameBefore) {
  const testing_support::Dovecot server({.certificate_name = "DNS:localhost"});
  const auto greet = [&](const char* host) {
    return FailureOf([&] { ClientConnection(host, server.tls_port(), {}).StartTls(); });
  };
  EXPECT_EQ(greet("localhost"), ConnectionError::kTls);
  server.Trust();
  EXPECT_EQ(greet("localhost"), std::nullopt);
  // The authority is trusted by now, but the certificate names localhost and not this address.
  EXPECT_EQ(greet("127.0.0.1"), ConnectionError::kTls);

  ClientConnection connection("localhost", server.port(), {});
  connection.ReadLine();
  connection.Write("STLS\r\n");
  // The rest of this line stays unread. StartTls drops what of it has arrived, so that the last
  // ReadLine gets the answer to USER and not a remainder in plain text.
  EXPECT_EQ(connection.ReadBytes(3), "+OK");
  connection.StartTls();
  connection.Write("USER ann\r\n");
  EXPECT_EQ(connection.ReadLine(), "+OK");
}

}  // namespace
