// The robot in a real engine: which mail it takes, what it does for whom, its replies and its archive.
#include <gmock/gmock.h>

#include <filesystem>
#include <future>
#include <thread>

#include "modules/framework/testing/module_scene.h"
#include "modules/keywordcheck/stored_list.h"
#include "mta/deeds.h"
#include "outside/spamcore/testing/training.h"
#include "platform/system/registry.h"
#include "platform/testing/directory_server.h"
#include "platform/testing/files.h"
#include "platform/text/convert.h"

namespace {

namespace fs = std::filesystem;
using mta_testing::Mail;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::Not;
using testing::SizeIs;
using testing::UnorderedElementsAre;
using testing_support::DirectoryServer;
using testing_support::FilesIn;

constexpr char kRobot[] = "robot@quillon.invalid";
constexpr char kHtml[] = "Content-Type: text/html\r\n";
// The flags when the robot is the only recipient. If there are others the mail is not deleted, and
// kEngineNoNdr stands alone.
constexpr DWORD kTaken = kEngineDelete | kEngineNoNdr;

// Envelope sender and From field agree, as the robot demands. Each line in `fields` must bring its
// own line break, because the empty line before the body is added here.
Mail Command(const std::string& body, const std::string& from = "ann@localhost", const std::string& fields = "") {
  return {"From: " + from + "\r\nTo: " + kRobot + "\r\n" + fields + "\r\n" + body, from, {kRobot}};
}

class RobotTest : public testing::Test, protected framework_testing::ModuleScene {
 protected:
  // Ann has all four rights and Bob, though a known user, has none. Her identifier is "A1" in one
  // table and "a1" in the other, so the tests also rely on its case being ignored.
  RobotTest() {
    Execute("userlist.mdb", u"INSERT INTO usertable VALUES ('A1', 'ann@localhost'), ('B2', 'bob@localhost')");
    Execute("config.mdb", u"INSERT INTO dirrobot_users VALUES ('a1', 1, 1, 1, 1)");
    Execute("config.mdb", u"UPDATE dirrobot_config SET enable = 1, pwdenabled = 0");
  }
  // The robot reads its settings at its start and at a refresh, so a bare Execute on a running
  // engine changes nothing for it yet.
  void Configure(std::u16string_view statement) {
    Execute("config.mdb", statement);
    RefreshModules(engine());
  }
  // Built at the first call, so that the tables can be filled before the robot reads them. Only
  // that call's `before_the_robot` is used; later ones are ignored.
  const mta_testing::TestEngine& engine(std::function<void()> before_the_robot = [] {}) {
    if (!engine_) {
      // Captures by copy, because the engine calls it long after this function has returned.
      const auto work = [=](auto...) { before_the_robot(); };
      engine_.emplace(std::vector<mta_testing::TestModule>{{.name = "first", .work = work}}, kSourceSubmission,
                      std::vector{std::string("dirrobot")});
    }
    return *engine_;
  }

  // Runs one mail through the engine and leaves its replies and the reason from the journal in the
  // members. The archive is emptied first, so what lies there afterwards comes from this mail
  // alone.
  DWORD Process(const Mail& mail) {
    fs::remove_all(archive_);
    mta_testing::TestMessage message(engine(), mail);
    EXPECT_EQ(message.Process(), S_OK);
    const std::vector<Deed> deeds = ReadDeeds(message.Get(ORVEL_MTAMSGPROPS_DEEDS).Text());
    why_not_obeyed_ = deeds.empty() ? u"" : deeds[0].reason;
    replies_ = testing_support::TakeFiles(folder() + "/pickup");
    for (std::string& reply : replies_) {
      // Takes out the soft line breaks of quoted-printable, which could otherwise split a phrase
      // that a test looks for.
      for (size_t at; (at = reply.find("=\r\n")) != reply.npos;) reply.erase(at, 3);
    }
    return message.flags() & ~DWORD(kEngineModified);  // by the Message-ID that the engine adds
  }
  std::vector<std::string> Archived() const {
    std::vector<std::string> names;
    testing_support::ForFilesIn(archive_, "*", [&](auto& path, auto) { names.push_back(sys::FileNameOf(path)); });
    return names;
  }
  // Whether the mail was archived as a success.
  bool Obeys(const Mail& mail) {
    // Holds only for mail that the robot takes, that has no other recipient and that leaves one
    // file in the archive; other mail has to go through Process.
    EXPECT_EQ(Process(mail), kTaken);
    EXPECT_THAT(Archived(), SizeIs(1));
    return FilesIn(archive_, "*_SUCCESS_*").size() == 1;
  }

  std::string Column(std::u16string_view query) const {
    std::string values;
    for (const auto rows = Connect("config.mdb")->Execute(query); !rows->Eof(); rows->MoveNext()) {
      values += text::ToUtf8(rows->Field(u"x").Text()) + " ";
    }
    return values;
  }
  std::string Blacklist() const { return Column(u"SELECT entry AS x FROM antispam2_blacklist WHERE type = 1"); }
  keywords::StoredList Keywords(keywords::Columns columns) const {
    return keywords::ReadList(*Connect("config.mdb")->Execute(u"SELECT * FROM antispam"), columns);
  }
  std::string RobotLog() const { return FilesIn(folder() + "/log", "dirrobot*").at(0); }

  const std::string archive_ = folder() + "/DirrobotProcessed";
  std::optional<mta_testing::TestEngine> engine_;
  std::vector<std::string> replies_;
  std::u16string why_not_obeyed_;  // as the journal has it
};

TEST_F(RobotTest, TakesOnlyMailThatNamesItTwiceAndHasOneSender) {
  const std::string robot = kRobot, from = "From: Ann <ANN@localhost>\r\n", to = "To: " + robot + "\r\n\r\n";
  // The robot must be both an envelope recipient and in a To field, whatever the case and
  // whichever To field it is; Cc does not count. The From address must be that of the envelope
  // sender, and Ann's address as the display name of another, plain or encoded, does not pass for
  // it.
  const std::pair<Mail, DWORD> cases[] = {
      {{from + "To: a@b\r\nTo: c@d, R <ROBOT@quillon.invalid>\r\n\r\n", "ann@localhost", {robot}}, kTaken},
      {{from + to, "ann@localhost", {"bob@localhost", robot}}, kEngineNoNdr},
      {{from + to, "ann@localhost", {"cy@example.org"}}, 0},
      {{from + "Cc: " + robot + "\r\n\r\n", "ann@localhost", {robot}}, 0},
      {{from + to, "bob@localhost", {robot}}, 0},
      {{"From: \"ann@localhost\" <eve@localhost>\r\n" + to, "ann@localhost", {robot}}, 0},
      {{"From: =?utf-8?Q?ann=40localhost?= <eve@localhost>\r\n" + to, "ann@localhost", {robot}}, 0},
      {{"From: nobody\r\n" + to, "", {robot}}, 0},
      {{to, "ann@localhost", {robot}}, 0},
  };
  for (const auto& [mail, flags] : cases) {
    EXPECT_EQ(Process(mail), flags) << mail.text;
    // Mail that Bob gets as well is archived too, although it is not deleted.
    EXPECT_THAT(FilesIn(archive_), SizeIs(flags ? 1 : 0));
  }
  // An address in a local domain is read as nobody, so the same kind of mail now passes untouched.
  Configure(u"UPDATE dirrobot_config SET robotaddress = 'robot@localhost'");
  EXPECT_EQ(Process({from + "To: robot@localhost\r\n\r\n", "ann@localhost", {"robot@localhost", "cy@example.org"}}),
            0u);
  EXPECT_THAT(RobotLog(), HasSubstr("robot@localhost is in a local domain"));
}

TEST_F(RobotTest, TakesWhomItBlocksOffTheAllowedAndLearntAddresses) {
  EXPECT_TRUE(Obeys(Command("ADDWLIST: eve@x.org")));
  Execute("autoallow.mdb", u"INSERT INTO autoallow (entry) VALUES ('eve@x.org'), ('zoe@x.org')");
  for (const char* command : {"ADDBLIST: Eve@x.org<mailto:Eve@x.org>; ADDWLIST: zoe@x.org", "ADDBLIST: <*@x.org>"}) {
    EXPECT_TRUE(Obeys(Command(command)));
    const auto learnt = Connect("autoallow.mdb")->Execute(u"SELECT entry FROM autoallow");
    EXPECT_EQ(learnt->Field(u"entry").Text(), u"zoe@x.org");
    EXPECT_EQ(Column(u"SELECT entry AS x FROM antispam2_whitelist"), "zoe@x.org ");
  }
}

TEST_F(RobotTest, AllowsNoColleague) {
  // The refusal is answered but the mail still counts as a success, and the journal says that the
  // sender was told. The domain is recognised in capitals too.
  EXPECT_TRUE(Obeys(Command("ADDWLIST: boss@LOCALHOST")));
  EXPECT_THAT(replies_, ElementsAre(HasSubstr("boss@LOCALHOST is an address of your own organisation")));
  EXPECT_EQ(Column(u"SELECT entry AS x FROM antispam2_whitelist"), "");
  EXPECT_EQ(why_not_obeyed_, u"its sender was told why");
  EXPECT_TRUE(Obeys(Command("ADDWLIST: eve@x.org")));
  EXPECT_EQ(why_not_obeyed_, u"");
}

TEST_F(RobotTest, AddsEachEntryAndKeywordOnce) {
  // The second round sends the same mail again, and must neither add anything nor complain.
  for (int i = 0; i < 2; ++i) {
    // The apostrophe would end a string in a statement put together from text. The byte E9 has no
    // charset declared and is read as "é", and of "bet" and "BET" the first spelling stays.
    EXPECT_TRUE(
        Obeys(Command("ADDBLIST: o'neil@x.org; ADDWLIST: <*@y.org>; ADDBODY: caf\xE9, bet, BET; ADDSUBJECT: sale")));
    EXPECT_THAT(replies_, IsEmpty());
  }
  EXPECT_EQ(Blacklist(), "o'neil@x.org ");
  EXPECT_EQ(Column(u"SELECT entry AS x FROM antispam2_whitelist"), "*@y.org ");
  EXPECT_THAT(Keywords(keywords::kBody).words, ElementsAre(u"café", u"bet"));
  EXPECT_THAT(Keywords(keywords::kSubject).words, ElementsAre(u"sale"));

  // "one" and the 65'533 numbers from 100'002 on make 65'534 words, which with "sale" from above
  // fill the list to exactly 65'535. The next mail must then fail without adding even its first
  // word.
  std::string words = "ADDSUBJECT: one";
  for (int i = 2; i < 65'535; ++i) words += ",\r\n" + std::to_string(100'000 + i);
  EXPECT_TRUE(Obeys(Command(words)));
  EXPECT_FALSE(Obeys(Command("ADDSUBJECT: two, three")));
  EXPECT_THAT(replies_, ElementsAre(AllOf(HasSubstr("executing ADDSUBJECT"), HasSubstr("The keyword list is full"))));
  EXPECT_EQ(Keywords(keywords::kSubject).size(), 65'535u);

  // Here the length of the text is the limit and not the number of words: the list has only two,
  // but they leave no room for a word as long as the whole list may be.
  EXPECT_FALSE(Obeys(Command("ADDBODY: " + std::string(keywords::kMostText, 'a'))));
  EXPECT_THAT(replies_, ElementsAre(HasSubstr("The keyword list is full")));

  // Commands before the failing one stay done, so a@x is blocked, while ADDBODY behind it is not
  // reached.
  EXPECT_FALSE(Obeys(Command("ADDBLIST: a@x; ADDWLIST: b@x; ADDWLIST: c@x; ADDBODY: never")));
  EXPECT_THAT(replies_, ElementsAre(HasSubstr("more than one ADDWLIST")));
  EXPECT_THAT(Blacklist(), HasSubstr("a@x"));
  EXPECT_EQ(Keywords(keywords::kBody).size(), 2u);
}

TEST_F(RobotTest, DoesWhatASendersRightsAllow) {
  const std::string commands = "ADDBLIST: a@x; ADDSUBJECT: sale; ADDASSPAM cheap";
  // Bob is a user without a row in the allowance list and Eve is no user at all. Neither gets a
  // reply, so a stranger learns nothing of the robot.
  for (const char* sender : {"bob@localhost", "eve@localhost"}) {
    EXPECT_FALSE(Obeys(Command(commands, sender)));
    EXPECT_THAT(replies_, IsEmpty());
  }
  // The columns left out are NULL and give no right. One permitted command is enough for a
  // success, and each of the other two is answered with a refusal.
  Configure(u"INSERT INTO dirrobot_users (username, keyword_allowed) VALUES ('B2', 1)");
  EXPECT_TRUE(Obeys(Command(commands, "bob@localhost")));
  EXPECT_THAT(replies_, UnorderedElementsAre(HasSubstr("not allowed to issue ADDBLIST"), HasSubstr("issue ADDASSPAM")));
  EXPECT_EQ(Blacklist(), "");
  EXPECT_EQ(Keywords(keywords::kSubject).size(), 1u);

  // At level 0 the allowance list is not asked, so even Eve may do everything.
  Configure(u"UPDATE dirrobot_config SET securitylevel = 0");
  EXPECT_TRUE(Obeys(Command(commands, "eve@localhost")));
  EXPECT_EQ(Blacklist(), "a@x ");
}

TEST_F(RobotTest, AsksADirectoryWhileOtherMailPasses) {
  // The allowance list has this identifier without its hyphens: 8 + 4 + 4 + 4 + 12 = 32 times "a".
  // Ann has her rights through the group, and Bob is not in it.
  const std::string staff = "entryUUID: aaaaaaaa-aaaa-aaaa-aaaa-aaaaaaaaaaaa\n";
  DirectoryServer directory({.entries = DirectoryServer::User("ann", "mail: ann@localhost\n") +
                                        DirectoryServer::User("bob", "mail: bob@localhost\n") +
                                        DirectoryServer::Group("staff", {"ann"}, staff)});
  // Execute and not Configure, which would build the engine at once, without the hook that is
  // passed below and before the registry says AD.
  Execute("config.mdb", directory.SettingsStatement());
  Execute("config.mdb", u"INSERT INTO dirrobot_users VALUES ('" + std::u16string(32, u'a') + u"', 1, 1, 1, 1)");
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
  config.SetText(u"UserMode", u"AD");
  sys::Event is_in_chain(true);
  engine([&] { is_in_chain.Set(); });
  EXPECT_FALSE(Obeys(Command("ADDBLIST: a@x", "bob@localhost")));
  EXPECT_EQ(why_not_obeyed_, u"its sender has no rights");
  EXPECT_TRUE(Obeys(Command("ADDBLIST: b@x")));
  EXPECT_EQ(Blacklist(), "b@x ");

  // The earlier mails have set the event, so it is reset before the thread starts; otherwise the
  // wait below would end at once.
  directory.Freeze();
  is_in_chain.Reset();
  std::atomic<bool> is_judged = false;
  std::jthread command([&] {
    mta_testing::TestMessage message(engine(), Command("ADDBLIST: c@x"));
    EXPECT_EQ(message.Process(), S_OK);
    is_judged = true;
  });
  // From here on the command is under way in the engine, and its sender cannot be looked up while
  // the directory is frozen.
  sys::WaitFor(is_in_chain);
  mta_testing::TestMessage other(engine(), {"Subject: hello\r\n\r\n"});
  EXPECT_EQ(other.Process(), S_OK);
  // The other mail has gone through the whole engine while the command still waits.
  EXPECT_FALSE(is_judged);
  // Must come before the join, since the command is waiting for the directory's answer.
  directory.Thaw();
  command.join();

  // A lookup that fails gives no rights either, but the journal tells it apart from a sender who
  // has none.
  directory.Stop();
  EXPECT_FALSE(Obeys(Command("ADDBLIST: d@x")));
  EXPECT_EQ(why_not_obeyed_, u"its sender's rights could not be looked up");
}

TEST_F(RobotTest, SaysThatItIsOffAndKeepsSettingsThatCannotBeReadAgain) {
  // The second change switches the robot on but demands a password while none is set, which
  // disables it again. The address is read in both cases, so the sender is still answered.
  for (const char16_t* change :
       {u"UPDATE dirrobot_config SET enable = 0", u"UPDATE dirrobot_config SET enable = 1, pwdenabled = 1"}) {
    Configure(change);
    EXPECT_FALSE(Obeys(Command("ADDBLIST: a@x")));
    EXPECT_THAT(replies_, ElementsAre(HasSubstr("Plugin is currently disabled")));
  }
  // NULL makes the read fail, and the settings from before, a disabled robot, stay in force.
  Configure(u"UPDATE dirrobot_config SET pwdenabled = NULL");
  EXPECT_FALSE(Obeys(Command("ADDBLIST: a@x")));
  EXPECT_THAT(RobotLog(), HasSubstr("failed to reinitialize"));
  // No refresh follows: the context is not current, so the next message reads the settings by
  // itself.
  Execute("config.mdb", u"UPDATE dirrobot_config SET pwdenabled = 0");
  EXPECT_TRUE(Obeys(Command("ADDBLIST: a@x")));
}

TEST_F(RobotTest, DemandsThePasswordAndShowsItNowhere) {
  // The semicolon in the password means that it has to be written in quotes. The refresh within
  // Configure already replaces it by its hash, as the next line checks.
  Configure(u"UPDATE dirrobot_config SET pwdenabled = 1, passwd = 'my;Xyzzy'");
  EXPECT_THAT(Column(u"SELECT passwd AS x FROM dirrobot_config"), testing::StartsWith("$pbkdf2"));
  // No commands, no password, and one that differs in case: each fails without a reply.
  for (const char* wrong : {"", "ADDBLIST: a@x", "PASSWORD: \"my;xyzzy\"; ADDBLIST: a@x"}) {
    EXPECT_FALSE(Obeys(Command(wrong)));
    EXPECT_THAT(replies_, IsEmpty());
  }
  // Each of these breaks the syntax with the password, or a part of it, in the text. The reply
  // quotes the mail and must hide it, also where markup splits the command word or where it stands
  // only in the HTML part.
  const Mail faulty[] = {
      Command("PASSWORD: my;Xyzzy; ADDBLIST: a@x"),
      Command("Hello\r\npassword my;Xyzzy"),
      Command("<p>PASS<b>WORD</b>: &quot;my;Xyzzy&quot;; oops", "ann@localhost", kHtml),
      Command("--b\r\n\r\noops\r\n--b\r\nContent-Type: text/html\r\n\r\nPASS<b>WORD: Xyzzy\r\n--b--\r\n",
              "ann@localhost", "Content-Type: multipart/alternative; boundary=b\r\n"),
  };
  for (const Mail& mail : faulty) {
    EXPECT_FALSE(Obeys(mail));
    EXPECT_THAT(replies_, ElementsAre(AllOf(HasSubstr("syntactic"), HasSubstr("text/plain"), Not(HasSubstr("Xyzzy")))));
  }
  // The password without its command is taken for an unknown one. The log may say so but must not
  // name the word, which the search through the log below would find.
  EXPECT_FALSE(Obeys(Command("Xyzzy; ADDBLIST: a@x")));
  EXPECT_THAT(RobotLog(), HasSubstr("Unknown command"));
  EXPECT_EQ(Blacklist(), "");
  RefreshModules(engine());
  // PASSWORD may follow the commands that it is for, and is now compared with a hash read back
  // from the table.
  EXPECT_TRUE(Obeys(Command("ADDBLIST: a@x; PASSWORD: \"my;Xyzzy\"")));
  EXPECT_THAT(RobotLog(), Not(HasSubstr("Xyzzy")));
  // Searches the bytes of the database file, so the typed password must not linger in space that
  // the update gave up either.
  EXPECT_THAT(FilesIn(folder(), "config.mdb"), ElementsAre(Not(HasSubstr("Xyzzy"))));
}

TEST_F(RobotTest, GivesWhoGuessesThePasswordFewTries) {
  const Mail right = Command("PASSWORD: Xyzzy; ADDBLIST: a@x"), wrong = Command("PASSWORD: guess; ADDBLIST: a@x");
  Execute("config.mdb", u"UPDATE administrator SET Object_ID = 'admin@localhost'");
  Configure(u"UPDATE dirrobot_config SET pwdenabled = 1, passwd = 'Xyzzy'");
  // The first four wrong tries pass in silence. The fifth begins the pause and sends the one
  // message, which goes to the administrator.
  for (int i = 1; i <= 5; ++i) {
    EXPECT_FALSE(Obeys(wrong));
    EXPECT_THAT(replies_, SizeIs(i == 5));
  }
  EXPECT_THAT(replies_, ElementsAre(AllOf(HasSubstr("admin@localhost"), HasSubstr("in the name of ann@localhost"))));
  // A refresh replaces the settings but not the count of guesses, so even the right password is
  // refused now.
  RefreshModules(engine());
  EXPECT_FALSE(Obeys(right));
  EXPECT_THAT(replies_, ElementsAre(HasSubstr("Wrong passwords have come too often")));
}

TEST_F(RobotTest, AnswersInHtmlWithoutRepeatingMarkupOfItsOwnText) {
  // Positions count in the decoded text: "<script>" has 8 characters, and with 5000 times "x" and
  // a space that makes 5009, so column 5010 is where "mine" begins. The sender's own markup comes
  // back as it was, while the command's name is escaped.
  EXPECT_FALSE(Obeys(Command("&lt;script&gt;" + std::string(5000, 'x') + " <i>mine</i>", "ann@localhost", kHtml)));
  EXPECT_THAT(replies_, ElementsAre(AllOf(HasSubstr("x-receiver:ann@localhost"), HasSubstr("text/html"),
                                          HasSubstr("Unknown command '&lt;script&gt;xxx"),
                                          HasSubstr("', at line 1, at column 5010"), HasSubstr("<i>mine</i>"))));
}

TEST_F(RobotTest, ArchivesUnderHarmlessNamesForItsOwnerAlone) {
  Configure(u"UPDATE dirrobot_config SET securitylevel = 0");
  // The robot has to manage without this folder; the reply below must still go out.
  fs::remove_all(folder() + "/temp");
  const Mail mail = Command("oops", "../../x@example.org");
  EXPECT_FALSE(Obeys(mail));
  EXPECT_THAT(replies_, SizeIs(1));
  // From "../../x" the leading dot and both slashes become "_", which gives "_._.._x". Without
  // slashes the name cannot lead out of the archive, and the file itself keeps the true sender.
  EXPECT_THAT(Archived(), ElementsAre(MatchesRegex("_\\._\\.\\._x@example.org_FAILED_[0-9]{16,17}_[0-9]+\\.eml")));
  EXPECT_THAT(FilesIn(archive_), ElementsAre(AllOf(HasSubstr("From: ../../x"), testing::EndsWith("\r\n\r\noops"))));
  EXPECT_EQ(fs::status(archive_).permissions(), fs::perms::owner_all);
  EXPECT_EQ(fs::status(archive_ + "/" + Archived().at(0)).permissions(), fs::perms(0600));

  // The address has 64 + 1 + 3 * 60 + 2 = 247 characters. With "_SUCCESS_" alone that is 256,
  // beyond the 255 of a file name, so the address must be cut for the outcome and ".eml" to
  // remain.
  const std::string label(60, 'b');  // the longest addresses leave no room for the rest of the name
  EXPECT_TRUE(Obeys(Command("", std::string(64, 'a') + "@" + label + "." + label + "." + label)));
  EXPECT_THAT(Archived(), ElementsAre(AllOf(SizeIs(255), testing::EndsWith(".eml"))));
  // A control character in the sender's address makes the robot leave the mail alone: no flags and
  // no reply.
  EXPECT_EQ(Process(Command("oops", "a\x01@example.org")), 0u);
  EXPECT_THAT(replies_, IsEmpty());
  // Automatic mail is archived as a failure but not answered, or two machines could go on writing
  // to each other.
  EXPECT_FALSE(Obeys(Command("I am away", "ann@localhost", "Auto-Submitted: auto-replied (vacation)\r\n")));
  EXPECT_THAT(replies_, IsEmpty());
  // Mail in the robot's own name leaves two files, so Obeys, which expects one, cannot be used
  // here.
  EXPECT_EQ(Process(Command("oops", kRobot)), kTaken);
  EXPECT_THAT(Archived(), UnorderedElementsAre(HasSubstr("_LOOP_"), HasSubstr("_FAILED_")));
  EXPECT_THAT(replies_, IsEmpty());
}

TEST_F(RobotTest, LeavesATokenFileThatItCannotUseAndForgetsThatMail) {
  const spamcore_testing::Files files;
  // Builds the weights from the token files as they are now and returns how many spam mails these
  // have learnt.
  const auto learnt_spam = [&] {
    EXPECT_TRUE(SUCCEEDED(spamcore_testing::MakeWeights(files)));
    DWORD filterable, spam, good, tokens;
    SpamcoreLW::FilterableWeightsFile(files.weights.c_str(), &filterable, &spam, &good, &tokens);
    return spam;
  };
  const Mail lesson = Command("ADDASSPAM " + spamcore_testing::SpamText(1));
  EXPECT_TRUE(Obeys(lesson));
  const std::string sound = sys::ReadWholeFile(files.spam).value_or("");
  // Half of a good file. The robot must report it and leave its bytes as they are, not begin a new
  // file in its place.
  const std::string damaged = sound.substr(0, sound.size() / 2);
  sys::ReplaceFile(files.spam, damaged);
  EXPECT_FALSE(Obeys(lesson));
  EXPECT_THAT(replies_, ElementsAre(HasSubstr("The token file is damaged")));
  EXPECT_EQ(sys::ReadWholeFile(files.spam), damaged);

  sys::ReplaceFile(files.spam, sound);
  Spamcore::LockHandle lock;
  ASSERT_EQ(Spamcore::CSpamFilter::_lock(files.spam, &lock), S_OK);
  // The robot waits for the lock by the test's clock, so it runs in a second thread while this one
  // moves the clock on by a second at a time until the robot gives up. The replies may be read
  // only after get().
  auto attempt = std::async(std::launch::async, [&] { return Obeys(lesson); });
  while (attempt.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) clock().Sleep(1000);
  EXPECT_FALSE(attempt.get());
  EXPECT_THAT(replies_, ElementsAre(AllOf(HasSubstr("0x80004005"), HasSubstr("cannot be locked"))));
  EXPECT_EQ(sys::ReadWholeFile(files.spam), sound);
  lock.reset();

  EXPECT_TRUE(Obeys(lesson));
  // Two and not four: the lesson was sent four times, and the two that failed left no trace. A
  // spam lesson creates no file for good mail.
  EXPECT_EQ(learnt_spam(), 2u);
  EXPECT_FALSE(sys::FileExists(files.good));
  // Without a row there are no token files. The lesson still counts as obeyed but teaches nothing,
  // so the number stays 2.
  Configure(u"DELETE FROM antispam2_spamfilter");
  EXPECT_TRUE(Obeys(lesson));
  EXPECT_EQ(learnt_spam(), 2u);
}

}  // namespace
