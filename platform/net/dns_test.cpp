// Tests of DNS questions and of the cache of their answers.
#include "platform/net/dns.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/testing/clock.h"
#include "platform/testing/dns_server.h"

namespace {

using net::AskDns;
using net::DnsAnswer;
using net::DnsRecord;
using net::DnsType;
using testing_support::DnsServer;

// All cases are set before the first question, and example.com has two types, so a mix-up of types
// would show. The text of 3000 letters takes several strings, the alias must come before the
// address it leads to, and the record of type 2, which gets no fields, must not disturb the one
// behind it.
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

// Separates three outcomes: the name exists, it doesn't, or there is a failure with its error.
// Names that are too long or have an empty label belong to the second, though no server is asked;
// the empty name is a failure.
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
  // The longest label allowed. Three of them with their dots and 61 more letters make 3 * 64 + 61
  // = 253, the longest name; with 62 letters it is 254 and too long.
  const std::string label(63, 'a');
  // The last name is given with its size of 16, to keep the zero byte and what follows it.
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
    // Not an exact number, since a question without a reply is sent again.
    EXPECT_EQ(server.questions() > before, c.is_asked) << c.name;
  }
}

// The silent name uses up the whole 500 ms and must not cost the others their answers. Nor may the
// empty name or b.test, which comes twice, shift the results: each has its own place.
TEST(Dns, AsksForSeveralNamesAtOnce) {
  DnsServer server;
  server.Add("a.test", DnsType::kA, {"192.0.2.1"});
  server.Add("b.test", DnsType::kA, {"192.0.2.2"});
  server.Set("silent.test", DnsType::kA, {.is_silent = true});
  const std::vector<std::string> names = {"silent.test", "b.test", "", "missing.test", "a.test", "b.test"};
  const std::string results[] = {"10060", "192.0.2.2", "11003", "", "192.0.2.1", "192.0.2.2"};
  for (int i = 0; i < 2; ++i) {  // then from the cache, but for the first
    const std::vector<DnsAnswer> answers = AskDns(names, DnsType::kA, {.server = server.address(), .time_out = 500});
    ASSERT_EQ(answers.size(), names.size());
    for (size_t at = 0; at < names.size(); ++at) {
      const DnsAnswer& answer = answers[at];
      const std::string records = answer.records.empty() ? "" : answer.records.front().fields.front();
      EXPECT_EQ(answer.answered ? records : std::to_string(answer.error), results[at]) << names[at];
    }
  }
}

TEST(Dns, FindsItsServer) {
  DnsServer server;
  server.Set("example.com", DnsType::kA, {});
  const std::string port = server.address().substr(server.address().find(':'));
  EXPECT_TRUE(AskDns("example.com", DnsType::kA, {.server = "localhost" + port}).exists);

  net::SetSystemDnsServer(server.address());
  EXPECT_TRUE(AskDns("example.com", DnsType::kA).exists);
  // The setting holds for the whole process, so later tests would go on with this server.
  net::SetSystemDnsServer("");

  // Counts on nothing listening at port 1 of this machine: the error must be that of an
  // unreachable server, not a time-out.
  const DnsAnswer answer = AskDns("example.com", DnsType::kA, {.server = "127.0.0.1:1", .time_out = 300});
  EXPECT_EQ(answer.error, net::kDnsNoServer) << answer.error_text;
}

DnsRecord Address(const std::string& name, DWORD time_to_live) {
  return {name, DnsType::kA, time_to_live, {"192.0.2.7"}};
}

// Tells whether the question reached the server or the cache answered it. The call may itself fill
// the cache, and the tests build on that: a second call shows whether the first answer was kept.
bool IsAsked(const DnsServer& server, const std::string& name, DnsType type = DnsType::kA, bool bypass = false) {
  const int before = server.questions();
  AskDns(name, type, {.server = server.address(), .bypass_cache = bypass});
  return server.questions() > before;
}

// In each case the first question fills the cache, one comes 1 ms before the expected end and one
// right at it. The shortest time to live counts, that of an alias included. Without an address the
// negative time decides, even if there is an alias; 3600 is cut to 900, as 1'000'000 is to 86400
// for records. Failures are not kept, whatever the negative time.
TEST(DnsCache, KeepsAnAnswerAsLongAsItIsValid) {
  testing_support::TestClock clock;
  DnsServer server;
  const DnsRecord alias = {"a.test", DnsType::kCname, 30, {"b.test"}};
  const struct {
    testing_support::DnsReply reply;
    DWORD negative_time;
    DWORD seconds;
  } cases[] = {
      {{{Address("a.test", 90), Address("a.test", 60)}}, 0, 60},
      {{{alias, Address("b.test", 60)}}, 0, 30},
      {{{Address("a.test", 1'000'000)}}, 0, 86400},
      {{{Address("a.test", 0)}}, 0, 0},
      {{{Address("a.test", 0x80000000)}}, 0, 0},
      {{.code = 3}, 300, 300},
      {{}, 300, 300},
      {{.code = 3}, 3600, 900},
      {{.code = 3}, 0, 0},
      {{{alias}}, 0, 0},
      {{.code = 2}, 300, 0},
      {{.code = 5}, 300, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    server.Set("a.test", DnsType::kA, c.reply);
    server.SetNegativeTime(c.negative_time);
    // These 100,000 seconds are more than the longest time of 86400, so nothing is left of the
    // case before.
    clock.Sleep(100'000'000);
    EXPECT_TRUE(IsAsked(server, "a.test"));
    if (c.seconds > 0) {
      clock.Sleep(c.seconds * 1000 - 1);
      // Other capitals must lead to the same entry.
      EXPECT_FALSE(IsAsked(server, "A.Test"));
      clock.Sleep(1);
    }
    // After 60 of 60 seconds an answer is no longer valid. With 0 seconds this question follows
    // the first without any sleep.
    EXPECT_TRUE(IsAsked(server, "a.test"));
  }
}

TEST(DnsCache, TellsServersAndTypesApartAndCanBePassedBy) {
  testing_support::TestClock clock;
  DnsServer server, other;
  server.Set("a.test", DnsType::kA, {{Address("a.test", 60)}});
  EXPECT_TRUE(IsAsked(server, "a.test"));
  // 10 of the 60 seconds pass, so the kept record must come back with 50.
  clock.Sleep(10'000);
  const DnsAnswer kept = AskDns("a.test", DnsType::kA, {.server = server.address()});
  EXPECT_TRUE(kept.answered && kept.exists && kept.records == std::vector{Address("a.test", 50)});
  EXPECT_TRUE(IsAsked(other, "a.test"));
  EXPECT_TRUE(IsAsked(server, "a.test", DnsType::kAaaa));
  // The answer for this type is still kept, so only the bypass can lead to a question.
  EXPECT_TRUE(IsAsked(server, "a.test", DnsType::kA, true));
}

// Each answer takes a little over 60,000 bytes, so about 139 fit into the 8 MiB of the cache.
// After 200 names the early ones are gone while 150 is still there. The entry of used.test is the
// oldest, but each round uses it again, and so it stays.
TEST(DnsCache, DropsWhatWasNotUsedForLongest) {
  DnsServer server;
  server.SetBelow("test", {{{{"a.test", DnsType::kTxt, 600, {std::string(60'000, 'x')}}}}});
  for (int i = 0; i < 200; ++i) {
    EXPECT_EQ(IsAsked(server, "used.test", DnsType::kTxt), i == 0);
    IsAsked(server, std::to_string(i) + ".test", DnsType::kTxt);
  }
  EXPECT_FALSE(IsAsked(server, "150.test", DnsType::kTxt));
  EXPECT_TRUE(IsAsked(server, "0.test", DnsType::kTxt));
}

TEST(DnsCache, KeepsTheAddressesOfAServer) {
  DnsServer system, server;
  system.Set("ns.example.com", DnsType::kA, {{{"ns.example.com", DnsType::kA, 60, {"127.0.0.1"}}}});
  net::SetSystemDnsServer(system.address());
  const std::string named = "ns.example.com" + server.address().substr(server.address().find(':'));
  // The system's server has to be asked first where the named one is.
  EXPECT_TRUE(AskDns("a.test", DnsType::kA, {.server = named}).answered);
  const int questions = system.questions();
  // Another name, so that the cache can't answer the question itself but only supply the server's
  // address.
  EXPECT_TRUE(AskDns("b.test", DnsType::kA, {.server = named}).answered);
  EXPECT_EQ(system.questions(), questions);
  EXPECT_EQ(server.names(), (std::vector<std::string>{"a.test", "b.test"}));
  net::SetSystemDnsServer("");
}

// The slow answer takes 1.5 seconds: well within the 60 allowed, but more than the one second that
// is left to a server after five questions without an answer.
TEST(Dns, WaitsLessForAServerThatKeepsSilentUntilItAnswers) {
  DnsServer server;
  server.Set("silent.test", DnsType::kA, {.is_silent = true});
  server.Set("slow.test", DnsType::kA, {.delay = 1500});
  const auto is_awaited = [&] {
    return AskDns("slow.test", DnsType::kA, {.server = server.address(), .time_out = 60'000}).answered;
  };
  const auto be_silent = [&](int times) {
    for (int i = 0; i < times; ++i) AskDns("silent.test", DnsType::kA, {.server = server.address(), .time_out = 20});
  };
  // One short of the limit. The answer that follows sets the count back, so it takes five more
  // below.
  be_silent(4);
  EXPECT_TRUE(is_awaited());
  be_silent(5);
  EXPECT_FALSE(is_awaited());
  // Nothing is set for this name, but that it doesn't exist is an answer too, and it ends the
  // short waits.
  EXPECT_TRUE(AskDns("other.test", DnsType::kA, {.server = server.address()}).answered);
  EXPECT_TRUE(is_awaited());
}

// The time allowed is a minute, so that only the event can end the call early. It is set once the
// question has arrived, to meet a call that is already waiting.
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
  // The other thread writes the answer, so it can be read only after this.
  asking.join();
  EXPECT_EQ(answer.error, net::kDnsCancelled);
}

}  // namespace
