// SPF results by the records that a name server gives, and the rule for exempt recipients.
#include "modules/spf/core.h"

#include <gmock/gmock.h>

#include <thread>

#include "modules/dnsfailsafe/testing/reputation_scene.h"
#include "platform/testing/address_spellings.h"

namespace {

using net::DnsType;
using spf::Result;

// Evaluates against a scripted name server, with settings from a real configuration database.
class SpfCoreTest : public testing::Test, protected reputation_testing::ReputationScene {
 protected:
  SpfCoreTest() { Load(); }
  // Apart from the constructor because ASSERT_EQ needs a function that returns void. Tests call it
  // again after changing the database or the registry.
  void Load() { ASSERT_EQ(core_.LoadSettings(Connect("config.mdb")), S_OK); }

  std::optional<Result> Evaluate(const spf::Query& query) const {
    return spf::Evaluate(query, core_.settings().lookups, log_);
  }
  // Each record has a domain of its own, for answers are kept.
  std::optional<Result> Evaluate(const std::string& terms, const std::string& ip = "192.0.2.1") {
    // The first record of a test is thus at d1.example.com, and domains_ names the latest one; two
    // tests below rely on this.
    const std::string domain = "d" + std::to_string(++domains_) + ".example.com";
    names.Add(domain, DnsType::kTxt, {"v=spf1 " + terms});
    return Evaluate(spf::Query{ip, "", "ann@" + domain});
  }

  const spf::Log log_;
  spf::CSPFCore core_{log_};
  int domains_ = 0;
};

TEST_F(SpfCoreTest, UnderstandsEveryKindOfAnswerAndAddress) {
  names.Add("host.example.com", DnsType::kA, {"192.0.2.1"});
  names.Add("host.example.com", DnsType::kAaaa, {"2001:db8::1"});
  names.Add("mail.example.com", DnsType::kMx, {"10", "host.example.com"});
  names.Add("1.2.0.192.in-addr.arpa", DnsType::kPtr, {"host.example.com"});
  // One answer holds both the alias and the address of its target, so the address has to be found
  // under the other name.
  names.Set("alias.example.com", DnsType::kA,
            {{{"alias.example.com", DnsType::kCname, 60, {"b.test"}}, {"b.test", DnsType::kA, 60, {"192.0.2.1"}}}});
  const struct {
    const char* terms;
    const char* ip;
    std::optional<Result> result;
  } cases[] = {
      {"a:host.example.com -all", "192.0.2.1", Result::kPass},
      {"a:alias.example.com -all", "192.0.2.1", Result::kPass},
      {"a:host.example.com -all", "2001:db8::1", Result::kPass},
      {"mx:mail.example.com -all", "2001:db8::1", Result::kPass},
      {"mx:mail.example.com ~all", "2001:db8::2", Result::kSoftFail},
      {"ptr:example.com -all", "192.0.2.1", Result::kPass},
      {"a:missing.example.com -all", "192.0.2.1", Result::kFail},
      {"ip4:192.0.2.1 -all", "192.000.002.001", Result::kPass},
      {"ip4:192.0.2.1 -all", "::ffff:192.0.2.1", Result::kPass},
      {"?all", "192.0.2.1", Result::kNeutral},
      {"ip4:nonsense -all", "192.0.2.1", Result::kPermError},
      {"include:missing.example.com -all", "192.0.2.1", Result::kPermError},
      {"-all", "nowhere", std::nullopt},
  };
  for (const auto& c : cases) EXPECT_EQ(Evaluate(c.terms, c.ip), c.result) << c.terms << " " << c.ip;
  // With neither sender nor HELO name there is no domain to ask about.
  EXPECT_EQ(Evaluate(spf::Query{"192.0.2.1", "", ""}), Result::kNone);
  // Without a sender the HELO name is judged. The domain is that of the first case above, whose
  // record lets this address pass.
  EXPECT_EQ(Evaluate(spf::Query{"192.0.2.1", "d1.example.com", ""}), Result::kPass);
}

TEST_F(SpfCoreTest, TakesNoFailureOfANameServerForAnAnswer) {
  names.SetBelow("down.test", {{.code = 2}});
  names.Add("mail.example.com", DnsType::kMx, {"10", "mx.down.test"});
  names.Add("inner.example.com", DnsType::kTxt, {"v=spf1 a:a.down.test -all"});
  // Most of these end in -all, so a failed lookup taken for a mere mismatch would give kFail. The
  // last two reach the failure through a record that itself loads well.
  for (const std::string term : {"a:a.down.test -all", "mx:b.down.test -all", "mx:mail.example.com -all",
                                 "exists:c.down.test -all", "include:d.down.test -all", "redirect=e.down.test",
                                 "include:inner.example.com -all", "redirect=inner.example.com"}) {
    EXPECT_EQ(Evaluate(term), Result::kTempError) << term;
  }
  // Here the sender's own record cannot be fetched.
  EXPECT_EQ(Evaluate(spf::Query{"192.0.2.1", "", "ann@x.down.test"}), Result::kTempError);
}

// Or a stranger could have a forgery let through by keeping the reverse zone of his server silent.
TEST_F(SpfCoreTest, PassesOverAServersNamesThatFailUnlessTheOwnNameServerIsDown) {
  names.SetBelow("arpa", {{.code = 2}});
  for (const std::string term : {"ptr -all", "exists:%{p}.example.com -all"}) {
    EXPECT_EQ(Evaluate(term), Result::kFail) << term;
    names.SetBelow("example.com", {{.code = 2}});  // the record is known by now
    // Asks again for the domain just used, whose record is kept. A new domain would need its
    // record fetched from the failing server, and the term itself would never be tried.
    EXPECT_EQ(Evaluate(spf::Query{"192.0.2.1", "", "ann@d" + std::to_string(domains_) + ".example.com"}),
              Result::kTempError);
    // Lifted again so that the next term can have its record fetched.
    names.SetBelow("example.com", std::nullopt);
  }
}

TEST_F(SpfCoreTest, TakesOnlyAPassFromTheTrustedForwarders) {
  const std::string list = "spf.trusted-forwarder.org";
  EXPECT_EQ(Evaluate("mx -all"), Result::kFail);
  Set("UPDATE spfmain SET trustedforwarder = 1");
  Load();
  // A soft fail stands as it is, and the next line checks that the list was not even asked.
  EXPECT_EQ(Evaluate("mx ~all"), Result::kSoftFail);
  EXPECT_THAT(NewQuestions(), testing::Not(testing::Contains(list)));
  // The list passes one address and is neutral on others. The second address below must still
  // fail, so the neutral answer does not soften the -all.
  names.Add(list, DnsType::kTxt, {"v=spf1 ip4:192.0.2.1 ?all"});
  EXPECT_EQ(Evaluate("mx -all"), Result::kPass);
  EXPECT_EQ(Evaluate("mx -all", "192.0.2.2"), Result::kFail);
}

TEST_F(SpfCoreTest, HoldsTheLimitForMailExchangersToTwenty) {
  // Host number i has the address 192.0.2.i, so the address that passes tells how far down the
  // list the evaluation went.
  for (int i = 1; i <= 21; ++i) {
    const std::string host = "mx" + std::to_string(i) + ".test";
    names.Add("mail.example.com", DnsType::kMx, {"10", host});
    names.Add(host, DnsType::kA, {"192.0.2." + std::to_string(i)});
  }
  // Without an override the eleventh host is already beyond the limit.
  EXPECT_NE(Evaluate("mx:mail.example.com -all", "192.0.2.11"), Result::kPass);
  // The 30 is cut to 20: the twentieth host below still passes, the twenty-first does not.
  Config().SetNumber(u"spf_mx_override", 30);
  Load();
  EXPECT_EQ(Evaluate("mx:mail.example.com -all", "192.0.2.20"), Result::kPass);
  EXPECT_NE(Evaluate("mx:mail.example.com -all", "192.0.2.21"), Result::kPass);
}

TEST_F(SpfCoreTest, AsksNothingAfterTwentySecondsAndKeepsNoTraceOfThat) {
  names.Set("slow.test", DnsType::kA, {.code = 3, .delay = 1000});
  names.Add("other.example.com", DnsType::kTxt, {"v=spf1 +all"});
  {
    // Waits for the second question, the one for slow.test after that for the record, and then
    // lets 20'000 ms pass on the scene's clock while the evaluation is under way.
    const std::jthread time([&] {
      WaitForQuestions(2);
      clock().Sleep(20'000);
    });
    // The include would pass any address, so a pass here would show that it was still followed
    // after the time had run out.
    EXPECT_EQ(Evaluate("a:slow.test include:other.example.com -all"), Result::kTempError);
  }
  EXPECT_THAT(NewQuestions(), testing::Not(testing::Contains("other.example.com")));
  // Had the broken-off evaluation left a failure behind for this domain, the result would be a
  // temporary error.
  EXPECT_EQ(Evaluate(spf::Query{"192.0.2.1", "", "ann@other.example.com"}), Result::kPass);
}

TEST(SpfRecipient, IsCoveredByItsAddressDomainOrLocalPart) {
  const struct {
    const char* recipient;
    const char* entry;
    bool is_covered;
  } cases[] = {
      {"bob@x.org", "BOB@x.org", true},
      {"bob@x.org", "@X.org", true},
      {"bob@x.org", "Bob", true},
      {"bob@x.org", "x.org", false},
      {"bob@x.org", "bo", false},
      {"bob@a.x.org", "@x.org", false},
      {"abob@x.org", "bob@x.org", false},
      {"postmasters", "postmaster", true},
      {"\"a@b\"@x.org", "\"a@b\"", true},
      {"bob", "", false},
      {"jo.smith@bücher.example", "@BÜCHER.example", true},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(spf::CSPFCore::MatchAddress(text::Address(c.recipient), c.entry), c.is_covered)
        << c.recipient << " " << c.entry;
  }
  const text::Address plain(testing_support::kPlainAddress);
  // Each spelling in the list has to match the one plain address.
  for (const char* const entry : testing_support::kAddressSpellings)
    EXPECT_TRUE(spf::CSPFCore::MatchAddress(plain, entry)) << entry;
}

}  // namespace
