// The blacklist in a real engine: which entries cover which addresses, and the reasons that it gives.
#include "modules/lists/testing/list_scene.h"
#include "platform/testing/address_spellings.h"

namespace {

using namespace lists_testing;
using testing::Contains;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;

constexpr LONG kSender = 10001, kRecipient = 10002;

class BlacklistTest : public ListTest {
 protected:
  BlacklistTest() : ListTest("blacklist", "ase_blacklist") {}

  void List(const std::string& entry_and_type) const { ListOnly("antispam2_blacklist", entry_and_type); }
  // 0 for a mail that passes.
  LONG ReasonOf(const Sample& sample = {}) {
    Send(sample);
    const LONG reason = Number(QLS_ACTIONS_PROP_DATALOG_REASON_ID, VT_INT).value_or(0);
    EXPECT_EQ(Number(ORVEL_ASEMSGPROPS_SPAM, VT_I2), reason ? -1 : 0);
    return reason;
  }
};

TEST_F(BlacklistTest, EachTypeIsForItsOwnAddresses) {
  for (const TypedRow& row : RowsOfAllTypes()) {
    List(row.entry_and_type);
    Refresh();
    EXPECT_EQ(ReasonOf(), !row.is_for_sample ? 0 : row.is_of_sender ? kSender : kRecipient) << row.entry_and_type;
  }
}

TEST_F(BlacklistTest, AFailedReadKeepsTheOldWildcards) {
  List("'*@header.example', 1");
  Refresh();
  EXPECT_EQ(ReasonOf(), kSender);
  List("'*@other.example', 'unreadable'");
  Refresh();
  EXPECT_EQ(ReasonOf(), kSender);
  List("'*@other.example', 1");
  Refresh();
  EXPECT_EQ(ReasonOf(), 0);
}

TEST_F(BlacklistTest, AnExactEntryCountsAtOnceAndOnlyForItself) {
  const struct {
    const char* row;
    const char* sender;
    LONG reason;
  } cases[] = {
      {"'o''neil%1@example.net', 3", "O'Neil%1@example.net", kSender},
      {"'\"a b\"@example.net', 3", "\"a b\"@example.net", kSender},
      {"'ann@example.net', 3", "x') OR ('1'='1", 0},
      {"'ann@example.net', 3", "joann@example.net", 0},
      {"'example.net', 5", "ann@example.net", 0},
      {"'ann@example.net', NULL", "ann@example.net", 0},
      {"'', 5", "", 0},
  };
  Refresh();
  for (const auto& c : cases) {
    List(c.row);
    EXPECT_EQ(ReasonOf({.sender = c.sender}), c.reason) << c.row;
  }
}

TEST_F(BlacklistTest, KnowsAnAddressHoweverItIsWritten) {
  const auto list = [this](const char* entry) {
    List("'" + std::string(entry) + "', 5");
    Refresh();
  };
  list(testing_support::kPlainAddress);
  for (const char* const spelling : testing_support::kAddressSpellings)
    EXPECT_EQ(ReasonOf({.from = spelling}), kSender) << spelling;
  for (const char* const entry : testing_support::kAddressSpellings) {
    list(entry);
    EXPECT_EQ(ReasonOf({.from = testing_support::kPlainAddress}), kSender) << entry;
    EXPECT_EQ(ReasonOf({.from = std::string("x") + testing_support::kPlainAddress}), 0) << entry;
  }
  for (const char* const pattern : testing_support::kPatternSpellings) {
    list(pattern);
    EXPECT_EQ(ReasonOf({.from = testing_support::kPlainAddress}), kSender) << pattern;
    EXPECT_EQ(ReasonOf({.from = "jo.smith@example.com"}), 0) << pattern;
  }
}

TEST_F(BlacklistTest, NoPatternCoversTheMissingSenderOfABounce) {
  List("'*', 3");
  EXPECT_EQ(ReasonOf(), kSender);
  for (const char* nobody : {"", "<>"}) EXPECT_EQ(ReasonOf({.sender = nobody}), 0) << nobody;
}

TEST_F(BlacklistTest, TellsTheEngineAndTheLogWhy) {
  List("'o''neil%1@example.net', 5");
  EXPECT_EQ(ReasonOf({.from = "o'neil%1@example.net"}), kSender);
  EXPECT_EQ(Text(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME), "blacklist");
  EXPECT_EQ(Text(QLS_ACTIONS_PROP_BLOCK_REPORT), "The sender is on the blacklist");
  EXPECT_EQ(Number(QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, VT_INT), 1);
  EXPECT_EQ(Get(QLS_ACTIONS_PROP_DATALOG_REASON_DETAILS).vt, VT_EMPTY);
  EXPECT_THAT(lines(),
              IsSupersetOf({"SQL: SELECT TOP 1 id FROM antispam2_blacklist WHERE (type=1 OR type=5) AND entry IN "
                            "('o''neil%1@example.net')",
                            "SMTP FROM check skipped (blacklisted set)", "Informing ASE of SPAM [2]..."}));
}

// More than one statement of the database could take.
TEST_F(BlacklistTest, FindsTheLastOfManyRecipients) {
  SetValue(u"Debug", 0);
  Sample crowd;
  for (int i = 0; i < 260'000; ++i) crowd.recipients.push_back(std::to_string(i) + "@example.net");
  List("'259999@example.net', 2");
  EXPECT_EQ(ReasonOf(crowd), kRecipient);
}

TEST_F(BlacklistTest, JudgesTheEnvelopeOfAMessageWithoutItsMail) {
  List("'*@envelope.example', 5");
  prepared_ = {{ORVEL_MTA_IMimeMessage, std::nullopt}};
  Refresh();
  EXPECT_EQ(ReasonOf(), kSender);
}

TEST_F(BlacklistTest, LooksAtNothingWhileItIsOff) {
  List("'*', 5");
  Configure("UPDATE antispam2 SET checkblacklist = 0");
  EXPECT_EQ(ReasonOf(), 0);
  EXPECT_THAT(lines(), Contains("warning: Custom Blacklist is disabled ..."));
  EXPECT_THAT(lines(), Not(Contains(HasSubstr("Checking"))));
}

TEST_F(BlacklistTest, KeepsItsEntriesWhileTheNewOnesCannotBeRead) {
  List("'*@header.example', 0");
  Refresh();
  Configure("ALTER TABLE antispam2_blacklist RENAME TO elsewhere");
  Refresh();
  EXPECT_EQ(ReasonOf(), kRecipient);
  EXPECT_THAT(lines(), Contains("error: no such table: antispam2_blacklist"));
}

}  // namespace
