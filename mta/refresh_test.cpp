// Changed settings reach the modules with the next message after the registry was read again.
#include <gmock/gmock.h>

#include "mta/module.h"
#include "mta/properties.h"
#include "mta/testing/engine.h"
#include "outside/scanfw/actions.h"
#include "platform/ado/open_file.h"
#include "platform/system/path.h"
#include "platform/testing/clock.h"

namespace {

using namespace mta_testing;
using testing::Contains;
using testing::Not;

// The interval of the poller in mta/refresh_poller.cpp. Sleeping this long on the test clock makes
// its next reading due.
constexpr DWORD kPeriod = 10'000;

class RefreshTest : public testing::Test {
 protected:
  DWORD RecipientKindsOf(const char* recipient) {
    TestMessage message(engine_, {.text = "Message-ID: x\r\n\r\n", .recipients = {recipient}});
    EXPECT_EQ(message.Process(), S_OK);
    return message.Get(ORVEL_MTASMTP_MC_Recipients).ulVal;
  }
  com::Ptr<_Connection> OpenDatabase() const {
    return ado::OpenFile(sys::JoinPath(installation_.folder(), "config.mdb"));
  }
  bool Calls(const char* call) const {
    const auto& calls = engine_.script().calls;
    return std::find(calls.begin(), calls.end(), call) != calls.end();
  }

  // The engine comes last, so the installation and the clock exist before it starts and are still
  // there when it ends.
  const EngineInstallation installation_;
  testing_support::TestClock clock_;
  TestEngine engine_{{{.name = "first", .result = kModuleStop}, {.name = "second"}}};
};

// Until the actions can be read again, the old ones hold.
TEST_F(RefreshTest, TriesAgainToReadTheActions) {
  TestModule& filter = engine_.script().modules[0];
  filter.properties = {{QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, com::Variant(u"spf")},
                       {QLS_ACTIONS_PROP_BLOCK_REPORT, com::Variant(u"")}};
  const auto flags = [&] {
    TestMessage message(engine_, {.text = "Message-ID: x\r\n\r\n"});
    EXPECT_EQ(message.Process(), S_OK);
    return message.flags();
  };
  EXPECT_EQ(flags(), kEngineModified);
  const auto connection = OpenDatabase();
  // Without its table the list of actions can't be read, while the change of settings itself is
  // still noticed.
  connection->Execute(u"ALTER TABLE actions RENAME TO hidden");
  installation_.Refresh();
  clock_.Sleep(kPeriod);
  while (!Calls("first InitMessage refresh")) EXPECT_EQ(flags(), kEngineModified);
  connection->Execute(u"ALTER TABLE hidden RENAME TO actions");
  // Neither the counter nor the clock moves after this. The new action can only show because the
  // engine tries the failed reading again with the next message.
  connection->Execute(u"UPDATE actions SET actionsflag = 1 WHERE stringid = 'spf'");
  EXPECT_EQ(flags(), kEngineDelete);
}

// The first module stops the chain, so the second does not hear of the change with the first one.
// It has to be told later, when a mail reaches it, and then just once.
TEST_F(RefreshTest, TellsEachModuleOnce) {
  EXPECT_EQ(RecipientKindsOf("ann@example.com"), kNoLocalRecipients);
  const auto connection = OpenDatabase();
  connection->Execute(u"INSERT INTO DOMAIN_LIST (entry) VALUES ('Example.com')");
  installation_.Refresh();
  // The counter has changed, but the clock stands still and the poller has not read it yet, so the
  // old domain list still holds.
  EXPECT_EQ(RecipientKindsOf("ann@example.com"), kNoLocalRecipients);
  EXPECT_FALSE(Calls("first InitMessage refresh"));

  clock_.Sleep(kPeriod);
  while (!Calls("first InitMessage refresh")) RecipientKindsOf("ann@example.com");
  // With the domain entered, the one recipient counts as local.
  EXPECT_EQ(RecipientKindsOf("ann@example.com"), kOnlyLocalRecipients);

  engine_.script().calls.clear();
  // The chain now goes on to the second module. Two mails follow, so a notice given with each mail
  // would be counted twice.
  engine_.script().modules[0].result = 0;
  RecipientKindsOf("ann@example.com");
  RecipientKindsOf("ann@example.com");
  EXPECT_THAT(engine_.script().calls, Not(Contains("first InitMessage refresh")));
  EXPECT_THAT(engine_.script().calls, Contains("second InitMessage refresh").Times(1));
}

// Somebody has changed a setting and waits for the outcome.
TEST_F(RefreshTest, IsSeenAtOnceByAMailThatIsOnlyTried) {
  RecipientKindsOf("ann@example.com");
  // The clock is not moved in this test, so the notice can't come from the poller's next reading.
  // The trial mark alone makes the engine look at once.
  installation_.Refresh();
  TestMessage message(engine_, {.text = "Message-ID: x\r\n\r\n"});
  com::Variant mark(1);
  message.handle().setProp(ORVEL_MTAMSGPROPS_IS_TRIAL, &mark);
  EXPECT_EQ(message.Process(), S_OK);
  EXPECT_TRUE(Calls("first InitMessage refresh"));
}

}  // namespace
