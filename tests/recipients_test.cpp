// The recipient check in a new installation, with real clients and a real directory.
#include <gmock/gmock.h>

#include "datalog/refused_names.h"
#include "platform/testing/directory_server.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/format.h"
#include "tests/served_suite.h"

namespace {

using namespace suite_testing;
using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testing_support::DirectoryServer;

// Checks that mail for unknown recipients is refused during the SMTP dialogue, first against the
// user list in the database and then against an LDAP directory. When the source of names fails,
// mail has to pass to the later filters and the log has to name the cause. The fixture switches
// the check on, points it to a directory and stores the password, and its helpers send mail and
// compare the answers. The people defined here are known to each directory server, and one of them
// gets a further user while it runs.
const std::string kPeople = DirectoryServer::User("bob", "mail: bob@localhost\nmailLocalAddress: robert@localhost\n") +
                            DirectoryServer::Group("staff", {"bob"}, "mail: staff@localhost\n");

class RecipientCheck : public testing::Test, protected ServedSuite {
 protected:
  RecipientCheck() { Configure(u"UPDATE recipcheck SET enabled = 1"); }

  // The addition extends the list of assignments in an SQL statement, so it has to begin with a
  // comma.
  void Use(const DirectoryServer& directory, std::u16string_view more = u"") const {
    Configure(directory.SettingsStatement() + u", enabled = 1" + std::u16string(more));
    Refresh();
  }
  void StorePassword(const std::string& password) const {
    // The password stands in single quotes in a shell command, so it must not contain one.
    const std::string command = "echo '" + password + "' | '" + folder() + "/quillon-directory' password >/dev/null";
    ASSERT_EQ(std::system(command.c_str()), 0);
  }

  std::string Answer(const std::vector<std::string>& names) const {
    std::vector<std::string> recipients;
    for (const std::string& name : names) recipients.push_back(name + "@localhost");
    return testing_support::SmtpClient(service().address()).SendMail("ann@example.com", recipients, Letter().Text());
  }
  // The beginnings of those to each recipient, and to the whole mail.
  std::vector<std::string> Answers(const std::vector<std::string>& names) const {
    testing_support::SmtpClient client(service().address());
    client.Ask("HELO x");
    client.Ask("MAIL FROM:<ann@example.com>");
    std::vector<std::string> answers;
    // Nine characters are just enough for a code with its extended status, as in 550 5.1.1, and
    // they cut off the queue's varying part.
    for (const std::string& name : names)
      answers.push_back(client.Ask("RCPT TO:<" + name + "@localhost>").substr(0, 9));
    client.Ask("DATA");
    answers.push_back(client.Ask(Letter().Text() + ".").substr(0, 9));
    return answers;
  }
  void ExpectOnlyKnown(const std::vector<std::string>& names) const {
    for (const std::string& name : names) EXPECT_FALSE(IsTagged(Deliver({.to = name + "@localhost"})));
    EXPECT_THAT(Answer({"nobody"}), StartsWith("550 5.1.1"));
  }
  // The blacklist, a later filter, still sees the mail.
  void ExpectFailsOpen(const char* cause) const {
    // Needs BlockEve() before. The tag proves two things: the unknown recipient was accepted, and
    // the mail still went through the blacklist.
    EXPECT_TRUE(IsTagged(Deliver({.from = "eve@example.net", .to = "nobody@localhost"}))) << cause;
    EXPECT_THAT(Log("ase_dirharvest"), HasSubstr(cause));
  }
  void BlockEve() const { Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('eve@example.net', 1)"); }
};

TEST_F(RecipientCheck, RefusesMailForThoseWhoAreNotInTheList) {
  BlockEve();
  Start();
  ExpectFailsOpen("The user list holds no address");
  WaitFor("mail is taken for any name meanwhile: The user list holds no address");
  // The list is filled while the server runs, and no refresh follows: the check has to notice by
  // itself.
  Connect("userlist.mdb")->Execute(u"INSERT INTO usertable VALUES ('ann', 'ann@localhost'), ('bob', 'bob@localhost')");
  ExpectOnlyKnown({"bob"});
  WaitFor("to nobody@localhost is turned away: 550 5.1.1");
  const std::string unknown = "550 5.1.1";
  EXPECT_THAT(Answers({"ann", "bbo", "bob"}), ElementsAre("250 OK", unknown, "250 OK", "250 OK: q"));
  EXPECT_FALSE(IsTagged(Receive("ann@localhost")));
  // Although ann was accepted, the mail as a whole is refused after five unknown names. With one
  // unknown among three, above, it was taken.
  EXPECT_THAT(Answers({"ann", "a", "b", "c", "d", "e"}),
              ElementsAre("250 OK", unknown, unknown, unknown, unknown, unknown, unknown));
  EXPECT_TRUE(Within([] {
    DWORD refused = 0;
    for (const auto& [day, count] : datalog::RefusedNames()) refused += count;
    // One for nobody, one for bbo and five for a to e. The mail to nobody that passed while the
    // list was empty is not counted. The sum runs over the days, so midnight does no harm.
    return refused == 7;
  }));
}

TEST_F(RecipientCheck, AsksADirectoryWithAndWithoutAnAccount) {
  const DirectoryServer open({.entries = kPeople});
  // Without an account one may only log in here, not read, so the names can be found only with the
  // stored password.
  const DirectoryServer guarded(
      {.entries = kPeople, .settings = "access to * by users read by * auth", .certificate_name = "IP:127.0.0.1"});
  Configure(open.SettingsStatement());
  Start();
  // The directory is set up, but the mode of the users does not point to it yet, so any name is
  // taken.
  EXPECT_EQ(Answers({"nobody"})[0], "250 OK");
  Key(u"Config").SetText(u"UserMode", u"AD");
  Refresh();
  EXPECT_TRUE(Within([&] { return Answers({"nobody"})[0] == "550 5.1.1"; }));

  Use(open);
  // Added to this directory only. The other one has to refuse the name later, which shows that no
  // answer is carried over from here.
  open.Change(DirectoryServer::User("new", "mail: new@localhost\n"));
  ExpectOnlyKnown({"bob", "robert", "staff", "new"});
  EXPECT_THAT(ServedSuite::Run({"quillon-directory", "find", "staf"}),
              testing::MatchesRegex("[0-9a-f]{32}\tstaff@localhost\tcn=staff,dc=example,dc=org\n"));

  Use(guarded, text::Format(u", bind_method = 1, [user] = '%S'", DirectoryServer::kReader));
  StorePassword(DirectoryServer::kPassword);
  ExpectOnlyKnown({"bob"});
  EXPECT_THAT(Answer({"new"}), StartsWith("550"));
}

TEST_F(RecipientCheck, LetsMailPassWhenTheDirectoryFailsAndSaysWhy) {
  // The entries can be read but their mail attributes cannot, so a search succeeds without
  // yielding an address.
  DirectoryServer directory({.entries = kPeople,
                             .settings = "access to attrs=mail,mailLocalAddress by * none\n"
                                         "access to * by * read"});
  const DirectoryServer misnamed({.entries = kPeople, .certificate_name = "DNS:other.example"});
  BlockEve();
  Start();
  Use(directory);
  ExpectFailsOpen("shows no address at all");
  Use(directory, u", basedn = 'o=wrong'");
  ExpectFailsOpen("No such object");
  Use(directory, text::Format(u", bind_method = 1, [user] = '%S'", DirectoryServer::kReader));
  StorePassword("Xyzzy");
  ExpectFailsOpen("Invalid credentials");
  Use(misnamed);
  ExpectFailsOpen("certificate with the server's name");

  Use(directory);
  // An empty cause is found in any log, so this only checks that the mail passes and is tagged
  // before the server freezes.
  ExpectFailsOpen("");
  directory.Freeze();
  // Each of the twenty mails has to pass, though the directory no longer answers.
  for (int i = 0; i < 20; ++i) ExpectFailsOpen("Timed out");
  const std::string log = Log("ase_dirharvest"), waited = "0x80004005, " + directory.Url() + ", binding: Timed out";
  EXPECT_THAT(log, AllOf(HasSubstr(waited), Not(HasSubstr("Xyzzy"))));
  // First and last occurrence are the same, so the timeout while binding was logged once and not
  // for each mail. That it is there at all was checked just before.
  EXPECT_EQ(log.find(waited), log.rfind(waited));

  directory.Stop();
  Use(directory, u", basedn = ''");
  ExpectFailsOpen("Connection refused");
}

}  // namespace
