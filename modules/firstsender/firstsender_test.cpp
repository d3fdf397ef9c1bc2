// New senders, by the marks that earlier modules have left.
#include "modules/lists/testing/list_scene.h"
#include "platform/com/safearray.h"

namespace {

using namespace lists_testing;
using testing::Contains;
using testing::StartsWith;

// Lets the tables below say that a mark was never written, as opposed to written as 0.
constexpr std::nullopt_t kAbsent = std::nullopt;

// Starts with the module on and both marks present but false, so that a plain sample is new until
// a test changes something.
class FirstSenderTest : public ListTest {
 protected:
  FirstSenderTest() : ListTest("firstsender", "firstsender") {
    Configure("UPDATE edt SET firstsender = 1");
    Prepare(0, 0);
  }

  // Replaces all earlier marks. An absent one is left out of the list, so the module finds no such
  // property.
  void Prepare(std::optional<LONG> whitelisted, std::optional<LONG> spam) {
    prepared_.clear();
    if (whitelisted) prepared_.push_back({ORVEL_ASEMSGPROPS_WHITELISTED, com::Variant(*whitelisted != 0)});
    // Written as a VT_I2 with the number itself, so a test has to pass -1 for true. For the
    // whitelist mark above any number but 0 will do.
    if (spam) prepared_.push_back({ORVEL_ASEMSGPROPS_SPAM, com::Variant(*spam).As(VT_I2)});
  }
  // Sends the sample anew at each call and asks which module acted on it.
  bool IsNew(const Sample& sample = {}) {
    Send(sample);
    return Text(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME) == "firstsender";
  }

  const Sample bounce_ = {.sender = "<>", .returned_to = "nobody@example.org"};
};

TEST_F(FirstSenderTest, GoesByTheMarksOfOtherModules) {
  const struct {
    std::optional<LONG> whitelisted, spam;
    bool is_new;
  } cases[] = {{0, 0, true},   {kAbsent, 0, true}, {0, kAbsent, true},  {kAbsent, kAbsent, false},
               {-1, 0, false}, {0, -1, false},     {-1, kAbsent, false}};
  for (const auto& c : cases) {
    Prepare(c.whitelisted, c.spam);
    EXPECT_EQ(IsNew(), c.is_new) << &c - cases;
    // A hit sets the spam mark to -1; otherwise it must still be what Prepare wrote, or absent.
    EXPECT_EQ(Number(ORVEL_ASEMSGPROPS_SPAM, VT_I2), c.is_new ? -1 : c.spam) << &c - cases;
  }
}

TEST_F(FirstSenderTest, GivesTheDataLogTheSender) {
  ASSERT_TRUE(IsNew());
  EXPECT_EQ(Text(QLS_ACTIONS_PROP_BLOCK_REPORT), "The sender is not known here");
  EXPECT_EQ(Number(QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, VT_I4), 9);
  EXPECT_EQ(Number(QLS_ACTIONS_PROP_DATALOG_REASON_ID, VT_I4), 90001);
  EXPECT_EQ(Number(QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST_TYPE, VT_I4), 5);
  const com::Variant list = Get(QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST);
  // An assertion that ends the test, since the array is read from `list` next.
  ASSERT_EQ(list.vt, VT_ARRAY | VT_VARIANT);
  com::Variant sender;
  const LONG first = 0;
  SafeArrayGetElement(list.parray, &first, &sender);
  EXPECT_EQ(sender.Text(), u"sender@envelope.example");
  EXPECT_THAT(lines(), Contains("Informing ASE [128]..."));
}

TEST_F(FirstSenderTest, LeavesOutgoingMailAndBouncesAlone) {
  EXPECT_FALSE(IsNew({.recipients = {"eve@example.org"}}));
  EXPECT_TRUE(IsNew({.recipients = {"eve@example.org", "bob@localhost"}}));
  // Both marks are false here, so only the switch for reports, which is off, keeps the bounce from
  // being judged.
  EXPECT_FALSE(IsNew(bounce_));
}

TEST_F(FirstSenderTest, TheRuleForBouncesHasItsOwnSwitch) {
  Configure("UPDATE edt SET firstsender = 0");
  SetValue(u"NDRSpamFirstsender", 1);
  EXPECT_FALSE(IsNew());
  EXPECT_TRUE(IsNew(bounce_));
  EXPECT_THAT(Text(QLS_ACTIONS_PROP_BLOCK_REPORT), testing::HasSubstr("delivery report"));
  // The marks count for bounces too: either one being true is enough to decline.
  for (const auto& [whitelisted, spam] : {std::pair(-1, 0), {0, -1}}) {
    Prepare(whitelisted, spam);
    EXPECT_FALSE(IsNew(bounce_)) << whitelisted;
  }
}

TEST_F(FirstSenderTest, TheFirstHundredRecipientsMayBeExempt) {
  Configure("INSERT INTO firstsender_mimeexceptionlist VALUES (1, 'Sales@localhost')");
  Sample crowd = {.to = "sales@localhost"};
  // Makes 1 + 99 = 100 recipients, just as many as are looked up.
  for (int i = 0; i < 99; ++i) crowd.to += ",\r\n a" + std::to_string(i) + "@localhost";
  // The entry is in the table, but the exceptions are still switched off.
  EXPECT_TRUE(IsNew(crowd));

  Configure("INSERT INTO firstsender_mimeexceptionlist VALUES (2, 'Jobs <jobs@localhost>')");
  Configure("UPDATE edt SET firstsender_mimeexceptions = 1");
  // The switch and the oddly written entry are only read on a refresh.
  Refresh();
  EXPECT_TRUE(IsNew());
  EXPECT_FALSE(IsNew({.to = ""}));
  EXPECT_FALSE(IsNew({.to = "jobs@localhost"}));
  EXPECT_FALSE(IsNew(crowd));
  // The header names sales first, but what counts is sorted order, as in the set that AddAddresses
  // fills. There bob comes before sales and makes it the 101st, which is no longer looked up.
  crowd.to += ", bob@localhost";
  EXPECT_TRUE(IsNew(crowd));

  // Without the table the look-up for a message fails first, and after the refresh the reading of
  // the odd entries fails too. In both cases the mail is judged.
  Configure("DROP TABLE firstsender_mimeexceptionlist");
  EXPECT_TRUE(IsNew({.to = "sales@localhost"}));
  EXPECT_THAT(lines(), Contains(StartsWith("warning: EXCEPTION: ")));
  Refresh();
  EXPECT_TRUE(IsNew({.to = "sales@localhost"}));
  EXPECT_THAT(lines(), Contains(StartsWith("warning: The exceptions from New senders")));
}

}  // namespace
