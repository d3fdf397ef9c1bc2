// What holds for the list modules together.
#include <thread>

#include "modules/lists/testing/list_scene.h"
#include "platform/system/registry.h"
#include "platform/text/convert.h"

namespace {

using namespace lists_testing;
using namespace mta_testing;
using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

TEST(Lists, EntriesAreFoundThroughIndexes) {
  const framework_testing::ModuleScene scene;
  const struct {
    const char* database;
    std::u16string statement;
    const char* index;
  } cases[] = {
      {"config.mdb", u"antispam2_whitelist WHERE (type=1 OR type=5) AND entry IN ('a', 'b')",
       "whitelist_entry (entry=?)"},
      {"config.mdb", u"antispam2_blacklist WHERE (type=1 OR type=5) AND entry IN ('a', 'b')",
       "blacklist_entry (entry=?)"},
      {"autoallow.mdb", u"autoallow WHERE entry = 'a'", "autoallow_entry (entry=?)"},
      {"autoallow.mdb", u"autoallow ORDER BY tstamp ASC, ccounter ASC LIMIT 21", "COVERING INDEX autoallow_age"},
  };
  for (const auto& c : cases) {
    // SQLite describes here how it would run the query, without running it, and the first row's
    // `detail` names the index that it would use. A plain scan of the table names none, so the
    // test fails when an index is gone or when a condition no longer fits it.
    const auto plan = scene.Connect(c.database)->Execute(u"EXPLAIN QUERY PLAN SELECT id FROM " + c.statement);
    EXPECT_THAT(text::ToUtf8(plan->Field(u"detail").Text()), HasSubstr(c.index));
  }
}

// Six list modules in one engine, with settings under which each mail of Work() is a case for one
// known module. The name that Send() returns thus tells whether the modules before it let the mail
// pass.
class TogetherTest : public testing::Test {
 protected:
  static constexpr int kRounds = 3, kStrangers = 30;

  TogetherTest() {
    for (const char16_t* statement :
         {u"UPDATE edt SET ipallow = 1, firstsender = 1", u"UPDATE autoallowplugin SET max_cachesize = 3",
          u"UPDATE keywordallow SET chkbody = 1, chksubject = 1",
          u"INSERT INTO keywordallowsubject VALUES ('password')", u"INSERT INTO keywordallowbody VALUES ('parole')",
          u"INSERT INTO ipallow (ip, mask) VALUES ('192.0.2.0/24', '')",
          u"INSERT INTO antispam2_whitelist (entry, type) VALUES ('*@good.example', 5)",
          u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('e?e@bad.example', 5)"}) {
      scene_.Execute("config.mdb", statement);
    }
    sys::RegKey settings;
    settings.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Engines\\ENGCFG");
    settings.SetNumber(u"RefreshPeriod", 0);
  }

  // The module that has acted.
  static std::u16string Send(const TestEngine& engine, const Sample& sample, const char16_t* client = u"198.51.100.1") {
    TestMessage message(engine, sample.AsMail());
    com::Variant address(client);
    message.handle().setProp(ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, &address);
    EXPECT_EQ(message.Process(), S_OK);
    return message.Get(ORVEL_ASEMSGPROPS_MODULE_NAME).Text();
  }

  void Work(const TestEngine& engine) const {
    for (int i = 0; i < kStrangers; ++i) {
      // At i = 0, 10 and 20, so the settings are read again while the other engine may be amid a
      // mail.
      if (i % 10 == 0) scene_.Refresh();
      const Sample written = {.from = "bob@localhost",
                              .recipients = {"s" + std::to_string(i) + "@example.org"},
                              .fields = "User-Agent: Mozilla Thunderbird\r\n",
                              .text = "See you on Monday."};
      // No module acts on a mail from the local bob, but its recipient is learnt: s0 to s29, the
      // same 30 addresses in each round and in both engines.
      EXPECT_EQ(Send(engine, written), u"");
      EXPECT_EQ(Send(engine, {}, u"192.0.2.1"), u"IP Whitelist");
      EXPECT_EQ(Send(engine, {.from = "ann@good.example"}), u"Whitelist");
      EXPECT_EQ(Send(engine, {.subject = "The password"}), u"Keyword Whitelist");
      EXPECT_EQ(Send(engine, {.from = "eve@bad.example"}), u"Blacklist");
      // The usual sample meets none of the entries above, so it falls through to the last module.
      EXPECT_EQ(Send(engine, {}), u"New Senders");
    }
  }

  const std::vector<std::string> libraries_ = {"autoallow",    "ipallow",   "Whitelist",
                                               "keywordallow", "blacklist", "firstsender"};
  framework_testing::ModuleScene scene_;
};

TEST_F(TogetherTest, TwoEnginesWorkSideBySideThroughRefreshesAndUnloading) {
  for (int round = 0; round < kRounds; ++round) {
    std::optional<TestEngine> first(std::in_place, std::vector<TestModule>(), kSourceSubmission, libraries_);
    std::optional<TestEngine> second(std::in_place, std::vector<TestModule>(), kSourceOutbound, libraries_);
    // Each thread also destroys its own engine, so one may unload its modules while the other
    // still works with the same libraries.
    const auto work_and_end = [this](std::optional<TestEngine>* engine) { Work(**engine), engine->reset(); };
    // Declared after the engines, the threads are joined before these go out of scope, and a round
    // is over before the next one starts.
    const std::jthread one(work_and_end, &first), other(work_and_end, &second);
  }
  const auto table =
      scene_.Connect("autoallow.mdb")->Execute(u"SELECT count(*) AS rows, sum(ccounter) AS mails FROM autoallow");
  EXPECT_EQ(table->Field(u"rows").Number(), kStrangers);
  // 2 engines * 3 rounds * 30 mails = 180, thus 6 for each of the 30 rows. A count lost between
  // the engines would make the sum smaller, and an address entered twice would make more rows.
  EXPECT_EQ(table->Field(u"mails").Number(), 2 * kRounds * kStrangers);

  for (const char* log :
       {"autoallow", "ase_ipallow", "ase_whitelist", "ase_keywordallow", "ase_blacklist", "firstsender"}) {
    const std::vector<std::string> lines = scene_.NewLines(log);
    // Each of the 2 engines unloads the module once in each of the 3 rounds, which makes 6 lines
    // in each log.
    EXPECT_THAT(lines, Contains(StartsWith("Unloading ")).Times(2 * kRounds)) << log;
    EXPECT_THAT(lines, Not(Contains(StartsWith("of another module")))) << log;
  }
}

}  // namespace
