// What a verdict leaves in the data log.
#include <gmock/gmock.h>

#include <filesystem>

#include "mta/actions/testing/datalog_double.h"
#include "mta/actions/testing/scene.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/com/safearray.h"
#include "platform/system/registry.h"

namespace {

using namespace mta_testing;

// Sends mails through a filter and reads back what the data log's double has received. The helpers
// look at the newest record, so a test has to make sure that there is one before it calls them.
class DatalogTest : public testing::Test {
 protected:
  DatalogTest() {
    // The scene is a member and so is complete before this body runs; its folder can take the
    // link.
    std::filesystem::create_symlink(DATALOG_DOUBLE, scene_.folder() + "/datalog_double.so");
    EXPECT_EQ(RegisterDatalog(), S_OK);
  }

  void Send(TestModule filter, const std::vector<std::string>& recipients = {}) const {
    // A new engine for each mail, so settings changed between two calls count without a refresh.
    const TestEngine engine({std::move(filter)});
    TestMessage message(engine, {.text = "From: Ann <ann@x>\r\nSubject: hello\r\n\r\n", .recipients = recipients});
    EXPECT_EQ(message.Process(), S_OK);
  }

  static com::Variant Get(const char16_t* name) {
    com::Variant value;
    EXPECT_EQ(DatalogRecords().back()->Read(name, &value, nullptr), S_OK);
    return value;
  }
  // All are numbers of one type, whatever the module wrote.
  static LONG NumberIn(const char16_t* name) {
    const com::Variant value = Get(name);
    // lVal holds the number only for this type, so the type is checked along with it.
    EXPECT_EQ(value.vt, VT_I4);
    return value.lVal;
  }
  static std::vector<std::u16string> Receivers() {
    // This variant holds the array, so it has to live until the loop below has copied the texts.
    const com::Variant array = Get(DATALOG_AS_PROP_TO);
    EXPECT_EQ(array.vt, VT_ARRAY | VT_VARIANT);
    std::vector<std::u16string> receivers;
    for (ULONG i = 0; i < com::ElementCount(array.parray); ++i) {
      receivers.push_back(com::Variant(static_cast<const VARIANT*>(array.parray->pvData)[i]).Text());
    }
    return receivers;
  }

  const ActionScene scene_;
};

TEST_F(DatalogTest, RecordsVerdicts) {
  // Together 0x2C, the number expected in the record. None of the three deletes or quarantines, so
  // none displaces another.
  scene_.ChooseActions(0x8 | 0x4 | 0x20);
  TestModule filter = ActionScene::Filter();
  // A value with the highest bit set: it has to arrive as a signed number with the same bits, not
  // be refused as too large.
  filter.properties.push_back({QLS_ACTIONS_PROP_DATALOG_REASON_DETAILS, com::Variant(ULONG(0x80000000))});
  filter.properties.push_back({QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST, com::Variant(u"a;b")});
  filter.properties.push_back({QLS_ACTIONS_PROP_DATALOG_NEUTRAL_LIST_TYPE, com::Variant(3.0).As(VT_INT)});
  Send(filter, {"bob@localhost", "cy@localhost"});
  ASSERT_EQ(DatalogRecords().size(), 1u);
  EXPECT_EQ(NumberIn(DATALOG_PROP_ID), 2);
  EXPECT_EQ(Get(DATALOG_AS_PROP_DATE).vt, VT_DATE);
  EXPECT_EQ(Get(DATALOG_AS_PROP_FROM).Text(), u"Ann <ann@x>");
  EXPECT_THAT(Receivers(), testing::ElementsAre(u"bob@localhost", u"cy@localhost"));
  EXPECT_EQ(Get(DATALOG_AS_PROP_SUBJECT).Text(), u"hello");
  EXPECT_EQ(NumberIn(DATALOG_AS_PROP_ACTION_ID), 0x2C);
  // The places follow the order in which the actions are set up, the mailbox folder before the
  // address, whatever the order of their bits. The tag has no place and adds nothing.
  EXPECT_EQ(Get(DATALOG_AS_PROP_ACTION_DETAILS).Text(), u"Spam\\Old,admin@example.com");
  EXPECT_EQ(NumberIn(DATALOG_AS_PROP_REASON_ID), 7);
  EXPECT_EQ(NumberIn(DATALOG_AS_PROP_REASON_DETAILS_ID), LONG(0x80000000));
  EXPECT_EQ(Get(DATALOG_AS_PROP_NEUTRAL_LIST).Text(), u"a;b");
  EXPECT_EQ(NumberIn(DATALOG_AS_PROP_NEUTRAL_LIST_TYPE), 3);

  scene_.ChooseActions(0xFFF);
  Send(ActionScene::Filter());
  ASSERT_EQ(DatalogRecords().size(), 2u);
  // Without recipients the list isn't empty but has one entry, a blank.
  EXPECT_THAT(Receivers(), testing::ElementsAre(u" "));
  // Of 0xFFF only the deletion (0x1) and the CSV record (0x40) are left, and neither has a place
  // to tell of.
  EXPECT_EQ(NumberIn(DATALOG_AS_PROP_ACTION_ID), 0x41);
  EXPECT_EQ(Get(DATALOG_AS_PROP_ACTION_DETAILS).Text(), u"");
  EXPECT_EQ(NumberIn(DATALOG_AS_PROP_REASON_DETAILS_ID), 0);
  // What the filter didn't give is null for a text and 0 for a number.
  EXPECT_EQ(Get(DATALOG_AS_PROP_NEUTRAL_LIST).vt, VT_NULL);
  EXPECT_EQ(NumberIn(DATALOG_AS_PROP_NEUTRAL_LIST_TYPE), 0);
}

TEST_F(DatalogTest, LeavesOutWhatIsNoVerdict) {
  // The second module is copied before the first is changed, so it lacks the property that marks
  // welcome mail and differs only by its missing reason.
  TestModule trusted = ActionScene::Filter(), silent = trusted;
  trusted.properties.push_back({ORVEL_ASEMSGPROPS_WHITELISTED, com::Variant(LONG(-1))});
  silent.work = [](IPropertyBag* bag, VARIANT*) { bag->Write(QLS_ACTIONS_PROP_DATALOG_REASON_ID, nullptr); };
  Send(trusted);
  Send(silent);
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
  // Switched off last: done earlier, it would keep the other two mails out of the log and hide
  // whether they are left out for their own reasons.
  config.SetNumber(u"ASDATALOG_LogDisable", 1);
  Send(ActionScene::Filter());
  EXPECT_EQ(DatalogRecords().size(), 0u);
}

}  // namespace
