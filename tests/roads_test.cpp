// A mail meets the same rules on every road: sent to a list besides, caught and released, or only tried.
#include <gmock/gmock.h>

#include <filesystem>

#include "datalog/testing/log_scene.h"
#include "platform/smtp/mailbox.h"
#include "platform/testing/files.h"
#include "platform/testing/mail_server.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/convert.h"
#include "tests/served_suite.h"

namespace {

using namespace suite_testing;
using testing::AllOf;
using testing::ContainsRegex;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;
using testing_support::FilesIn;

class RoadsTest : public testing::Test {
 protected:
  // The blacklist holds ann@localhost, so a mail from ann meets the action a test chooses while
  // one from cy passes. Mail to other domains goes to next_hop_, where its text can be read. The
  // folder for the list has to exist before the first mail.
  RoadsTest() {
    Service::Set(u"NextHop", u"smtp://" + text::FromUtf8(next_hop_.address()));
    std::filesystem::create_directories(incoming_);  // as the list server does
    suite_.Configure(u"INSERT INTO ls_settings (listname, domain) VALUES ('news', 'localhost')");
    suite_.Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('ann@localhost', 5)");
    suite_.Configure(
        u"INSERT INTO disclaimers (object_id, text_disclaimer, html_disclaimer) "
        u"VALUES ('localhost', 'Our disclaimer', '')");
  }

  // The tests use three values: 0x800 puts the mail into quarantine, 16 marks it as junk, and 4
  // moves it to the folder named in movetoexchangefolder.
  void ChooseAction(DWORD action) const {
    suite_.Configure(text::Format(u"UPDATE actions SET actionsflag = %lu WHERE stringid = 'blacklist'", action));
  }
  // One mail with three recipients in a single SMTP session, so it has to part into three roads: a
  // list, a mailbox here and a server elsewhere.
  void SendToAll(const std::string& sender) const {
    const std::vector<std::string> recipients = {"news@localhost", "bob@localhost", "pat@partner.example"};
    EXPECT_THAT(testing_support::SmtpClient(suite_.service().address())
                    .SendMail(sender, recipients, Letter{.from = sender}.Text()),
                StartsWith("250"));
  }
  // Waits until the mail lies in the folder of the list server and returns its text. If none
  // comes, at(0) throws and ends the test, so callers need not check for an empty text.
  std::string MailOfList() const {
    EXPECT_TRUE(suite_.Within([&] { return !FilesIn(incoming_, "*.emx").empty(); })) << suite_.service().Output();
    return FilesIn(incoming_, "*.emx").at(0);
  }

  // incoming_ takes its folder from suite_, so it must stay below it.
  testing_support::MailServer next_hop_;
  ServedSuite suite_;
  const std::string incoming_ = sys::JoinPath(suite_.folder(), "listsvc/Incoming");
};

class EachRoadTest : public RoadsTest, public testing::WithParamInterface<bool> {};

TEST_P(EachRoadTest, LeadsThroughListsDisclaimersAndRecords) {
  // Released: ann's mail is quarantined and let go by hand. Otherwise cy's mail passes at once.
  // From MailOfList on, both must look the same.
  const bool is_released = GetParam();
  ChooseAction(0x800);
  datalog_testing::InstanceKey().SetNumber(u"Interval", 1);
  suite_.Start();
  SendToAll(is_released ? "ann@localhost" : "cy@localhost");
  if (is_released) {
    suite_.WaitFor("quarantined by Blacklist");
    // While the mail is in quarantine, the list must not have its copy either.
    EXPECT_THAT(FilesIn(incoming_), IsEmpty());
    EXPECT_THAT(suite_.Run({"quillon-quarantine"}),
                HasSubstr("\tblacklist\tThe sender is on the blacklist\tOur meeting"));
    // The installation is new, so the only mail in quarantine has the number 1.
    suite_.Run({"quillon-quarantine", "release", "1"});
  }
  // The copy for the list names the list alone; the other recipients must not show in it.
  EXPECT_THAT(MailOfList(), AllOf(HasSubstr("x-receiver:news@localhost\r\n"), Not(HasSubstr("x-receiver:bob"))));
  // The disclaimer belongs on mail that leaves localhost, so bob's copy goes without it and the
  // one to the partner carries it.
  EXPECT_THAT(suite_.Receive("bob@localhost"), Not(HasSubstr("Our disclaimer")));
  ASSERT_TRUE(suite_.Within([&] { return next_hop_.mails().size() == 1; })) << suite_.service().Output();
  EXPECT_THAT(next_hop_.mails()[0].text, HasSubstr("Our disclaimer"));
  EXPECT_FALSE(sys::FileExists(smtp::MailboxFolder("news@localhost")));

  const auto leaving = [] {
    return datalog_testing::RowsOf(datalog_testing::OpenFile(datalog_testing::DataFile("reports.mdb")), "mto",
                                   "log_out");
  };
  // An empty table gives true, which is not 0, so the wait goes on until the first row is written.
  EXPECT_TRUE(suite_.Within([&] { return com::Guard([&] { return leaving().empty(); }) == 0; }));
  // One row alone: the copies for bob and for the list stay in the house and must not count as
  // outgoing.
  EXPECT_EQ(leaving(), "pat@partner.example;");

  // One search for the first id finds where the mail went.
  const std::string journal = suite_.service().Output(), id = journal.substr(journal.find(": from ") - 36, 36);
  EXPECT_THAT(journal, HasSubstr("handed to the list server for news@localhost"));
  // The id is the 36 characters before the first ": from ", the length of a GUID with its four
  // hyphens. The mail goes on under another id, and this line of the journal ties the two
  // together.
  EXPECT_THAT(journal, ContainsRegex(id + ": goes on as [-0-9A-Fa-f]+\n"));
}
INSTANTIATE_TEST_SUITE_P(RoadsTest, EachRoadTest, testing::Bool());

TEST_F(RoadsTest, AListWaitsForTheScanHostAndItsSubscribersSeeWhatIsJunk) {
  ChooseAction(16);
  const std::string host = sys::JoinPath(suite_.folder(), "scanhost");
  // With its scan host moved away, the service still accepts mail but cannot have it judged.
  std::filesystem::rename(host, host + ".away");
  suite_.Start();
  SendToAll("ann@localhost");
  suite_.WaitFor("the filters cannot judge it now");
  suite_.Stop();
  // A mail not yet judged must wait and not slip through to the list.
  EXPECT_THAT(FilesIn(incoming_), IsEmpty());

  std::filesystem::rename(host + ".away", host);
  // The mail was accepted before the stop and must still be there after the new start, now to be
  // judged.
  suite_.Start();
  // The flag has to stand right behind the receiver line, ahead of the mail's own fields, for the
  // list server to pass it on to the subscribers.
  EXPECT_THAT(MailOfList(), HasSubstr("x-receiver:news@localhost\r\nX-Spam-Flag: YES\r\nReceived: "));
  suite_.WaitFor("delivered to bob@localhost: its folder Junk");
}

// A list has no folders, so where bob's copy goes into Spam, the copy for the list gets the junk
// flag in its place.
TEST_F(RoadsTest, WhatGoesIntoAFolderOfTheMailboxesReachesAListAsJunk) {
  ChooseAction(4);
  suite_.Configure(u"UPDATE actions SET movetoexchangefolder = 'Spam' WHERE stringid = 'blacklist'");
  suite_.Start();
  testing_support::SmtpClient(suite_.service().address())
      .SendMail("ann@localhost", {"news@localhost", "bob@localhost"}, Letter{.from = "ann@localhost"}.Text());
  EXPECT_THAT(MailOfList(), StartsWith("x-sender:ann@localhost\r\nx-receiver:news@localhost\r\nX-Spam-Flag: YES\r\n"));
  // A folder of a mailbox is a directory whose name starts with a dot, with the mails under new.
  const std::string folder = sys::JoinPath(smtp::MailboxFolder("bob@localhost"), ".Spam/new");
  EXPECT_TRUE(suite_.Within([&] { return FilesIn(folder).size() == 1; })) << suite_.service().Output();
  EXPECT_FALSE(sys::FileExists(smtp::MailboxFolder("news@localhost")));
}

// What an installation holds, but for its logs and what SQLite keeps beside its files.
std::map<std::string, std::string> Everything(const std::string& folder) {
  std::map<std::string, std::string> files;
  for (auto file = std::filesystem::recursive_directory_iterator(folder); file != end(file); ++file) {
    const std::string name = std::filesystem::relative(*file, folder);
    // The names are relative to the folder, so "log" means the one at the top and not a file of
    // that name further down.
    const bool is_of_no_interest = name == "log" || name == "run" || name == "temp" || name == "ORVELMON" ||
                                   name.ends_with("-wal") || name.ends_with("-shm") || name == "letter.eml" ||
                                   name.starts_with("output");
    // Without this the walk would still go into log, run and temp, since the names of the files
    // inside do not match.
    if (file->is_directory() && is_of_no_interest) file.disable_recursion_pending();
    if (!file->is_regular_file() || is_of_no_interest) continue;
    // A reference into the map, so the cuts below change the stored copy. The eight bytes at 92 go
    // first; cutting the four at 24 before them would move them to 88.
    std::string& content = files[name] = sys::ReadWholeFile(file->path()).value_or("");
    // SQLite counts also the writes that change nothing.
    if (content.starts_with("SQLite format 3")) content.erase(92, 8).erase(24, 4);
  }
  return files;
}

TEST_F(RoadsTest, ATrialNamesEachFilterAndChangesNothing) {
  ChooseAction(0x800);
  suite_.Configure(u"UPDATE antispam2 SET enable_encodedip = 1");
  suite_.Configure(u"UPDATE autoallowplugin SET max_cachesize = 0");
  suite_.Configure(u"UPDATE dirrobot_config SET enable = 1, passwd = 'Xyzzy'");
  suite_.Configure(u"INSERT INTO dirrobot_users VALUES ('ann', 1, 1, 1, 1)");
  suite_.Connect("userlist.mdb")->Execute(u"INSERT INTO usertable VALUES ('ann', 'ann@localhost')");
  suite_.Start();
  // After these all stores are there.
  SendToAll("cy@localhost");
  suite_.Receive("bob@localhost");
  suite_.WaitFor("delivered to pat@partner.example");
  suite_.Configure(u"UPDATE edt SET greylist = 1");
  suite_.Refresh();
  EXPECT_THAT(suite_.Send({.client = "127.0.0.2"}), StartsWith("451"));
  // A running service could write to its files between the two pictures and blur what the trial
  // did.
  suite_.Stop();

  const auto before = Everything(suite_.folder());
  const Letter suspect = {.from = "ann@localhost",
                          .to = "news@localhost, bob@localhost, pat@partner.example",
                          .fields = "Content-Type: text/html\r\n",
                          .body = "<a href='http://3232235777/'>See you on Monday.</a>\r\n"};
  // The trial does not end at the first filter that acts: it names the delay, the quarantine, and
  // also what Header Checking found.
  EXPECT_THAT(suite_.Scan(suspect, {"--to", "bob@localhost", "--ip", "127.0.0.2"}),
              AllOf(ContainsRegex("It would be delayed by [^\n]*[Gg]reylisting"),
                    Not(HasSubstr("After it was accepted: nothing found")),
                    HasSubstr("It would be quarantined by Blacklist"), HasSubstr("Header Checking objects too (")));
  Letter welcome = suspect;
  // With cy as sender and no link left, no filter has a reason to act, so each recipient's road is
  // named.
  welcome.from = "cy@localhost";
  welcome.body = "";
  EXPECT_THAT(suite_.Scan(welcome), AllOf(HasSubstr("It would be handed to the list server for news@localhost.\n"),
                                          HasSubstr("It would be delivered to bob@localhost.\n"),
                                          HasSubstr("It would be sent to pat@partner.example by ")));
  EXPECT_THAT(suite_.Scan({.from = "ann@localhost",
                           .to = "robot@quillon.invalid",
                           .body = "PASSWORD: Xyzzy;\r\nADDBLIST: eve@example.net;\r\n"}),
              HasSubstr("The robot would take it as a command."));
  // A process of the trial that is still ending could yet write, so the second picture waits for
  // the last one.
  EXPECT_TRUE(suite_.Within([&] { return testing_support::ProcessesOf(suite_.folder()).empty(); }));

  const auto after = Everything(suite_.folder());
  std::vector<std::string> changed;
  for (const auto& [name, content] : after) {
    if (!before.contains(name) || before.at(name) != content) changed.push_back(name);
  }
  EXPECT_THAT(changed, IsEmpty());
  // The loop above finds new and changed files. With none of these, an equal count shows that no
  // file is gone either.
  EXPECT_EQ(after.size(), before.size());
}

TEST_F(RoadsTest, WhatNobodyCanReadReachesItsListAsJunk) {
  suite_.Start();
  std::string endless;
  for (int i = 0; i < 30'000; ++i) endless += "a: b\r\n";  // more fields than any reader takes
  // The fields come to 180,000 bytes, as each "a: b" with its line end takes six.
  suite_.Send({.to = "news@localhost", .fields = endless});
  EXPECT_THAT(MailOfList(), HasSubstr("\r\nX-Spam-Flag: YES\r\n"));
  // The mail must be settled at the first try and not stay in the queue for another.
  EXPECT_THAT(suite_.service().Output(), Not(HasSubstr("not yet delivered")));
}

}  // namespace
