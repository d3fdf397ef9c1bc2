// A module on the framework at work in a real engine. The module is another one than header checking in every point in
// which modules may differ.
#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "modules/framework/testing/module_scene.h"
#include "mta/module.h"
#include "mta/mta.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/system/path.h"

namespace {

using namespace mta_testing;
using testing::_;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

// Only the subject differs between the mails, and it alone steers what the module under test does.
Mail MailAbout(const std::string& subject) {
  return {.text = "Message-ID: <1@example.com>\r\nSubject: " + subject + "\r\n\r\nbody\r\n"};
}

class ModuleTest : public testing::Test {
 protected:
  // The string table has to lie in the folder before a verdict asks for its text.
  ModuleTest() {
    std::ofstream(sys::JoinPath(scene_.folder(), "m_other_module.strings")) << "ids_word = The word %s, %d times\n";
  }

  // The engine with a module of the test's before the other one.
  void Start(TestModule first = {.name = "first"}) {
    // The modules read their settings while the engine is built, so a test that needs a missing or
    // broken database prepares it before calling Start.
    engine_.emplace(std::vector{std::move(first)}, kSourceSubmission, std::vector<std::string>{"other_module"});
  }
  std::vector<std::string> Send(const std::string& subject) {
    TestMessage message(*engine_, MailAbout(subject));
    EXPECT_EQ(message.Process(), S_OK);
    // Copied into the fixture because the message ends with this function. Each Send overwrites
    // the results of the one before.
    acted_ = message.Get(ORVEL_ASEMSGPROPS_MODULE_NAME).Text();
    report_ = message.Get(QLS_ACTIONS_PROP_BLOCK_REPORT).Text();
    spam_ = message.Get(ORVEL_ASEMSGPROPS_SPAM);
    return scene_.NewLines("other_module");
  }
  framework_testing::ModuleScene scene_;
  std::optional<TestEngine> engine_;
  std::u16string acted_, report_;
  com::Variant spam_;
};

TEST_F(ModuleTest, WorksInItsOwnWay) {
  Start();
  // The lengths of the short and the long separator lines.
  const std::string dashes(55, '-'), long_dashes(74, '-');
  EXPECT_THAT(scene_.NewLines("other_module"),
              ElementsAre(dashes, "Other Module Version: 15.0.0.0", "Initializing config db configuration ...",
                          "Initializing registry configuration ...", "Initializing word ...",
                          "Initialization complete ...", dashes));

  EXPECT_THAT(Send("hello"),
              ElementsAre(long_dashes, ">> Message Initialization", "<< Message Initialization",
                          ">> Message Processing Block", "<< Message Processing Block", ">> Message Uninitialization",
                          "Forgetting the message", "<< Message Uninitialization", long_dashes));
  EXPECT_EQ(acted_, u"");
  EXPECT_NE(spam_.lVal, VARIANT_TRUE);

  Send("cheap watches");
  EXPECT_EQ(acted_, u"other_module");
  // The table's text has two places but only the word was filled in; a place without a value stays
  // as written, here %d.
  EXPECT_EQ(report_, u"The word cheap, %d times");
  EXPECT_EQ(spam_.iVal, VARIANT_TRUE);

  // Destroying the engine unloads the module, which brings its last lines.
  engine_.reset();
  EXPECT_THAT(scene_.NewLines("other_module"), ElementsAre(dashes, "Unloading Other Module module ...", dashes));
}

// Each subject makes the module fail in another way. Send still expects S_OK, so a failure must
// show up as one line in the log and not as a failed message.
TEST_F(ModuleTest, HasNoVerdictWhenItFails) {
  Start();
  const struct {
    const char* subject;
    const char* line;
  } cases[] = {
      {"com", "error: _com_error exception caught in MTAM_ProcessMessage3:"},
      {"standard", "error: [MTAM_ProcessMessage3:"},
      {"own", "error: [Context::ProcessMessage:7] 'own'"},
      {"unknown", "error: [MTAM_ProcessMessage3:"},
      {"torn", "error: [MTAM_ProcessMessage3:"},
  };
  for (const auto& c : cases) {
    EXPECT_THAT(Send(c.subject), Contains(StartsWith(c.line)).Times(1)) << c.subject;
    EXPECT_EQ(acted_, u"") << c.subject;
    EXPECT_NE(spam_.lVal, VARIANT_TRUE) << c.subject;
  }
  // The same engine still finds a hit after all the failures.
  Send("cheap watches");
  EXPECT_EQ(acted_, u"other_module");
}

// Without its database the module fails in MTAM_Init. Later messages must pass with no verdict and
// without a line from it.
TEST_F(ModuleTest, DoesNothingWhenItCouldNotStart) {
  std::filesystem::remove(sys::JoinPath(scene_.folder(), "other_module.mdb"));
  Start();
  EXPECT_THAT(scene_.NewLines("other_module"), Contains(StartsWith("error: _com_error exception caught in MTAM_Init")));
  EXPECT_THAT(Send("cheap watches"), IsEmpty());
  EXPECT_EQ(acted_, u"");
}

TEST_F(ModuleTest, AMailThatNobodyCanReadIsNotTakenForClean) {
  Start();
  // Send isn't used here because it expects S_OK, while this mail has to end with a status of its
  // own.
  EXPECT_EQ(TestMessage(*engine_, MailAbout("unreadable")).Process(), kUnreadableMail);
}

TEST_F(ModuleTest, WaitsForSettingsThatItCouldNotReadAtTheStart) {
  // A view that fails as a damaged or a locked file does.
  scene_.Execute("other_module.mdb", u"ALTER TABLE settings RENAME TO later");
  // The name settings still resolves, but reading it fails: two billion bytes are more than SQLite
  // allows in a value by default. This differs from a missing column, which isn't tried again by
  // itself.
  scene_.Execute("other_module.mdb", u"CREATE VIEW settings AS SELECT zeroblob(2000000000) AS is_on");
  Start();
  EXPECT_THAT(Send("cheap watches"), testing::Not(Contains(">> Message Processing Block")));
  scene_.Execute("other_module.mdb", u"DROP VIEW settings");
  scene_.Execute("other_module.mdb", u"ALTER TABLE later RENAME TO settings");
  // No refresh is requested here; the module reads the settings again on its own before this
  // message.
  Send("cheap watches");
  EXPECT_EQ(acted_, u"other_module");
}

TEST_F(ModuleTest, LooksAtNoMailOfBefore) {
  bool takes_mail = false;
  Start({.name = "first", .work = [&](IPropertyBag* bag, VARIANT*) {
           // Writing null takes the mail out of the bag before the other module sees it. The flag
           // is captured by reference, so the test can switch this on after the start.
           if (takes_mail) bag->Write(ORVEL_MTA_IMimeMessage, nullptr);
         }});
  // This hit leaves a mail in the module which, if it were kept, would make the next message a hit
  // as well.
  Send("cheap watches");
  EXPECT_EQ(acted_, u"other_module");
  takes_mail = true;
  TestMessage message(*engine_, MailAbout("cheap watches"));
  message.Process();
  EXPECT_EQ(message.Get(ORVEL_ASEMSGPROPS_MODULE_NAME).vt, VT_EMPTY);
  // Shows that the module did process the message, so the missing verdict doesn't come from
  // skipping it.
  EXPECT_THAT(scene_.NewLines("other_module"), Contains("<< Message Processing Block"));
}

// The old settings hold as long as the database is locked, and then the new ones come by themselves.
TEST_F(ModuleTest, ReadsSettingsThatCouldNotBeReadWithALaterMessage) {
  Start();
  // Committed at once, before the lock is taken, so the rollback below doesn't undo it.
  scene_.Execute("other_module.mdb", u"UPDATE settings SET word = 'hello'");
  const auto writer = scene_.Connect("other_module.mdb");
  // The second connection keeps the module from reading the database until it rolls back.
  writer->Execute(u"BEGIN EXCLUSIVE");
  scene_.RefreshModules(*engine_);
  // The refresh fails with E_FAIL, and the old word still gives a hit.
  EXPECT_THAT(Send("cheap watches"), Contains(HasSubstr("'Failed to open recordset' [HR: 0x80004005]")));
  EXPECT_EQ(acted_, u"other_module");

  writer->Execute(u"ROLLBACK TRANSACTION");
  // The lock is gone, so the pending refresh runs before this message and the new word already
  // counts for it.
  EXPECT_THAT(Send("hello"), Contains("Refresh Context required"));
  EXPECT_EQ(acted_, u"other_module");
  // After a successful read nothing is pending, and the old word no longer hits.
  EXPECT_THAT(Send("cheap watches"), testing::Not(Contains("Refresh Context required")));
  EXPECT_EQ(acted_, u"");

  // What the database lacks waits for the next change.
  scene_.Execute("other_module.mdb", u"ALTER TABLE settings DROP COLUMN word");
  scene_.RefreshModules(*engine_);
  EXPECT_THAT(scene_.NewLines("other_module"), Contains("error: no such column: word"));
  // The failed refresh isn't repeated with the message, and the last settings that were read, with
  // the word hello, stay in force.
  EXPECT_THAT(Send("hello"), testing::Not(Contains("Refresh Context required")));
  EXPECT_EQ(acted_, u"other_module");
}

}  // namespace
