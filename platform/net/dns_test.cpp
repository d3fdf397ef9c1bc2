#include "platform/net/dns.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/testing/dns_server.h"

namespace {

using net::AskDns;
using net::DnsAnswer;
using net::DnsRecord;
using net::DnsType;
using testing_support::DnsServer;

TEST(Dns, BringsEachRecordByItsFields) {
  DnsServer server;
  const struct {
    const char* name;
    DnsType type;
    std::vector<DnsRecord> records;
  } cases[] = {
      {"a.example.com", DnsType::kA, {{"a.example.com", DnsType::kA, 60, {"192.0.2.7"}}}},
      {"b.example.com", DnsType::kAaaa, {{"b.example.com", DnsType::kAaaa, 61, {"2001:db8::1"}}}},
      {"7.2.0.192.in-addr.arpa", DnsType::kPtr, {{"7.2.0.192.in-addr.arpa", DnsType::kPtr, 62, {"a.example.com"}}}},
      {"example.com",
       DnsType::kMx,
       {{"example.com", DnsType::kMx, 63, {"10", "mx1.example.com"}},
        {"example.com", DnsType::kMx, 63, {"20", "mx2.example.com"}}}},
      {"example.com", DnsType::kTxt, {{"example.com", DnsType::kTxt, 64, {"v=spf1 -all"}}}},
      {"long.example.com", DnsType::kTxt, {{"long.example.com", DnsType::kTxt, 65, {std::string(3000, 'x')}}}},
      {"www.example.com",
       DnsType::kA,
       {{"www.example.com", DnsType::kCname, 66, {"web.example.com"}},
        {"web.example.com", DnsType::kA, 67, {"192.0.2.8"}}}},
      {"any.example.com",
       DnsType::kAny,
       {{"any.example.com", DnsType(2), 68, {}}, {"any.example.com", DnsType::kA, 69, {"192.0.2.9"}}}},
  };
  for (const auto& c : cases) server.Set(c.name, c.type, {c.records});
  for (const auto& c : cases) {
    const DnsAnswer answer = AskDns(c.name, c.type, {.server = server.address()});
    EXPECT_TRUE(answer.answered && answer.exists) << c.name << ": " << answer.error_text;
    EXPECT_EQ(answer.records.size(), c.records.size()) << c.name;
    EXPECT_TRUE(answer.records == c.records) << c.name;
  }
}

TEST(Dns, TellsAnAnswerWithoutRecordsFromAFailure) {
  DnsServer server;
  const DnsRecord alias = {"alias.example.com", DnsType::kCname, 60, {"gone.example.com"}};
  const DnsRecord address = {"broken.example.com", DnsType::kA, 60, {"192.0.2.7"}};
  server.Set("example.com", DnsType::kMx, {});
  server.Set("a\\.b.example.com", DnsType::kA, {});
  server.Set("alias.example.com", DnsType::kA, {.records = {alias}, .code = 3});
  server.Set("failing.example.com", DnsType::kA, {.code = 2});
  server.Set("refused.example.com", DnsType::kA, {.code = 5});
  server.Set("broken.example.com", DnsType::kA, {.records = {address}, .is_broken = true});
  server.Set("silent.example.com", DnsType::kA, {.is_silent = true});
  const std::string label(63, 'a');
  const struct {
    std::string name;
    DWORD error;  // 0 for an answer
    bool exists;
    size_t records;
    bool is_asked;
  } cases[] = {
      {"example.com", 0, true, 0, true},
      {"a\\.b.example.com", 0, true, 0, true},
      {"missing.example.com", 0, false, 0, true},
      {"alias.example.com", 0, false, 1, true},
      {"failing.example.com", net::kDnsServerFailed, false, 0, true},
      {"refused.example.com", net::kDnsServerFailed, false, 0, true},
      {"broken.example.com", net::kDnsBadAnswer, false, 0, true},
      {"silent.example.com", net::kDnsTimeOut, false, 0, true},
      {"", net::kDnsBadAnswer, false, 0, false},
      {label + ".com", 0, false, 0, true},
      {"a" + label + ".com", 0, false, 0, false},
      {label + "." + label + "." + label + "." + label.substr(2), 0, false, 0, true},
      {label + "." + label + "." + label + "." + label.substr(1), 0, false, 0, false},
      {"example..com", 0, false, 0, false},
      {".example.com", 0, false, 0, false},
      {std::string("example.com\0.org", 16), 0, false, 0, false},
  };
  for (const auto& c : cases) {
    const int before = server.questions();
    const DnsAnswer answer = AskDns(c.name, DnsType::kA, {.server = server.address(), .time_out = 300});
    EXPECT_EQ(answer.answered, c.error == 0) << c.name;
    EXPECT_EQ(answer.error, c.error) << c.name << ": " << answer.error_text;
    EXPECT_EQ(answer.error_text.empty(), c.error == 0) << c.name;
    EXPECT_EQ(answer.exists, c.exists) << c.name;
    EXPECT_EQ(answer.records.size(), c.records) << c.name;
    EXPECT_EQ(server.questions() > before, c.is_asked) << c.name;
  }
}

TEST(Dns, FindsItsServer) {
  DnsServer server;
  server.Set("example.com", DnsType::kA, {});
  const std::string port = server.address().substr(server.address().find(':'));
  EXPECT_TRUE(AskDns("example.com", DnsType::kA, {.server = "localhost" + port}).exists);

  net::SetSystemDnsServer(server.address());
  EXPECT_TRUE(AskDns("example.com", DnsType::kA).exists);
  net::SetSystemDnsServer("");

  const DnsAnswer answer = AskDns("example.com", DnsType::kA, {.server = "127.0.0.1:1", .time_out = 300});
  EXPECT_EQ(answer.error, net::kDnsNoServer) << answer.error_text;
}

TEST(Dns, EndsAtOnceWhenItIsCancelled) {
  DnsServer server;
  server.Set("silent.example.com", DnsType::kA, {.is_silent = true});
  sys::Event cancel(true);
  DnsAnswer answer;
  std::thread asking([&] {
    answer =
        AskDns("silent.example.com", DnsType::kA, {.server = server.address(), .time_out = 60000, .cancel = &cancel});
  });
  while (server.questions() == 0) std::this_thread::yield();
  cancel.Set();
  asking.join();
  EXPECT_EQ(answer.error, net::kDnsCancelled);
}

}  // namespace
