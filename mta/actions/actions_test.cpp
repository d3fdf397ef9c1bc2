// What becomes of a mail on which a filter has a verdict, as people see it: the mail itself, and all that lies about
// afterwards.
#include <gmock/gmock.h>

#include <filesystem>

#include "mta/actions/testing/scene.h"
#include "mta/deeds.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/ado/open_file.h"
#include "platform/com/safearray.h"
#include "platform/com/stream.h"
#include "platform/smtp/pickup.h"
#include "platform/system/registry.h"
#include "platform/testing/clock.h"
#include "platform/testing/files.h"

namespace {

using namespace mta_testing;
using testing_support::FilesIn;

// The level sits in its own bits beside a flag saying that there is one; << binds tighter than |,
// so 9 is shifted first and the flag added after. The levels 9 and 15 must match those that
// SetSCLFlag in execution.cpp sets.
constexpr DWORD kJunk = kEngineHasSpamLevel | 9u << kEngineSpamLevelShift;
constexpr DWORD kWelcome = kEngineHasSpamLevel | 15u << kEngineSpamLevelShift;

// The result of the allow list for addresses: it also holds the bit that asks for a delay.
constexpr DWORD kAllowListHit = 0xF0020102;

// Its bytes are of many kinds, and stay as they are.
std::string MailWith(const std::string& subject) {
  // Copies are compared byte for byte, so the text holds what a parser would tidy up if it wrote
  // the mail anew: doubled blanks, a date that is none, a byte outside ASCII, a line with a lone
  // dot and a last line without an end.
  return "Message-ID: <1@example.org>\r\nFrom: \"Ann\" <ann@example.org>\r\nSubject: " + subject +
         "\r\nX-Odd:  two  blanks \r\nDate: today\r\n\r\nbody \xFF\r\n.\r\nno line end";
}

// Two recipients, so that copies into mailboxes show up as "bob cy" and the prefix of a forwarded
// subject has something to join.
const Mail kMail = {.text = MailWith("hello"), .recipients = {"bob@localhost", "cy@localhost"}};

// Takes the text from the first `before` up to the last `behind`, which has to lie after it.
// Either one missing gives "", and so does nothing between them: in `"listed",""` plus line end,
// both positions meet and the length is 0.
std::string Between(const std::string& text, const std::string& before, const std::string& behind) {
  const size_t begin = text.find(before), end = text.rfind(behind);
  if (begin == text.npos || end == text.npos) return "";
  return text.substr(begin + before.size(), end - begin - before.size());
}

// Each row of a test runs the same cycle: choose the settings, build an engine, process one mail,
// look at what is stored and recorded, then CleanUp so that the next row starts with empty
// folders.
class ActionsTest : public testing::Test {
 protected:
  // What lies about, in words, copies of the mail being whole: "file bob cy".
  std::string Stored(const std::string& subject) const {
    // The subject is the one the mail has after processing, so a tag must also be in the copies. A
    // forwarded copy puts the recipients before that: "bob@localhost, cy@localhost - [SPAM] -
    // hello". The file name pattern keeps the plain "hello", since the name comes from the subject
    // before tagging.
    const std::string mail = MailWith(subject), forward = MailWith("bob@localhost, cy@localhost - " + subject);
    const struct {
      const char* name;
      std::vector<std::string> found;
      const std::string* expected;  // null for any content
    } places[] = {
        {"quarantine", Quarantined(), &mail},
        {"file", FilesIn(saved_, "ann@example.org_bob@localhost_hello_*.eml"), &mail},
        {"bob", SentTo("bob@localhost"), &mail},
        {"cy", SentTo("cy@localhost"), &mail},
        {"forward", SentTo("admin@example.com"), &forward},
        {"global", SentTo("global@example.com"), &forward},
        {"global-csv", FilesIn(saved_, "global.csv"), nullptr},
        {"report", SentTo("ann@example.org"), nullptr},
    };
    std::string stored;
    for (const auto& place : places) {
      // Names are added in the order of the table, once for each copy, so an expected "file bob"
      // has to keep this order and a copy stored twice would show as "file file".
      for (const std::string& copy : place.found) {
        stored.append(stored.empty() ? "" : " ").append(place.name);
        EXPECT_TRUE(!place.expected || copy == *place.expected) << place.name << " holds\n" << copy;
      }
    }
    return stored;
  }

  std::vector<std::string> Quarantined() const {
    const std::string store = scene_.folder() + "/Quarantine/quarantine.edb";
    std::vector<std::string> copies;
    // A store that doesn't exist means that nothing was quarantined, which is the usual case here
    // and no failure.
    if (!sys::FileExists(store)) return copies;
    const auto connection = ado::OpenFile(store);
    const auto mails = connection->Execute(u"SELECT content FROM mails");
    for (; !mails->Eof(); mails->MoveNext()) copies.push_back(com::BytesOf(mails->Field(u"content").Value()));
    return copies;
  }

  // Mails that the engine lets pass when they come by.
  static std::vector<std::string> SentTo(const std::string& receiver) {
    // Ends the envelope lines at the head of a pickup file. What follows it is the mail itself.
    constexpr std::string_view kEnd = "\r\nx-orvel-smtp: end\r\n";
    std::vector<std::string> mails;
    for (const std::string& file : FilesIn(smtp::PickupFolder(), "ORVELQL*.eml")) {
      const size_t end = file.find(kEnd);
      // The marker starts with the line end of the last envelope line, so cutting there takes it
      // away. It is put back because the search below wants a receiver as a whole line, even when
      // it is the last one.
      const std::string envelope = file.substr(0, end) + "\r\n";
      // A file may name several receivers and then counts for each of them, so one file for bob
      // and cy gives a copy under both names.
      if (envelope.find("\r\nx-receiver:" + receiver + "\r\n") == file.npos) continue;
      mails.push_back(file.substr(end + kEnd.size()));
    }
    return mails;
  }

  // What the one CSV record says about the action; "none" without a record.
  std::string Recorded() const {
    const std::vector<std::string> files = FilesIn(saved_, "filter.csv");
    if (files.empty()) return "none";
    // The field before the action holds "listed" and the action ends the record. An action without
    // words yields "", which the tables keep apart from "none", where no file was written at all.
    std::string action = Between(files[0], "\"listed\",\"", "\"\r\n");
    const std::string path = Between(action, "<", ">");
    // The saved file has a name that can't be foreseen, so the path in angle brackets is replaced
    // by "file" to compare it. First the path must prove to be that of an existing file, hence
    // this has to run before CleanUp.
    if (!path.empty()) {
      EXPECT_TRUE(sys::FileExists(path)) << path;
      action.replace(action.find(path), path.size(), "file");
    }
    return action;
  }

  void CleanUp() const {
    // Without this, the copies and the CSV record of one row would be counted in the next. Only
    // the folder for saved mails is made again here.
    for (const std::string& folder :
         {saved_, smtp::PickupFolder(), scene_.folder() + "/mailboxes", scene_.folder() + "/Quarantine"}) {
      std::filesystem::remove_all(folder);
    }
    sys::MakeFolder(saved_);
  }

  // Must stay ahead of saved_, whose initializer asks it for the folder; members are initialized
  // in the order of their declaration.
  const ActionScene scene_;
  const std::string saved_ = scene_.folder() + "/saved";
};

// The first block takes the actions one by one, the second mixes them, the third has welcome mail
// and the last has source 5, where a mail is rejected rather than deleted. Flags are compared as a
// whole, so a row also fails on a flag too many.
TEST_F(ActionsTest, DoesWhatTheAdministratorChose) {
  const struct {
    DWORD source;
    DWORD actions;
    bool is_welcome;
    DWORD flags;
    const char* subject;
    const char* stored;
    const char* recorded;
  } cases[] = {
      {1, 0, false, 0, "hello", "", "none"},
      {1, 0x1, false, kEngineDelete, "hello", "", "none"},
      {1, 0x2, false, kEngineDelete, "hello", "file", "none"},
      {1, 0x4, false, kEngineDelete, "hello", "bob cy global global-csv", "none"},
      {1, 0x8, false, kEngineDelete, "hello", "forward", "none"},
      {1, 0x10, false, kJunk, "hello", "", "none"},
      {1, 0x20, false, kEngineModified, "[SPAM] - hello", "", "none"},
      {1, 0x40, false, 0, "hello", "", ""},
      {1, 0x80, false, 0, "hello", "report", "none"},
      {1, 0x200, false, 0, "hello", "", "none"},
      {1, 0x400, false, kEngineModified, "hello - listed", "", "none"},
      {1, 0x800, false, kEngineDelete, "hello", "quarantine", "none"},
      {1, 0x1000, false, 0, "hello", "", "none"},
      {1, 0x14E0, false, 0, "hello", "", ""},

      {1, 0xFFF, false, kEngineDelete, "hello", "", "Delete"},
      {1, 0xFFE, false, kEngineDelete, "hello", "quarantine", "Quarantined"},
      {1, 0x6E, false, kEngineDelete | kEngineModified, "[SPAM] - hello", "file bob cy forward global global-csv",
       "Move to Exchange Folder|Save to Folder <file>|Forward to Email|Tag Subject"},
      {1, 0x52, false, kJunk, "hello", "file", "Move to Junk Folder|Save to Folder <file>"},
      {1, 0x20A, false, 0, "hello", "file forward", "none"},
      {1, 0x4A0, false, kEngineModified, "[SPAM] - hello - listed", "report", "none"},

      {1, 0x20, true, kWelcome | kEngineModified | kEngineDelay, "[SPAM] - hello", "", "none"},
      {1, 0x4E, true, kWelcome | kEngineDelay, "hello", "", "Whitelisted"},
      {1, 0x1, true, kEngineDelete, "hello", "", "none"},

      {5, 0, false, kEngineReject, "hello", "", "none"},
      {5, 0xFFE, false, kEngineReject, "hello", "", "Reject email"},
      {5, 0x1042, false, kEngineDelay, "hello", "", "Delay email"},
      {5, 0x41, true, kWelcome, "hello", "", "Whitelisted"},
      {5, 0x1000, true, kWelcome, "hello", "", "none"},
  };
  // Some rows to read closely: 0xFFF has each lower action chosen, yet only the deletion and the
  // record remain. 0x52 saves a copy but moves to junk as well, so the mail isn't deleted. 0x14E0
  // asks for a delay at source 1, where none is possible: tag and report are dropped, and the
  // record is left without words.
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << "source " << c.source << std::hex << ", actions 0x" << c.actions
                                    << (c.is_welcome ? ", trusted" : ""));
    scene_.ChooseActions(c.actions);
    // Made anew for each row, as a welcome row changes the result and adds a property that must
    // not stay for the next one.
    TestModule filter = ActionScene::Filter();
    if (c.is_welcome) {
      filter.result = kAllowListHit;
      filter.properties.push_back({ORVEL_ASEMSGPROPS_WHITELISTED, com::Variant(LONG(-1))});
    }
    // Built after ChooseActions, because a running engine keeps the choice it has read until it
    // refreshes its settings.
    const TestEngine engine({filter}, c.source);
    TestMessage message(engine, kMail);
    EXPECT_EQ(message.Process(), S_OK);
    EXPECT_EQ(message.flags(), c.flags);
    // For a row without a tag this also proves that the mail stayed the same to the byte, with its
    // odd header and missing line end.
    EXPECT_EQ(message.Text(), MailWith(c.subject));
    EXPECT_EQ(Stored(c.subject), c.stored);
    EXPECT_EQ(Recorded(), c.recorded);
    CleanUp();
  }
}

// The second module does nothing but ask for kModuleNoNdr, so kEngineNoNdr among the flags tells
// that it was reached.
TEST_F(ActionsTest, LetsTheChainGoOnForMailThatIsDelivered) {
  const struct {
    DWORD actions;
    DWORD result;
    bool is_welcome;
    bool goes_on;
  } cases[] = {
      {0x200, kModuleStop, false, true}, {0x10, kModuleStop, false, false}, {0x200, kModuleStop, true, false},
      {0x200, kModuleAct, false, true},  {0x10, kModuleAct, false, false},  {0x1200, kModuleAct, false, true},
      {0x10, kModuleAct, true, true},    {0x1, kModuleAct, true, false},
  };
  // With 0x200 the mail goes to the inbox, and the chain goes on even if the filter said stop. For
  // welcome mail the filter's own result decides: kModuleStop ends the chain and kModuleAct
  // doesn't, unless the mail is deleted as with 0x1. In 0x1200 the delay first asks for the end,
  // and the delivery to the inbox, set up later, lifts that.
  for (const auto& c : cases) {
    scene_.ChooseActions(c.actions);
    TestModule filter = ActionScene::Filter();
    filter.result = c.result;
    if (c.is_welcome) filter.properties.push_back({ORVEL_ASEMSGPROPS_WHITELISTED, com::Variant(LONG(-1))});
    const TestEngine engine({filter, {.name = "next", .result = kModuleNoNdr}});
    TestMessage message(engine, kMail);
    EXPECT_EQ(message.Process(), S_OK);
    EXPECT_EQ(bool(message.flags() & kEngineNoNdr), c.goes_on) << std::hex << c.actions << ", " << c.result;
  }
}

// The other actions are carried out, the record tells only of these, and the next module judges the mail.
TEST_F(ActionsTest, DeliversMailOfWhichACopyCannotBeMade) {
  // Both statements make a place unusable rather than the action unknown, so the preparation or
  // the handler has to run into the failure.
  constexpr char16_t kNoFolder[] = u"UPDATE actions SET movetofolder = '/missing' WHERE stringid = 'antispam1'";
  constexpr char16_t kNoQuarantine[] = u"UPDATE Quarantine SET DBPath = '/proc/self'";
  const struct {
    DWORD actions;
    const char16_t* statement;
    std::vector<std::string> recipients;
    DWORD failed;
    const char* subject;
    const char* stored;
    const char* recorded;
  } cases[] = {
      {0x2, kNoFolder, kMail.recipients, 0x2, "[SPAM] - hello", "", "none"},
      {0x2, u"UPDATE actions SET movetofolder = NULL", kMail.recipients, 0x2, "[SPAM] - hello", "", "none"},
      {0x4, u"", {"bob@localhost", "eve@example.com"}, 0x4, "[SPAM] - hello", "", "none"},
      {0x6A, kNoFolder, kMail.recipients, 0x2, "[SPAM] - hello", "forward", "Forward to Email|Tag Subject"},
      {0x8, u"UPDATE actions SET forwardtoemail = ''", kMail.recipients, 0x8, "[SPAM] - hello", "", "none"},
      {0x8, u"UPDATE actions SET forwardtoemail = 'a@x; b@x'", kMail.recipients, 0x8, "[SPAM] - hello", "", "none"},
      {0x800, kNoQuarantine, kMail.recipients, 0x800, "[SPAM] - hello", "", "none"},
      {0x862, kNoQuarantine, kMail.recipients, 0x800, "[SPAM] - hello", "", "Tag Subject"},
  };
  // Where no mark was chosen, the subject is tagged all the same, so that recipients can tell the
  // mail from a good one. In the row 0x4 one recipient in another domain fails the action for
  // both, and bob must not keep a copy. In 0x6A the forwarding still takes place; in 0x862 the
  // saving, which the quarantine had displaced, isn't taken up again.
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << c.actions);
    scene_.ChooseActions(c.actions);
    if (*c.statement) scene_.Configure(c.statement);
    // The next module again shows by kEngineNoNdr that the chain goes on after the failure.
    const TestEngine engine({ActionScene::Filter(), {.name = "next", .result = kModuleNoNdr}});
    TestMessage message(engine, {.text = MailWith("hello"), .recipients = c.recipients});
    EXPECT_EQ(message.Process(), S_OK);
    // Tagging sets kEngineModified, which is masked out; what remains must be the next module's
    // flag alone, so the mail is neither deleted nor rejected.
    EXPECT_EQ(message.flags() & ~DWORD(kEngineModified), kEngineNoNdr);
    EXPECT_EQ(message.Get(ORVEL_ASEMSGPROPS_FAILED_MODULE_NAME).Text(), u"Middle Layer");
    std::vector<Deed> deeds = ReadDeeds(message.Get(ORVEL_MTAMSGPROPS_DEEDS).Text());
    std::erase_if(deeds, [](const Deed& deed) { return deed.actions == kNotRecorded; });  // there is no data log here
    // An assertion that ends the test, since the lines below read the first deed.
    ASSERT_EQ(deeds.size(), 1u);
    EXPECT_EQ(deeds[0].failed, c.failed);
    // An action counts either as done or as failed, not as both.
    EXPECT_EQ(deeds[0].actions & c.failed, 0u);
    EXPECT_EQ(message.Text(), MailWith(c.subject));
    EXPECT_EQ(Stored(c.subject), c.stored);
    EXPECT_EQ(Recorded(), c.recorded);
    CleanUp();
  }
}

// A module that doesn't give its number can't have a mail quarantined.
TEST_F(ActionsTest, DeliversMailWhoseActionsCannotBePrepared) {
  scene_.ChooseActions(0x800);
  TestModule filter = ActionScene::Filter();
  // Writing null over the number takes it away, so the failure arises while the quarantine is
  // being set up and not in the handler.
  filter.work = [](IPropertyBag* bag, VARIANT*) { bag->Write(QLS_ACTIONS_PROP_DATALOG_PLUGIN_ID, nullptr); };
  const TestEngine engine({filter});
  TestMessage message(engine, kMail);
  EXPECT_EQ(message.Process(), S_OK);
  // The replacement tag was carried out although the chosen action never got as far as the
  // handler.
  EXPECT_EQ(message.flags(), DWORD(kEngineModified));
  EXPECT_EQ(message.Text(), MailWith("[SPAM] - hello"));
  EXPECT_EQ(Stored("hello"), "");
}

// The tagged mail can't be written into its stream. The old one would be all that is left, so it stays and no copy
// counts.
TEST_F(ActionsTest, KeepsTheMailWhenItsTagCannotBeSaved) {
  // Saving a copy together with a tag: the copy alone would succeed, so this shows that it is
  // taken back when the tag fails.
  scene_.ChooseActions(0x22);
  const TestEngine engine({ActionScene::Filter()});
  const std::string path = scene_.folder() + "/mail.eml";
  ASSERT_TRUE(sys::ReplaceFile(path, kMail.text));
  com::Ptr<IStream> read_only;
  ASSERT_EQ(com::OpenFileStream(path, {}, &read_only), S_OK);
  TestMessage message(engine, kMail);
  // From here on the message reads and writes the file opened for reading only, and the result is
  // checked in that file rather than in message.Text().
  message.handle().SetIStream(read_only.get());
  // Unlike a copy that can't be made, this failure reaches the caller, and no flag may be left
  // that would delete the mail or call it modified.
  EXPECT_TRUE(FAILED(message.Process()));
  EXPECT_EQ(message.flags(), 0u);
  EXPECT_EQ(sys::ReadWholeFile(path), kMail.text);
  EXPECT_EQ(Stored("[SPAM] - hello"), "");
}

// What is chosen counts after the next look at the settings. While it can't be read, the old choice stays in force.
TEST_F(ActionsTest, FollowsTheAdministrator) {
  // Declared before the engine, which lives in the inner block, so that the clock is still there
  // when the engine goes.
  testing_support::TestClock clock;
  scene_.ChooseActions(0x1);
  {
    const TestEngine engine({ActionScene::Filter()});
    // Sends a new mail through the same engine and returns its flags, which tell the choice in
    // force: deleted for 0x1, junk for 0x10.
    const auto flags = [&] {
      TestMessage message(engine, kMail);
      EXPECT_EQ(message.Process(), S_OK);
      return message.flags();
    };
    const auto wait_for_refresh = [&] {
      // The calls of an earlier wait must go, or the second wait would find the old refresh and
      // return at once.
      engine.script().calls.clear();
      scene_.Refresh();
      clock.Sleep(10'000);
      // A reference, so the loop sees the calls that its own mails add. It goes on sending until
      // the filter is told of a refresh.
      const auto& calls = engine.script().calls;
      while (std::find(calls.begin(), calls.end(), "Filter InitMessage refresh") == calls.end()) flags();
    };
    scene_.ChooseActions(0x10);
    // The new choice is already stored, but the engine hasn't looked yet.
    EXPECT_EQ(flags(), kEngineDelete);
    wait_for_refresh();
    EXPECT_EQ(flags(), kJunk);

    scene_.ChooseActions(0x1);
    // With the table gone under another name, the refresh does take place but finds no actions to
    // read. Mails sent meanwhile must still be processed with S_OK.
    scene_.Configure(u"ALTER TABLE actions RENAME TO hidden");
    wait_for_refresh();
    EXPECT_EQ(flags(), kJunk);
    scene_.Configure(u"ALTER TABLE hidden RENAME TO actions");
    // No wait is needed this time: after a failed look, the very next mail makes the engine try
    // again.
    EXPECT_EQ(flags(), kEngineDelete);
  }
}

}  // namespace
