// The recipient check in a real engine, against the own list and a directory.
#include <gmock/gmock.h>

#include <thread>

#include "modules/framework/testing/module_scene.h"
#include "modules/recipcheck/core.h"
#include "mta/deeds.h"
#include "mta/properties.h"
#include "outside/scanfw/actions.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/system/registry.h"
#include "platform/testing/directory_server.h"
#include "platform/testing/files.h"
#include "platform/text/convert.h"

namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing_support::DirectoryServer;

// The words that Verdict() returns for a mail that is not refused: the first when the spam flag
// was written as false, the second when it was not written.
constexpr char kPassed[] = "passed", kNoVerdict[] = "no verdict";

// Prepares the databases with the users a and b and a threshold of 3, but leaves the start of the
// engine to each test, so that a test can change the registry or the databases before the modules
// read them.
class RecipientCheckTest : public testing::Test, protected framework_testing::ModuleScene {
 protected:
  RecipientCheckTest() {
    Execute("userlist.mdb", u"INSERT INTO usertable VALUES ('a', 'a@localhost'), ('b', 'b@localhost')");
    Execute("config.mdb", u"UPDATE recipcheck SET enabled = 1, threshold = 3");
  }
  // A second call replaces the running engine.
  void Start() { engine_.emplace(std::vector<mta_testing::TestModule>{{"first"}}, kSourceEndOfData, kLibraries); }
  // The modules keep their settings until a refresh, so a change needs both steps. Tests that call
  // Execute alone show what is noticed without one.
  void Configure(std::u16string_view statement) {
    Execute("config.mdb", statement);
    RefreshModules(*engine_);
  }

  // The recipient for which the mail is refused, or one of the two words.
  // What the journal tells of a mail.
  std::string Deeds() {
    mta_testing::TestMessage message(*engine_, {.text = "Message-ID: <x@y>\r\n\r\n", .recipients = {"x@localhost"}});
    EXPECT_EQ(message.Process(), S_OK);
    return text::ToUtf8(message.Get(ORVEL_MTAMSGPROPS_DEEDS).Text());
  }
  // Sends one mail through the engine; refused holds the names already turned away, separated by
  // newlines.
  std::string Verdict(std::vector<std::string> recipients, std::u16string_view refused = u"") {
    mta_testing::TestMessage message(*engine_,
                                     {.text = "Message-ID: <x@y>\r\n\r\n", .recipients = std::move(recipients)});
    com::Variant names(refused);
    if (!refused.empty()) message.handle().setProp(ORVEL_MTAMSGPROPS_REFUSED_RECIPIENTS, &names);
    EXPECT_EQ(message.Process(), S_OK);
    const com::Variant spam = message.Get(ORVEL_ASEMSGPROPS_SPAM);
    // The engine may reject only when the flag is there and true, so a mail without a verdict must
    // come out with no flags.
    EXPECT_EQ(message.flags(), spam.vt == VT_BOOL && spam.boolVal ? DWORD(kEngineReject) : 0u);
    if (!message.flags()) return spam.vt == VT_BOOL ? kPassed : kNoVerdict;
    EXPECT_EQ(message.Get(QLS_ACTIONS_PROP_DATALOG_REASON_ID).Number(), 70001);
    return text::ToUtf8(message.Get(QLS_ACTIONS_PROP_MAIL_ALTERNATE_RECIPIENT).Text());
  }
  std::vector<std::string> Lines() { return NewLines("ase_dirharvest"); }

  const std::vector<std::string> kLibraries = {"recipcheck"};
  std::optional<mta_testing::TestEngine> engine_;
};

TEST_F(RecipientCheckTest, RefusesAtTheThresholdOrWhenNobodyIsKnown) {
  Start();
  // With nobody known, the first unknown recipient is enough, so x and y are refused at x. With
  // somebody known, the threshold of 3 decides: x, a, y passes with two unknown, and a, x, y, z, b
  // is refused at z, the third. Recipients of other domains, and of subdomains too, do not count.
  const std::pair<std::vector<std::string>, const char*> cases[] = {
      {{"A@LocalHost"}, kPassed},
      {{"\"a\"@localhost"}, kPassed},
      {{"x@localhost", "y@localhost"}, "x@localhost"},
      {{"x@localhost", "a@localhost", "y@localhost"}, kPassed},
      {{"a@localhost", "x@localhost", "y@localhost", "z@localhost", "b@localhost"}, "z@localhost"},
      {{"x@example.org"}, kNoVerdict},
      {{"a@localhost", "x@example.org", "y@sub.localhost", "\"z@localhost\"@example.org"}, kPassed},
      {{"x@example.org", "\"a@example.org\"@localhost"}, "\"a@example.org\"@localhost"},
      {{"postmaster"}, "postmaster"},
  };
  for (const auto& [recipients, verdict] : cases) EXPECT_EQ(Verdict(recipients), verdict) << recipients.back();

  // A negative threshold works like 1, so x is refused although a is known.
  Configure(u"UPDATE recipcheck SET threshold = -1");
  EXPECT_EQ(Verdict({"a@localhost", "x@localhost"}), "x@localhost");
  Configure(u"INSERT INTO DOMAIN_LIST (entry) VALUES (' Example.org ')");
  EXPECT_EQ(Verdict({"x@example.org"}), "x@example.org");
  // A value other than 1 switches the check off here.
  Configure(u"UPDATE recipcheck SET enabled = 2");
  EXPECT_EQ(Verdict({"x@localhost"}), kNoVerdict);
}

TEST_F(RecipientCheckTest, CountsWhomTheServerHasTurnedAwayByName) {
  Start();
  EXPECT_EQ(Verdict({"a@localhost"}, u"x@localhost\ny@localhost\nb@localhost\nz@example.org"), kPassed);
  EXPECT_EQ(Verdict({"a@localhost"}, u"x@localhost\ny@localhost\nz@localhost"), "z@localhost");
  // Nobody is known, and x is named before y because refused names are added behind the list.
  EXPECT_EQ(Verdict({"x@localhost"}, u"y@localhost"), "x@localhost");
  // Even a refused name is looked up: b is known, so the single unknown x stays below the
  // threshold.
  EXPECT_EQ(Verdict({"x@localhost"}, u"b@localhost"), kPassed);
}

TEST_F(RecipientCheckTest, BelievesTheServerThatHasTheMailboxes) {
  sys::RegKey key;
  key.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Smtp");
  key.SetText(u"MailServer", u"smtp://127.0.0.1:1");
  Start();
  // None of the four is in the user list, yet the mail passes, because only the refusals of the
  // server count here.
  EXPECT_EQ(Verdict({"alias@localhost", "a+shop@localhost", "anybody@localhost", "x@localhost"}), kPassed);
  // Two refusals stay below the threshold, though no recipient is in the user list: the rule for
  // mails in which nobody is known does not apply here.
  EXPECT_EQ(Verdict({"alias@localhost"}, u"x@localhost\ny@localhost"), kPassed);
  EXPECT_EQ(Verdict({"alias@localhost"}, u"x@localhost\ny@localhost\nz@example.org\nb@localhost"), "b@localhost");
}

TEST_F(RecipientCheckTest, KnowsTheAddressesOfMailingLists) {
  Start();
  // Before the list exists, its address is an unknown recipient like others.
  EXPECT_EQ(Verdict({"news@localhost"}), "news@localhost");
  Configure(u"INSERT INTO ls_settings (listname, domain) VALUES ('News', 'localhost')");
  // The name matches in either case, and the address for unsubscribing belongs to the list as
  // well.
  for (const char* address : {"news@localhost", "NEWS-unsubscribe@localhost"}) EXPECT_EQ(Verdict({address}), kPassed);
  // The list counts as somebody known, so the threshold decides: x and y pass, and z in the next
  // mail is the third.
  EXPECT_EQ(Verdict({"news@localhost", "x@localhost", "y@localhost"}), kPassed);
  EXPECT_EQ(Verdict({"news@localhost", "x@localhost", "y@localhost", "z@localhost"}), "z@localhost");
  Configure(u"DELETE FROM ls_settings");
  EXPECT_EQ(Verdict({"news@localhost"}), "news@localhost");
}

TEST_F(RecipientCheckTest, GivesNoVerdictUntilItsSettingsCanBeRead) {
  Execute("config.mdb", u"UPDATE recipcheck SET id = 2");
  Start();
  EXPECT_EQ(Verdict({"x@localhost"}), kNoVerdict);
  // Execute without a refresh is enough, since InitMessage reads settings that are not current
  // again with each mail.
  Execute("config.mdb", u"UPDATE recipcheck SET id = 1");
  EXPECT_EQ(Verdict({"x@localhost"}), "x@localhost");
  // After a failed reload the earlier settings are not used any further, and the mail passes with
  // the reason in the journal.
  Configure(u"DROP TABLE ldap_settings");
  EXPECT_EQ(Verdict({"x@localhost"}), kNoVerdict);
  EXPECT_THAT(Deeds(), HasSubstr("The settings cannot be read"));
  EXPECT_THAT(Lines(), Contains(HasSubstr("error: Error loading settings")));
}

TEST_F(RecipientCheckTest, GivesNoVerdictWithoutAUserDatabase) {
  // The file has to go before the engine starts and opens it. The reason must then show up both in
  // the journal of the mail and in the log.
  sys::DeleteFile(folder() + "/userlist.mdb");
  Start();
  EXPECT_EQ(Verdict({"x@localhost"}), kNoVerdict);
  EXPECT_THAT(Deeds(), HasSubstr("userlist.mdb"));
  EXPECT_THAT(Lines(), Contains(HasSubstr("error: The users cannot be looked up: ")));
}

TEST_F(RecipientCheckTest, TakesTheRecipientsOfATestFileWhileOneIsNamed) {
  const std::string file = folder() + "/recipients";
  sys::RegKey product;
  product.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15");
  product.SetText(u"testrecipfile", text::FromUtf8(file));
  Start();
  // The file is read anew for each mail, so replacing it needs no refresh, unlike the registry
  // value that names it.
  sys::ReplaceFile(file, "x@far y@far\tz@far\r\na@localhost\n");
  // The addresses at far are three unknown ones and reach the threshold although a is known. The
  // empty word means refused without a name.
  EXPECT_EQ(Verdict({"a@localhost"}), "");
  EXPECT_THAT(Lines(), Contains("1.Checking if user a@localhost exists"));
  // A file without addresses leaves nobody to count, so even the unknown x passes.
  sys::ReplaceFile(file, "\n");
  EXPECT_EQ(Verdict({"x@localhost"}), kPassed);
  product.DeleteValue(u"testrecipfile");
  RefreshModules(*engine_);
  EXPECT_EQ(Verdict({"x@localhost"}), "x@localhost");
}

TEST_F(RecipientCheckTest, FollowsTheDirectorysSettingsAndItsReturn) {
  DirectoryServer directory({.entries = DirectoryServer::User("d", "mail: d@localhost\n")});
  Start();
  Configure(directory.SettingsStatement() + u", enabled = 1, [password] = '#)#)'");
  // The own list knows a, but the directory is asked in its place and has only d.
  EXPECT_EQ(Verdict({"a@localhost"}), "a@localhost");

  Configure(u"UPDATE ldap_settings SET bind_method = 2");
  EXPECT_EQ(Verdict({"a@localhost"}), kNoVerdict);
  Configure(u"UPDATE ldap_settings SET bind_method = 0");
  EXPECT_EQ(Verdict({"d@localhost"}), kPassed);

  directory.Stop();
  EXPECT_EQ(Verdict({"a@localhost"}), kNoVerdict);
  directory.Start();
  // The failed connection is tried again after this pause.
  clock().Sleep(30'000);
  // Discards the lines so far, so that the check below sees only those of the next mail and proves
  // that the directory came back without a refresh.
  Lines();
  EXPECT_EQ(Verdict({"a@localhost"}), "a@localhost");
  EXPECT_THAT(Lines(), Not(Contains("Refresh Context")));

  // With the directory switched off the own list answers again, and it knows a.
  Configure(u"UPDATE ldap_settings SET enabled = 0");
  EXPECT_EQ(Verdict({"a@localhost"}), kPassed);
}

TEST_F(RecipientCheckTest, TellsTheJournalAndOnceTheAdministratorThatItCannotAsk) {
  DirectoryServer directory({.entries = DirectoryServer::User("d", "mail: d@localhost\n")});
  Execute("config.mdb", directory.SettingsStatement() +
                            text::Format(u", enabled = 1, bind_method = 1, [user] = '%S'", DirectoryServer::kReader));
  Execute("config.mdb", u"UPDATE ldap_settings SET [password] = '#)#)'");
  Execute("config.mdb", u"UPDATE administrator SET Object_ID = 'admin@localhost'");
  Start();
  // The notices that went out after so many seconds.
  const auto notices_after = [&](DWORD seconds, bool is_trial = false) {
    clock().Sleep(seconds * 1000);
    mta_testing::TestMessage message(*engine_, {.text = "Message-ID: <x@y>\r\n\r\n", .recipients = {"x@localhost"}});
    if (com::Variant mark(1); is_trial) message.handle().setProp(ORVEL_MTAMSGPROPS_IS_TRIAL, &mark);
    EXPECT_EQ(message.Process(), S_OK);
    EXPECT_THAT(text::ToUtf8(message.Get(ORVEL_MTAMSGPROPS_DEEDS).Text()),
                testing::MatchesRegex("2147483648\t0\tRecipient Check\t.*Invalid credentials.*\n"));
    return testing_support::TakeFiles(folder() + "/pickup");
  };
  // The first failure starts the clock. At 290 seconds it is too early, and at 300 the trial mail
  // gets no notice and does not use it up, so the ordinary mail at the same moment sends it.
  EXPECT_THAT(notices_after(0), testing::IsEmpty());
  EXPECT_THAT(notices_after(290), testing::IsEmpty());
  EXPECT_THAT(notices_after(10, true), testing::IsEmpty());
  EXPECT_THAT(notices_after(0),
              testing::ElementsAre(testing::AllOf(HasSubstr("To: admin@localhost\r\n"),
                                                  HasSubstr("Subject: Quillon: the recipient check cannot"),
                                                  HasSubstr("binding: Invalid"))));
  // However long the outage lasts, there is no second notice.
  EXPECT_THAT(notices_after(1000), testing::IsEmpty());
  Configure(u"UPDATE ldap_settings SET bind_method = 0");
  clock().Sleep(30'000);
  // This verdict ends the outage, so the next failure starts a new five minutes, and a new notice
  // is due after them.
  EXPECT_EQ(Verdict({"d@localhost"}), kPassed);
  Configure(u"UPDATE ldap_settings SET bind_method = 1");
  EXPECT_THAT(notices_after(0), testing::IsEmpty());
  EXPECT_THAT(notices_after(300), testing::SizeIs(1));
}

TEST_F(RecipientCheckTest, HoldsUpNoOtherMailWhileADirectoryIsSilent) {
  const DirectoryServer directory({.entries = DirectoryServer::User("d", "mail: d@localhost\n")});
  Execute("config.mdb", directory.SettingsStatement());
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
  config.SetText(u"UserMode", u"AD");
  // The directory is asked in both rounds: in the first by UserMode alone, in the second with
  // ldap_settings switched on as well.
  for (const char* enabled : {"0", "1"}) {
    Execute("config.mdb", u"UPDATE ldap_settings SET enabled = " + text::FromUtf8(enabled));
    Start();
    directory.Freeze();
    std::atomic<bool> is_judged = false;
    // This mail waits for the frozen directory in its own thread. The loop below goes on only when
    // the log shows that the look-up has begun, so the second mail surely meets a pending one.
    std::jthread mail([&] {
      EXPECT_EQ(Verdict({"x@localhost"}), "x@localhost") << enabled;
      is_judged = true;
    });
    while (std::ranges::count(Lines(), "1.Checking if user x@localhost exists") == 0) std::this_thread::yield();
    EXPECT_EQ(Verdict({"x@example.org"}), kNoVerdict);
    EXPECT_FALSE(is_judged) << enabled;
    // Lets the first mail finish; the thread is joined at the end of the round, before Start
    // replaces the engine.
    directory.Thaw();
  }
}

TEST_F(RecipientCheckTest, StartsNoLookUpAfterThirtySeconds) {
  // Answers each call after four seconds and knows everybody, so neither the threshold nor an
  // unknown recipient can end the check early.
  struct Slow final : com::Object<IUserLookups> {
    HRESULT FindUser(LONG, const char16_t*, IUserEntry**) override { return E_NOTIMPL; }
    HRESULT AreRecipients(std::span<const std::u16string> addresses, std::vector<bool>* known) override {
      known->assign(addresses.size(), true);
      return ++calls, sys::Sleep(4000), S_OK;
    }
    HRESULT FindUsers(LONG, const char16_t*, IUserEntryEnum**) override { return E_NOTIMPL; }
    int calls = 0;
  };
  const auto slow = com::Make<Slow>();
  const logging::ComponentLog log("test");
  const recipcheck::CRecipientCheckCore core = {log, *slow, 100, false, false};
  EXPECT_THROW(core.CheckRecipients(recipcheck::Recipients(1000, text::Address(u"x@localhost"))), _com_error);
  // Calls begin at 0, 4 and so on up to 28 seconds, which makes eight; a ninth would begin at 32,
  // past the limit.
  EXPECT_EQ(slow->calls, 8);
}

}  // namespace
