// Tests of the check that a name server answers for the block lists.
#include "outside/hostcheck/hostcheck.h"

#include "platform/ado/ado.h"
#include "platform/testing/dns_server.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/text/convert.h"

namespace hostcheck {
namespace {

using net::DnsType;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class HostCheckTest : public testing::Test {
 protected:
  HostCheckTest() {
    config_->Open(u"Data Source=" + text::FromUtf8(installation_.folder()) + u"/config.mdb");
    // The checks ask the test's own server, so no real one can influence the result.
    config_->Execute(u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(server_.address()) + u"'");
  }

  // What was found; nothing when the check has passed.
  std::string Check(Kind kind, sys::Event* cancel = nullptr) {
    // A new handle each time, for the server's name is read only when the handle is made.
    const int handle = HOSTCHKInit(config_.get());
    std::u16string findings;
    const int result = HOSTCHKCheck(kind, handle, cancel, &findings);
    HOSTCHKUninit(handle);
    // Result and findings have to agree in every test that comes through here.
    EXPECT_EQ(result == kPassed, findings.empty());
    return text::ToUtf8(findings);
  }

  testing_support::TestInstallation installation_;
  testing_support::DnsServer server_;
  // Declared after the installation and so destroyed before it: the connection is released while
  // the folder of its database still exists.
  const com::Ptr<_Connection> config_ = ado::NewConnection();
};

TEST_F(HostCheckTest, EveryEnabledZoneHasToAnswerBothTestEntries) {
  const struct {
    Kind kind;
    std::string table, listed, not_listed;
  } kCases[] = {{kDnsBlockLists, "antispam2_openrelay", "2.0.0.127", "1.0.0.127"},
                {kUrlBlockLists, "surbl", "test", "invalid"}};
  for (const auto& [kind, table, listed, not_listed] : kCases) {
    // Neither table has an enabled zone at first, and a check that tests nothing must not pass.
    EXPECT_THAT(Check(kind), HasSubstr("No block list"));
    config_->ExecuteNative("INSERT INTO " + table +
                           " (entry, enabled) VALUES "
                           "('good.test', 1), ('dead.test', 0), ('greedy.test', 0), ('broken.test', 0)");
    // The good zone answers only the entry that has to be listed, the greedy one both. The dead
    // zone gets no records at all.
    for (const std::string& name : {listed + ".good.test", listed + ".greedy.test", not_listed + ".greedy.test"})
      server_.Add(name, DnsType::kA, {"127.0.0.2"});
    // An error code for every name below the zone counts as no answer, unlike the dead zone's lack
    // of records.
    server_.SetBelow("broken.test", {{.code = 2}});
    // The three faulty zones are still switched off, and must not be asked.
    EXPECT_EQ(Check(kind), "");

    config_->ExecuteNative("UPDATE " + table + " SET enabled = 1");
    // Now each faulty zone has to be named with its own fault, although others before it have
    // failed, and the good one not at all.
    EXPECT_THAT(Check(kind), AllOf(HasSubstr("dead.test does not list"), HasSubstr("greedy.test lists an entry"),
                                   HasSubstr("no answer about broken.test"), Not(HasSubstr("good.test"))));
  }
  EXPECT_THAT(testing_support::FilesIn(installation_.folder() + "/log", "hostcheck*"),
              testing::Contains(testing::Not("")));
}

TEST_F(HostCheckTest, TheListOfDynamicAddressesIsAZoneToo) {
  // No other list is enabled, so the finding can only come from the second half of the query's
  // UNION.
  config_->Execute(u"UPDATE edt SET dynipcheck_enabled = 1, dynip_server = 'dynamic.test'");
  EXPECT_THAT(Check(kDnsBlockLists), HasSubstr("dynamic.test does not list"));
}

TEST_F(HostCheckTest, TheServerHasToKnowTheTestDomainNow) {
  EXPECT_THAT(Check(kSpf), HasSubstr("example.com does not exist"));
  server_.Add("example.com", DnsType::kTxt, {"v=spf1 -all"});
  // Passes right after the name was unknown, which shows that the earlier answer was not kept.
  EXPECT_EQ(Check(kSpf), "");
  // The domain has no MX record yet, but it exists, and that is enough.
  EXPECT_EQ(Check(kSenderDomain), "");
  // Only the MX question fails now, so this shows that it is asked after the TXT question has
  // succeeded.
  server_.Set("example.com", DnsType::kMx, {.code = 5});
  EXPECT_THAT(Check(kSenderDomain), HasSubstr("no answer about example.com"));
}

TEST_F(HostCheckTest, ACancelledCheckAndOneWithoutSettingsFail) {
  server_.Add("example.com", DnsType::kTxt, {"v=spf1 -all"});
  // The domain is known and the answer held back, so the event, set from the start, has to be what
  // ends the check.
  server_.SetDelay(2000);
  sys::Event cancel(true, true);
  EXPECT_NE(Check(kSpf, &cancel), "");
  EXPECT_LT(HOSTCHKInit(nullptr), 0);
  // A handle that was never given out is a failure and not a crash.
  EXPECT_EQ(HOSTCHKCheck(kSpf, -1), kFailed);
}

}  // namespace
}  // namespace hostcheck
