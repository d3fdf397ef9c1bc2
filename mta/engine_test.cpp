// The way of a message through the engine, seen from outside: what a caller gives and what it gets back.
#include <gmock/gmock.h>

#include <thread>

#include "contentservers/infofetch/infofetch.h"
#include "mime/mimeobj/mimeobj.h"
#include "mta/bag.h"
#include "mta/mail_parts.h"
#include "mta/module.h"
#include "mta/properties.h"
#include "mta/testing/engine.h"
#include "mta/worksheet.h"
#include "outside/scanfw/actions.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/testing/clock.h"

namespace {

using namespace mta_testing;
using testing::ElementsAre;
using testing::HasSubstr;

// Sent more than once to the same engine, it counts as repeated from the second time on, because
// the id stays the same. The scripted modules here take no notice of that.
constexpr char kMail[] = "Message-ID: <1@example.com>\r\nSubject: hello\r\n\r\nbody\r\n";

// GoogleTest makes a new fixture for each test. The installation is there before the test's body
// runs and outlives the engines made in it, which are local to the body.
class EngineTest : public testing::Test {
 protected:
  const EngineInstallation installation_;
};

// Changes the very mail object in the bag, not a copy of its text. The test's module also has to
// answer kModuleModified, which is how the engine learns of the change.
void SetSubject(IPropertyBag* bag, const char16_t* subject) {
  com::Variant mail;
  com::Check(bag->Read(ORVEL_MTA_IMimeMessage, &mail, nullptr));
  com::Check(mail.Object<IMimeEntity>()->SetHeader("Subject", subject));
}

// The flags of all modules that ran are joined: a delete from the first and a no-NDR from the
// second give both.
TEST_F(EngineTest, TurnsTheResultsOfModulesIntoFlags) {
  struct Case {
    DWORD first, second;
    DWORD flags;
    bool second_runs;
  };
  // In the fourth case the first module stops the chain, so the second one's reject doesn't count.
  // The last sets every bit outside the mask and expects no flags and a chain that goes on, so
  // such bits have no effect.
  const Case cases[] = {
      {0, 0, 0, true},
      {kModuleDelete, kModuleNoNdr, kEngineDelete | kEngineNoNdr, true},
      {kModuleReject, kModuleDelay, kEngineReject | kEngineDelay, true},
      {kModuleStop | kModuleDelete, kModuleReject, kEngineDelete, false},
      {~DWORD(kModuleStop | kModuleAct | 0x17C), 0, 0, true},
  };
  for (const Case& c : cases) {
    TestEngine engine({{.name = "first", .result = c.first}, {.name = "second", .result = c.second}});
    // Drops the calls recorded so far, because the list is compared as a whole below.
    engine.script().calls.clear();
    TestMessage message(engine, {.text = kMail});
    EXPECT_EQ(message.Process(), S_OK);
    EXPECT_EQ(message.flags(), c.flags);
    EXPECT_EQ(message.Text(), kMail);
    const std::vector<std::string> all = {"first InitMessage",  "first ProcessMessage",  "first UnInitMessage",
                                          "second InitMessage", "second ProcessMessage", "second UnInitMessage"};
    // The first three entries are the first module's full round: a module that stops the chain
    // still gets its UnInitMessage.
    EXPECT_EQ(engine.script().calls, c.second_runs ? all : std::vector(all.begin(), all.begin() + 3));
  }
}

// The counts tell the story. The first module collects one text and empties the kept list; the
// second gets that emptied list, so 0 shows that nothing was collected anew. Then a part is added
// and kModuleModified returned, and the last module finds 2, which only a fresh collection can
// give.
TEST_F(EngineTest, CollectsTheTextsOfAMailOnceUntilAModuleChangesIt) {
  const auto mail_in = [](IPropertyBag* bag) { return ReadProperty(bag, ORVEL_MTA_IMimeMessage); };
  std::vector<size_t> counts;
  const auto look = [&](IPropertyBag* bag, VARIANT*) {
    const com::Ptr<Worksheet> sheet = Worksheet::In(bag);
    counts.push_back(ShownTexts(mail_in(bag)->Object<IMimeMessage>().get(), sheet.get()).size());
    for (auto& [mail, texts] : sheet->shown_texts) texts.clear();  // the next module finds what was kept
  };
  const auto add = [&](IPropertyBag* bag, VARIANT*) {
    com::Ptr<IMimeEntity> part;
    com::Check(mail_in(bag)->Object<IMimeEntity>()->AddBodyPart("text/plain", part.Out()));
  };
  const TestEngine engine({{.name = "first", .work = look},
                           {.name = "second", .work = look},
                           {.name = "changes", .result = kModuleModified, .work = add},
                           {.name = "last", .work = look}});
  TestMessage message(engine, {.text = "Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\n\r\na\r\n--b--\r\n"});
  EXPECT_EQ(message.Process(), S_OK);
  EXPECT_THAT(counts, ElementsAre(1, 0, 2));
}

// No sender need wait for an engine that takes all mail.
TEST_F(EngineTest, SaysWhetherItTurnsMailAway) {
  const auto database = ado::OpenFile(installation_.folder() + "/config.mdb");
  // Each call builds a new engine, which reads the settings as it starts. So a change in the
  // database counts at once, without the wait that the next test needs.
  const auto takes_all = [](std::vector<TestModule> others) {
    const TestEngine engine(std::move(others), kSourceEndOfData, {"listroute", "ipallow", "recipcheck", "greylisting"});
    TestMessage message(engine, {.text = kMail});
    EXPECT_EQ(message.Process(), S_OK);
    return (message.flags() & kEngineTurnsNoneAway) != 0;
  };
  EXPECT_TRUE(takes_all({}));
  // A module that gives no answer counts as one that may turn mail away.
  EXPECT_FALSE(takes_all({{.name = "one that does not say"}}));
  database->Execute(u"UPDATE recipcheck SET enabled = 1");
  EXPECT_FALSE(takes_all({}));
  // Switched off again, so that the last expectation rests on greylisting alone.
  database->Execute(u"UPDATE recipcheck SET enabled = 0");
  database->Execute(u"UPDATE edt SET greylist = 1");
  EXPECT_FALSE(takes_all({}));
}

// Greylisting is switched on, and sees no message that would let it read that.
TEST_F(EngineTest, AWelcomeMailDoesNotHideThatSettingsHaveChanged) {
  // Declared before the engine, so that it is in place when polling starts and is still there when
  // the engine goes down.
  testing_support::TestClock clock;
  const auto database = ado::OpenFile(installation_.folder() + "/config.mdb");
  database->Execute(u"UPDATE edt SET ipallow = 1");
  database->Execute(u"INSERT INTO ipallow (ip) VALUES ('192.0.2.0/24')");
  // One engine for the whole test: the point is that a running engine notices the change, not that
  // a new one reads it.
  const TestEngine engine({}, kSourceEndOfData, {"ipallow", "greylisting"});
  const auto takes_all = [&] {
    TestMessage message(engine, {.text = kMail});
    com::Variant ip(u"192.0.2.1");
    message.handle().setProp(ORVEL_MTAMSGPROPS_CONNECTION_SERVER_IP_ADDRESS, &ip);
    EXPECT_EQ(message.Process(), S_OK);
    return (message.flags() & kEngineTurnsNoneAway) != 0;
  };
  // Shows the state before the change; without it, a flag that is missing from the start would
  // pass for success.
  EXPECT_TRUE(takes_all());
  database->Execute(u"UPDATE edt SET greylist = 1");
  installation_.Refresh();
  clock.Sleep(10'000);
  bool is_seen = false;
  // Sends a new message every 10 milliseconds, up to 500 times, and stops at the first answer
  // without the flag. That gives the other thread about five seconds before the test fails.
  for (int i = 0; i < 500 && !is_seen; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));  // the registry is read on another thread
    is_seen = !takes_all();
  }
  EXPECT_TRUE(is_seen);
}

// The first module ends the chain in different ways. "filter", with index 8999, must not run in
// any case; "last", with index 9000, shows whether the right to run at the end holds.
TEST_F(EngineTest, TheLastModulesAlsoSeeMailThatHasStoppedTheChain) {
  const std::pair<const char16_t*, com::Variant> tagging = {QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME,
                                                            com::Variant(u"spf")};
  const std::pair<const char16_t*, com::Variant> reason = {QLS_ACTIONS_PROP_BLOCK_REPORT, com::Variant(u"forged")};
  struct Case {
    DWORD source;
    TestModule first;
    bool last_runs;
  };
  // A plain stop and a tagging verdict leave the last module its turn, on submission and outbound
  // alike. A delete takes it away, as there is no mail left to work on, and at the end of data
  // LoadModules doesn't give that right in the first place.
  const Case cases[] = {
      {kSourceSubmission, {.name = "allow", .result = kModuleStop}, true},
      {kSourceSubmission, {.name = "tag", .result = kModuleAct, .properties = {tagging, reason}}, true},
      {kSourceOutbound, {.name = "allow", .result = kModuleStop}, true},
      {kSourceSubmission, {.name = "delete", .result = kModuleStop | kModuleDelete}, false},
      {kSourceEndOfData, {.name = "allow", .result = kModuleStop}, false},
  };
  for (const Case& c : cases) {
    TestEngine engine({c.first, {.name = "filter", .index = 8999}, {.name = "last", .index = 9000}}, c.source);
    EXPECT_EQ(TestMessage(engine, {.text = kMail}).Process(), S_OK);
    EXPECT_THAT(engine.script().calls, testing::Contains("filter ProcessMessage").Times(0)) << c.first.name;
    // The bool serves as the count: exactly one call when true, none when false.
    EXPECT_THAT(engine.script().calls, testing::Contains("last ProcessMessage").Times(c.last_runs)) << c.first.name;
  }
}

// The second module changes nothing and returns 0, yet the flag of the first has to last to the
// end, and the new text has to reach the caller's stream with the body unharmed.
TEST_F(EngineTest, SavesWhatAModuleChanged) {
  TestEngine engine({{.name = "tagger",
                      .result = kModuleModified,
                      .work = [](IPropertyBag* bag, VARIANT*) { SetSubject(bag, u"changed"); }},
                     {.name = "other"}});
  TestMessage message(engine, {.text = kMail});
  EXPECT_EQ(message.Process(), S_OK);
  EXPECT_EQ(message.flags(), kEngineModified);
  EXPECT_THAT(message.Text(), HasSubstr("Subject: changed\r\n"));
  EXPECT_THAT(message.Text(), HasSubstr("\r\n\r\nbody\r\n"));
}

// A module that fails ends the message, which the caller then delivers unscanned. The next one finds all in order.
TEST_F(EngineTest, FailsAMessageWhoseModuleFails) {
  struct Case {
    TestModule module;
    LONG result;
    const char16_t* failed_module;
    std::vector<std::string> calls;
  };
  const std::vector<std::string> init = {"bad InitMessage"};
  const std::vector<std::string> process = {"bad InitMessage", "bad ProcessMessage", "bad UnInitMessage"};
  const std::vector<std::string> all = {"bad InitMessage",  "bad ProcessMessage",  "bad UnInitMessage",
                                        "good InitMessage", "good ProcessMessage", "good UnInitMessage"};
  // The case that throws differs in two ways: no UnInitMessage follows, and no module is named as
  // the failed one.
  const Case cases[] = {
      {{.name = "bad", .fails = ModuleStep::kInitMessage}, E_FAIL, u"bad", init},
      {{.name = "bad", .raises = ModuleStep::kInitMessage}, E_FAIL, u"bad", init},
      {{.name = "bad", .fails = ModuleStep::kProcessMessage}, E_FAIL, u"bad", process},
      {{.name = "bad", .raises = ModuleStep::kProcessMessage}, E_FAIL, u"bad", process},
      {{.name = "bad", .throws = ModuleStep::kProcessMessage}, E_FAIL, u"", {"bad InitMessage", "bad ProcessMessage"}},
      {{.name = "bad", .fails = ModuleStep::kUnInitMessage}, S_OK, u"bad", all},
      {{.name = "bad", .raises = ModuleStep::kUnInitMessage}, S_OK, u"bad", all},
  };
  for (const Case& c : cases) {
    TestEngine engine({c.module, {.name = "good", .result = kModuleDelete}});
    engine.script().calls.clear();
    TestMessage message(engine, {.text = kMail});
    EXPECT_EQ(message.Process(), c.result);
    // A failed message gives the caller no flags, whatever the modules would have answered. Where
    // the chain goes on, the good module's delete counts as usual.
    EXPECT_EQ(message.flags(), c.result == S_OK ? DWORD(kEngineDelete) : 0);
    EXPECT_EQ(message.Get(ORVEL_ASEMSGPROPS_FAILED_MODULE_NAME).Text(), c.failed_module);
    EXPECT_EQ(engine.script().calls, c.calls);

    // Mends the module in the script while the engine stays the same. A failed message leaves its
    // mail in the retriever, so the next one shows that loading over it works and that nothing of
    // the failure carries over.
    engine.script().modules[0] = {.name = "bad"};
    TestMessage next(engine, {.text = kMail});
    EXPECT_EQ(next.Process(), S_OK);
    EXPECT_EQ(next.flags(), kEngineDelete);
  }
}

// Both fail in UnInitMessage, the step that lets the chain go on, so the second failure does
// happen and must not replace the first name.
TEST_F(EngineTest, RemembersTheFirstOfTwoFailedModules) {
  TestEngine engine({{.name = "first", .fails = ModuleStep::kUnInitMessage},
                     {.name = "second", .fails = ModuleStep::kUnInitMessage}});
  TestMessage message(engine, {.text = kMail});
  EXPECT_EQ(message.Process(), S_OK);
  EXPECT_EQ(message.Get(ORVEL_ASEMSGPROPS_FAILED_MODULE_NAME).Text(), u"first");
}

// Covers both how SplitRecipients sums up a list and how the domain of a single address is found
// and compared.
TEST_F(EngineTest, TellsLocalRecipientsFromOthers) {
  struct Case {
    std::vector<std::string> recipients;
    DWORD kinds;
  };
  // A name without an @ is local if it is "Postmaster", but "localhost" alone is no domain. With a
  // quoted @ in the name, the domain is what follows the last one. The addresses with # show that
  // such marks are compared as plain text and don't act as part of a search.
  const Case cases[] = {
      {{"ann@localhost", "bob@LocalHost"}, kOnlyLocalRecipients},
      {{"ann@localhost", "bob@example.com"}, kLocalAndRemoteRecipients},
      {{"bob@example.com"}, kNoLocalRecipients},
      {{}, kNoLocalRecipients},
      {{"localhost"}, kNoLocalRecipients},
      {{"bob@localho\u017Ft"}, kOnlyLocalRecipients},  // another form of the letter
      {{"Postmaster"}, kOnlyLocalRecipients},
      {{"\"a@example.com\"@localhost"}, kOnlyLocalRecipients},
      {{"a@localhost#"}, kNoLocalRecipients},
      {{"a@x# OR entry=#localhost"}, kNoLocalRecipients},
  };
  // One engine serves all cases, so the domain list that is read for the first message is used for
  // the later ones too.
  TestEngine engine({{.name = "any"}});
  for (const Case& c : cases) {
    TestMessage message(engine, {.text = kMail, .recipients = c.recipients});
    EXPECT_EQ(message.Process(), S_OK);
    EXPECT_EQ(message.Get(ORVEL_MTASMTP_MC_Recipients).ulVal, c.kinds) << testing::PrintToString(c.recipients);
  }
}

// By the first 250 characters of its id, and for each engine of its own.
TEST_F(EngineTest, KnowsAMessageThatComesAgain) {
  TestEngine engine({{.name = "any"}});
  TestEngine other({{.name = "any"}}, kSourceOutbound);
  const auto is_repeated = [](const TestEngine& to, const std::string& id) {
    TestMessage message(to, {.text = "Message-ID: " + id + "\r\n\r\n"});
    EXPECT_EQ(message.Process(), S_OK);
    return message.Get(ORVEL_MTAMSGPROPS_IS_REPEATED).ulVal;
  };
  const std::string long_id(250, 'x');
  EXPECT_EQ(is_repeated(engine, long_id + "1"), 0u);
  EXPECT_EQ(is_repeated(engine, long_id + "2"), 1u);
  EXPECT_EQ(is_repeated(other, long_id + "1"), 0u);
  // An id that really differs is new, so the 1 above doesn't come from the engine simply having
  // had a message before.
  EXPECT_EQ(is_repeated(engine, "<2@example.com>"), 0u);
}

// What modules find in the message's property holder while they work, and what is left of it afterwards.
TEST_F(EngineTest, GivesModulesTheMailInItsForms) {
  // The content types are written in mixed case on purpose, as they must be recognised regardless
  // of it. The returned mail is the third part, so the first two have to be passed over.
  constexpr char kReport[] =
      "Message-ID: <2@example.com>\r\n"
      "Received: from a.example.com ([192.0.2.1]) by b\r\n"
      "Content-Type: MULTIPART/Report; report-type=delivery-status; boundary=b\r\n\r\n"
      "--b\r\n\r\nSorry.\r\n"
      "--b\r\nContent-Type: message/Delivery-Status\r\n\r\nReporting-MTA: dns; example.com\r\n"
      "--b\r\nContent-Type: Message/RFC822\r\n\r\nSubject: returned\r\n\r\n"
      "--b--\r\n";
  // Filled while the module runs, because the bag no longer has the mail once Process returns.
  std::u16string returned;
  com::Variant servers;
  const auto look = [&](IPropertyBag* bag, VARIANT* channels) {
    com::Variant embedded, retriever;
    com::Check(bag->Read(ORVEL_MTA_EmbeddedMimeMessage, &embedded, nullptr));
    returned = FirstHeader(embedded.Object<IMimeEntity>().get(), "Subject").value_or(u"");
    com::Check(bag->Read(ORVEL_MTA_InfoRetriever, &retriever, nullptr));
    com::Check(retriever.Object<IInfoRetriever>()->GetProp(infofetch::kGetAllIps, &servers));
    EXPECT_EQ(channels[QLCHAN_ENGINE_PATH].vt, VT_BSTR);
  };
  TestEngine engine({{.name = "reader", .work = look}});
  TestMessage message(engine, {.text = kReport});
  EXPECT_EQ(message.Process(), S_OK);
  EXPECT_EQ(returned, u"returned");
  // The report has one Received line, so there is one address, ended by a semicolon.
  // NoteWhoIsJudged relies on this form.
  EXPECT_EQ(servers.Text(), u"192.0.2.1;");
  // The three forms of the mail must be gone although the message object still exists; a reference
  // left in the bag would keep the mail in memory.
  for (const char16_t* name :
       {ORVEL_MTA_IMimeMessage.text, ORVEL_MTA_IStream.text, ORVEL_MTA_EmbeddedMimeMessage.text}) {
    EXPECT_EQ(message.Get(name).vt, VT_EMPTY);
  }
}

// Nothing that an earlier module wrote may count as the verdict of a later one.
TEST_F(EngineTest, StartsEachModuleWithoutAVerdict) {
  com::Variant id, spam;
  TestEngine engine({{.name = "first",
                      .properties = {{QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, com::Variant(u"spf")},
                                     {ORVEL_ASEMSGPROPS_SPAM, com::Variant(LONG(-1))}}},
                     {.name = "second", .work = [&](IPropertyBag* bag, VARIANT*) {
                        // The results are not checked, because a missing property is what the test
                        // hopes for here. The variant then stays VT_EMPTY.
                        bag->Read(QLS_ACTIONS_PROP_ACTIONING_MODULE_NAME, &id, nullptr);
                        bag->Read(ORVEL_ASEMSGPROPS_SPAM, &spam, nullptr);
                      }}});
  TestMessage message(engine, {.text = kMail});
  EXPECT_EQ(message.Process(), S_OK);
  EXPECT_EQ(id.vt, VT_EMPTY);
  EXPECT_EQ(spam.vt, VT_I4);
}

// The second module writes 0 over the -1 of the first, and the third must still read true. The
// engine therefore has to bring an earlier objection back rather than leave the last value
// standing.
TEST_F(EngineTest, AnObjectionStaysKnownToAllLaterModules) {
  bool is_spam = false;
  TestEngine engine(
      {{.name = "objects", .properties = {{ORVEL_ASEMSGPROPS_SPAM, com::Variant(LONG(-1))}}},
       {.name = "finds nothing", .properties = {{ORVEL_ASEMSGPROPS_SPAM, com::Variant(LONG(0))}}},
       {.name = "asks", .work = [&](IPropertyBag* bag, VARIANT*) { is_spam = IsTrue(bag, ORVEL_ASEMSGPROPS_SPAM); }}});
  TestMessage message(engine, {.text = kMail});
  EXPECT_EQ(message.Process(), S_OK);
  EXPECT_TRUE(is_spam);
}

}  // namespace
