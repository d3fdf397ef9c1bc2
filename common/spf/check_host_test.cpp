// What the test suite of RFC 7208 leaves open: macros by the names that they ask for, and how much a hostile record can
// ask.
#include "common/spf/check_host.h"

#include <gmock/gmock.h>

#include "platform/text/format.h"

namespace {

using net::DnsType;
using spf::Result;
using testing::ElementsAre;
using testing::IsEmpty;

// Plays the name server from a map and keeps the names of each batch of questions, so that a test
// can check the result as well as what was asked for it.
class CheckHostTest : public testing::Test {
 protected:
  void Add(const std::string& name, DnsType type, const std::vector<std::string>& fields) {
    zone_[{name, type}].push_back({name, type, 60, fields});
  }
  void Publish(const std::string& domain, const std::string& terms) { Add(domain, DnsType::kTxt, {"v=spf1 " + terms}); }

  // Replaces only the policy of example.com and the list of questions. Other records and the
  // sender stay as a test has left them, so checks can build on each other.
  Result Check(const std::string& terms, size_t most_exchangers = spf::kMostExchangers) {
    zone_.erase({"example.com", DnsType::kTxt});
    Publish("example.com", terms);
    questions_.clear();
    return spf::CheckHost(
        sender_, spf::DomainOf(sender_),
        [this](const auto& names, DnsType type) {
          std::vector<net::DnsAnswer> answers;
          for (const std::string& name : names) {
            // Names that end in "down.test" get no answer, whatever the zone holds. For others a
            // missing entry counts as an answer without records.
            answers.push_back({.answered = !name.ends_with("down.test"), .records = zone_[{name, type}]});
          }
          questions_.push_back(names);
          return answers;
        },
        most_exchangers);
  }

  spf::Sender sender_ = {spf::ReadAddress("192.0.2.1"), "mx.example.com", "ann.b-c@example.com"};
  std::map<std::pair<std::string, DnsType>, std::vector<net::DnsRecord>> zone_;
  std::vector<std::vector<std::string>> questions_;  // each with the names that were asked for at once
};

// In "%{l1r-}" the local part "ann.b-c" splits at the hyphen alone into "ann.b" and "c". Turned
// round and cut to its last part, it gives "ann.b".
TEST_F(CheckHostTest, ExpandsMacros) {
  const struct {
    const char* domain_spec;
    std::string name;
  } cases[] = {
      {"%{s}.test", "ann.b-c@example.com.test"},
      {"%{S}.test", "ann.b-c%40example.com.test"},
      {"%{o2}.%{o1}.%{h3}.%{D2}.test", "example.com.com.mx.example.com.example.com.test"},
      {"%{i4}", "192.0.2.1"},
      {"%{ir}.%{v}.arpa", "1.2.0.192.in-addr.arpa"},
      {"%{l-}.%{lr-.}.%{l1r-}.test", "ann.b.c.c.b.ann.ann.b.test"},
      {"%{d99999999999999999999}.test", "example.com.test"},
      {"%{p}.test.", "unknown.test"},
      {"a%%b%_c%-d.test", "a%b c%20d.test"},
  };
  for (const auto& c : cases) {
    Check(std::string("exists:") + c.domain_spec);
    EXPECT_THAT(questions_.back(), ElementsAre(c.name)) << c.domain_spec;
  }
  sender_.ip = spf::ReadAddress("2001:db8::cb01");
  Check("exists:%{ir}.%{v}.arpa");
  EXPECT_THAT(questions_.back(),
              ElementsAre("1.0.b.c.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.8.b.d.0.1.0.0.2.ip6.arpa"));
}

TEST(SpfSender, HasADomain) {
  const struct {
    const char* address;
    const char* domain;
  } cases[] = {{"ann@example.org", "example.org"},
               {"\"a@b\"@example.org.", "example.org"},
               {"ann@b\u00FCcher.example", "xn--bcher-kva.example"},
               {"", "mx.example.com"}};
  for (const auto& c : cases) EXPECT_EQ(spf::DomainOf({{}, "mx.example.com", c.address}), c.domain) << c.address;
}

TEST_F(CheckHostTest, CutsLongNamesAtALabel) {
  std::string domain_spec, name;
  for (int i = 0; i < 1000; ++i) domain_spec += "a%{d}.";
  // Each "aexample.com." has 13 characters: 19 of them and "test" make 251. One more label in
  // front, "com.", would make 255, above the limit of 253.
  for (int i = 0; i < 19; ++i) name += "aexample.com.";
  Check("exists:" + domain_spec + "test");
  EXPECT_THAT(questions_.back(), ElementsAre(name + "test"));
}

TEST_F(CheckHostTest, ReadsRecordsOfAnyLength) {
  std::string networks;
  for (int i = 0; i < 5000; ++i) networks += text::Format("ip4:10.0.%d.%d ", i / 256, i % 256);
  EXPECT_EQ(Check(networks + "ip4:192.0.2.1 -all"), Result::kPass);
  EXPECT_EQ(Check(networks + "-all exp=%{d}.test"), Result::kFail);
  // The one question is for the record itself: networks need none, and the domain of exp= is not
  // asked for.
  EXPECT_EQ(questions_.size(), 1u);
}

TEST_F(CheckHostTest, AsksForTheExchangersOfADomainAtOnce) {
  Add("mx.test", DnsType::kMx, {"20", "b.test"});
  Add("mx.test", DnsType::kMx, {"10", "a.test"});
  Add("mx.test", DnsType::kMx, {"30", "down.test"});
  // No exchanger that answered has the address, but one gave no answer, so a match cannot be ruled
  // out.
  EXPECT_EQ(Check("mx:mx.test -all"), Result::kTempError);
  EXPECT_THAT(questions_, ElementsAre(ElementsAre("example.com"), ElementsAre("mx.test"),
                                      ElementsAre("a.test", "b.test", "down.test")));
  Add("b.test", DnsType::kA, {"192.0.2.1"});
  EXPECT_EQ(Check("mx:mx.test -all"), Result::kPass);
  // Only the exchanger with the lowest preference, 10, is asked when one is allowed; the other two
  // turn the lack of a match into an error.
  EXPECT_EQ(Check("mx:mx.test -all", 1), Result::kPermError);
  EXPECT_THAT(questions_.back(), ElementsAre("a.test"));
}

TEST_F(CheckHostTest, AsksForTheNamesOfTheServerOnce) {
  const std::string reversed = "1.2.0.192.in-addr.arpa";
  for (int i = 0; i < 30; ++i) Add(reversed, DnsType::kPtr, {text::Format("%d.host.test", i)});
  Add("5.host.test", DnsType::kA, {"192.0.2.1"});
  // The reverse names are looked up for the first `ptr` and serve the second, the macro and the
  // last term. Only 5.host.test leads back to the address, and only the last term names a domain
  // above it.
  EXPECT_EQ(Check("ptr ptr:a.test exists:%{p}.%{p}.b.test -ptr:host.test"), Result::kFail);
  ASSERT_EQ(questions_.size(), 4u);
  EXPECT_THAT(questions_[1], ElementsAre(reversed));
  // Of the 30 names only ten are looked up; number 5 is among them.
  EXPECT_EQ(questions_[2].size(), 10u);
  EXPECT_THAT(questions_[3], ElementsAre("5.host.test.5.host.test.b.test"));
}

}  // namespace
