// The robot in a new installation: commands come by SMTP, and change what becomes of later mail.
#include <gmock/gmock.h>

#include <filesystem>

#include "outside/spamcore/testing/training.h"
#include "platform/smtp/mailbox.h"
#include "platform/testing/directory_server.h"
#include "platform/testing/files.h"
#include "platform/testing/mail_server.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "tests/served_suite.h"

namespace {

using namespace spamcore_testing;
using namespace suite_testing;
using testing::AllOf;
using testing::Each;
using testing::Ge;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using testing::StartsWith;
using testing_support::DirectoryServer;
using testing_support::FilesIn;

// The domain .invalid is reserved and belongs to nobody, so no real mailbox can have this address.
constexpr char kRobot[] = "robot@quillon.invalid";
constexpr char kHtml[] = "MIME-Version: 1.0\r\nContent-Type: text/html; charset=utf-8\r\n";

Letter Command(const std::string& commands, const std::string& from = "ann@localhost") {
  return {.from = from, .to = kRobot, .body = "PASSWORD: Xyzzy;\r\n" + commands + "\r\n"};
}

// The same mail as HTML, with what a reader has to see through: a style element ahead of the text,
// a hard space before the password, and paragraphs in place of lines.
Letter InHtml(const std::string& commands) {
  Letter letter = Command("");
  letter.fields = kHtml;
  letter.body = "<html><head><style>p {}</style></head><p>PASSWORD:&nbsp;Xyzzy;</p><p>" + commands + "</p></html>\r\n";
  return letter;
}

class Robot : public testing::Test, protected ServedSuite {
 protected:
  // ann needs two rows: one ties the name to the address, the other gives the name its rights.
  // LogAll gives the destructor full logs to search.
  Robot() {
    Connect("userlist.mdb")->Execute(u"INSERT INTO usertable VALUES ('ann', 'ann@localhost')");
    Configure(u"INSERT INTO dirrobot_users VALUES ('ann', 1, 1, 1, 1)");
    Configure(u"UPDATE dirrobot_config SET enable = 1, passwd = 'Xyzzy'");
    LogAll();
  }
  // Runs after each test, while the folder of the suite still exists, and looks for the password
  // in plain text. Neither the logs nor the databases may hold it, though it was configured and
  // came in with the mails.
  ~Robot() override {
    EXPECT_THAT(FilesIn(sys::LogFolder()), Each(Not(HasSubstr("Xyzzy"))));
    EXPECT_THAT(FilesIn(folder(), "*.mdb"), Each(Not(HasSubstr("Xyzzy"))));
  }

  // Sends a command and waits until the robot has taken it. The journal keeps the lines of earlier
  // commands, so the count in taken_ must grow by one with each. Being taken does not mean being
  // obeyed: a wrong password or a faulty command counts as well.
  void Order(const Letter& letter) {
    ASSERT_THAT(Send(letter), StartsWith("250"));
    WaitFor(": taken as a command", ++taken_);
    // More of them when a scan took too long, as under a sanitizer: another one obeys the mail once more.
    EXPECT_THAT(FilesIn(folder() + "/DirrobotProcessed"), SizeIs(Ge(taken_)));
  }
  bool Tags(const Letter& letter) const { return IsTagged(Deliver(letter)); }

  size_t taken_ = 0;
};

TEST_F(Robot, EachCommandChangesLaterMail) {
  Start();
  // The order of the rows matters. The second one blocks all of spam.example, and only so are the
  // two senders that ADDWLIST lets through tagged beforehand.
  const struct {
    Letter command;
    Letter later;
    bool is_tagged;
  } cases[] = {
      {Command("ADDBLIST: eve@example.net"), {.from = "eve@example.net"}, true},
      {InHtml("ADDBLIST: &lt;*@spam.example&gt;"), {.from = "any@spam.example"}, true},
      {Command("ADDWLIST: <good@spam.example>"), {.from = "good@spam.example"}, false},
      {InHtml("ADDWLIST: <a href=\"mailto:fine@spam.example\">fine@spam.example</a>"),
       {.from = "fine@spam.example"},
       false},
      {Command("ADDSUBJECT: casino"), {.subject = "Our casino"}, true},
      {InHtml("ADDSUBJECT: lottery"), {.subject = "Our lottery"}, true},
      {Command("ADDBODY: pills, watches"), {.body = "Fine watches\r\n"}, true},
      {InHtml("ADDBODY: &ldquo;easy money&rdquo;"), {.body = "Make easy money\r\n"}, true},
  };
  for (const auto& c : cases) {
    // The later mail must first get the opposite verdict; otherwise the check after the command
    // would prove nothing.
    EXPECT_NE(Tags(c.later), c.is_tagged) << c.command.body;
    Order(c.command);
    EXPECT_EQ(Tags(c.later), c.is_tagged) << c.command.body;
  }
  // Once the queue is empty, no report can still be on its way, so the empty mailboxes below are
  // final.
  EXPECT_TRUE(Within([&] { return FilesIn(folder() + "/queue", "*.mail").empty(); }));
  for (const char* address : {"ann@localhost", kRobot}) {
    EXPECT_THAT(FilesIn(smtp::MailboxFolder(address) + "/new"), IsEmpty());
  }

  for (const Letter& faulty : {Command("ADDBLIST eve@example.net"), InHtml("ADDBLIST eve@example.net")}) {
    Order(faulty);
    const std::string reply = Receive("ann@localhost");
    EXPECT_THAT(
        reply, AllOf(HasSubstr("Subject: Remote Commands Error"), HasSubstr("at line 2, at col"), HasSubstr("\nDate: "),
                     HasSubstr("Message-ID: <"), HasSubstr("MIME-Version: 1.0"), Not(HasSubstr("Xyzzy"))));
  }
}

TEST_F(Robot, TakesCommandsThatAlsoGoToMailingList) {
  Configure(u"INSERT INTO ls_settings (listname, domain) VALUES ('news', 'localhost')");
  std::filesystem::create_directories(folder() + "/listsvc/Incoming");
  Start();
  // To bob the same mail is an ordinary letter, and the list gets its copy as well; only the robot
  // obeys it.
  const Letter command = Command("ADDBLIST: ann@example.com");
  testing_support::SmtpClient client(service().address());
  EXPECT_THAT(client.SendMail(command.from, {kRobot, "news@localhost", "bob@localhost"}, command.Text()),
              StartsWith("250"));
  // The mail has three recipients and went out through the client and not through Order, so it is
  // awaited here by hand.
  WaitFor(": taken as a command");
  EXPECT_THAT(Receive("bob@localhost"), HasSubstr("ADDBLIST"));
  EXPECT_TRUE(Within([&] { return FilesIn(folder() + "/queue", "*.mail").empty(); }));
  EXPECT_THAT(FilesIn(folder() + "/listsvc/Incoming"), SizeIs(1));
  EXPECT_THAT(FilesIn(smtp::MailboxFolder("ann@localhost") + "/new"), IsEmpty());  // no report
}

TEST_F(Robot, TakesRightsFromDirectoryGroups) {
  const DirectoryServer directory({.entries = DirectoryServer::User("bob", "mail: bob@localhost\n") +
                                              DirectoryServer::User("cy", "mail: cy@localhost\n") +
                                              DirectoryServer::Group("teachers", {"bob", "cy"})});
  Configure(directory.SettingsStatement());
  Key(u"Config").SetText(u"UserMode", u"AD");
  // The group may block senders, but cy, who belongs to it, has an entry of his own that forbids
  // it. bob has only the group.
  for (const auto& [name, right] : {std::pair("teachers", 1), std::pair("cy@", 0)}) {
    // Run needs its class in front, as testing::Test has a Run too and the bare name would be
    // ambiguous.
    const std::string id = ServedSuite::Run({"quillon-directory", "find", name}).substr(0, 32);
    Configure(text::Format(u"INSERT INTO dirrobot_users (username, blist_allowed) VALUES ('%S', %d)", id, right));
  }
  Start();
  // cy's own entry must win over the right of the group, so the default letter still passes. After
  // bob's command the same letter is tagged, which shows that the group's right does count.
  Order(Command("ADDBLIST: ann@example.com", "cy@localhost"));
  EXPECT_FALSE(Tags({}));
  Order(Command("ADDBLIST: ann@example.com", "bob@localhost"));
  EXPECT_TRUE(Tags({}));
}

TEST_F(Robot, TeachesTheBayesianFilter) {
  const Files files;
  // One spam mail short of the least number, so the filter gives no verdict yet. The ADDASSPAM
  // below supplies the missing one.
  ASSERT_EQ(Teach(files.spam, Texts(SpamText, Spamcore::kLeastMails - 1)), S_OK);
  ASSERT_EQ(Teach(files.good, Texts(GoodText, Spamcore::kLeastMails)), S_OK);
  Configure(u"UPDATE antispam2_spamfilter SET enable = 1, merge_interval = 1000");
  Configure(u"UPDATE edt SET spamscore = 0");  // which knows such spam untaught
  Start();
  const std::string text = SpamText(1000);
  const Letter spam = {.subject = text.substr(0, text.find('.')), .body = text + "\r\n"};
  EXPECT_FALSE(Tags(spam));
  Order(Command("ADDASSPAM\r\n" + SpamText(500)));
  // Learning may end some time after the command is taken, so a new mail is sent until one is
  // tagged.
  EXPECT_TRUE(Within([&] { return Tags(spam); }));

  const LONG before = VerdictOn(text);
  // The command closes the paragraph and opens another, so the text to learn starts on a line of
  // its own. A verdict that rises means that the text now counts as better mail.
  Order(InHtml("ADDASGOODMAIL</p><p>" + text));
  EXPECT_TRUE(Within([&] { return VerdictOn(text) > before; }));
}

TEST_F(Robot, LetsNobodyElseInAndNoCommandOut) {
  testing_support::MailServer next_hop;
  Service::Set(u"NextHop", u"smtp://" + text::FromUtf8(next_hop.address()));
  Service::Set(u"RelayNetworks", u"127.0.0.1");
  Start();
  const std::string block = "ADDBLIST: ann@example.com";
  // Three ways in that must fail: a client outside the relay networks, a wrong password, and a
  // mail that shows ann as its author while eve sends it.
  Letter from_outside = Command(block), guessed = Command(block), forged = Command(block);
  from_outside.client = "127.0.0.2";
  guessed.body = "PASSWORD: guess; " + block;
  forged.sender = "eve@localhost";
  EXPECT_THAT(Send(from_outside), StartsWith("550"));
  Order(guessed);
  // Here the password is right, but eve has no rights. The robot takes the mail, and the last
  // check shows that it changed nothing.
  Order(Command(block, "eve@localhost"));
  EXPECT_THAT(Send(forged), StartsWith("250"));
  EXPECT_THAT(Receive("eve@localhost"), AllOf(HasSubstr("not taken as a command"), Not(HasSubstr("Xyzzy"))));

  // The second change comes on top of the first, so the robot must report that it is disabled
  // before it looks at the rights.
  for (const auto& [change, reply] : {std::pair(u"UPDATE dirrobot_users SET blist_allowed = 0", "not allowed"),
                                      std::pair(u"UPDATE dirrobot_config SET enable = 0", "currently disabled")}) {
    Configure(change);
    Refresh();
    Order(Command(block));
    EXPECT_THAT(Receive("ann@localhost"), AllOf(HasSubstr(reply), Not(HasSubstr("Xyzzy"))));
  }
  EXPECT_FALSE(Tags({}));
  EXPECT_THAT(next_hop.mails(), IsEmpty());
}

}  // namespace
