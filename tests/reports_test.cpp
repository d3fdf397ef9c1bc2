// From real mail to the pages of ./quillon report and to the digests, as docs/reports.md tells.
#include <gmock/gmock.h>

#include "platform/system/clock.h"
#include "platform/testing/mail_server.h"
#include "platform/testing/server_process.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "tests/served_suite.h"

namespace {

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

// Sends real mail through the server, waits until it is in the reports' database, and checks the
// pages, tables and totals that the report program makes of it, as well as the digests by mail.
// The helpers run that program to its end and return its exit code with its output, or the content
// of the file it names. Tests that need fixed dates stop the server and move the records in the
// database. WaitForTotals() has to come before that, since the records arrive some time after the
// mails.
class ServedReportsTest : public testing::Test, protected suite_testing::ServedSuite {
 protected:
  ServedReportsTest() {
    // A short interval, so that the records reach the database soon after the mail.
    Key(u"Datalog\\1").SetNumber(u"Interval", 1);
    Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('eve@example.net', 5)");
  }

  // The exit code, and the output.
  static std::string Report(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), "quillon-report");
    suite_testing::Program program(std::move(arguments));
    const int code = program.End(0);
    return std::to_string(code) + " " + program.Output();
  }
  // What it has written.
  static std::string File(std::vector<std::string> arguments) {
    const std::string output = Report(std::move(arguments));
    // The output is the code, a blank, the path and a newline: of 12 characters, the 9 from the
    // third on are the path. After an error there is no such file, and the output itself is
    // returned, so that a failed check shows it.
    return sys::ReadWholeFile(output.substr(2, output.size() - 3)).value_or(output);
  }
  static void WaitForTotals(int processed, int spam) {
    const std::string totals = text::Format("0 Processed: %d\nSpam: %d\n", processed, spam);
    // Asks again until the totals fit, at most 300 times. The check behind the loop then shows the
    // difference if they still do not.
    for (int i = 0; i < 300 && Report({"totals"}) != totals; ++i) sys::Sleep(200);
    ASSERT_EQ(Report({"totals"}), totals);
  }
};

TEST_F(ServedReportsTest, FromMailToPage) {
  EXPECT_THAT(Report({"spam"}), StartsWith("0 There is no data yet"));
  testing_support::MailServer next_hop;
  // Set before the start, so that mail to other domains goes to the test's own server.
  suite_testing::Service::Set(u"NextHop", u"smtp://" + text::FromUtf8(next_hop.address()));
  Start();
  Send({.subject = "Lunch"});
  Send({.to = "cy@localhost"});
  Send({.from = "eve@example.net"});
  Send({.from = "bob@localhost", .to = "ann@example.com", .subject = "Re: Lunch"});
  Send({.from = "bob@localhost", .to = "dee@example.org", .subject = "Offer"});
  WaitForTotals(5, 1);
  // Nothing may be written any more while the dates are being moved.
  Stop();
  // All on one day, also around midnight: the first mail that was received comes at six in the morning.
  for (const char16_t* table : {u"log_as", u"log_out", u"log_in"}) {
    // The shift is computed from log_in, so that table has to come last: once it is moved, its
    // first mail is at .25 and the shift for the others would be 0. From 100.40, say, 0.15 is
    // taken away, which leaves 100.25, six in the morning.
    Connect("Data/reports.mdb")
        ->Execute(text::Format(
            u"UPDATE %s SET [date] = [date] - (SELECT MIN([date]) - CAST(MIN([date]) AS INTEGER) - 0.25 FROM log_in)",
            table));
  }

  // Sizes vary a little with the lines added on the way, so just their three digits are expected.
  // Reply and first mail share the subject lunch, without the prefix.
  const std::string size = "[0-9]{3}", lunch = "bob@localhost,lunch,received,ann@example.com,[^\n]*\n",
                    reply = "bob@localhost,lunch,sent,ann@example.com,[^\n]*\n",
                    offer = "bob@localhost,offer,sent,dee@example.org,[^\n]*\n",
                    meeting = "cy@localhost,our meeting,received,ann@example.com,[^\n]*\n";
  // Of the five mails, two were received, two sent and one was spam. The spam does not count as
  // received for bob or the day, but it does in the spam table: 3 mails, 1 of them spam, which
  // makes 33 percent.
  const std::pair<const char*, std::string> kLines[] = {
      {"users", "bob@localhost," + size + ",1," + size + ",2\r\ncy@localhost," + size + ",1,0,0\r\n"},
      {"days", "[0-9/]+," + size + ",2," + size + ",2\r\n"},
      {"domains", "example.com," + size + ",2," + size + ",1\r\nexample.org,0,0," + size + ",1\r\n"},
      {"conversations", lunch + reply + offer + meeting},
      {"received", "bob@localhost," + size + ",1\r\ncy@localhost," + size + ",1\r\n"},
      {"received-conversations", lunch + meeting},
      {"sent", "bob@localhost," + size + ",2\r\n"},
      {"sent-conversations", reply + offer},
      {"spam", "[0-9/]+,3,0,1,0,0,1,0,0,0,0,0,0,0,0,33\r\n"},
      {"rules", "Blacklist,The sender is on the blacklist,1\r\n"},
  };
  // Each report is made twice, as a table with exactly these lines and as a page with at least one
  // row.
  for (const auto& [name, lines] : kLines) {
    EXPECT_THAT(File({name, "--csv"}), MatchesRegex("[A-Za-z, ]+\r\n" + lines)) << name;
    EXPECT_THAT(File({name}), HasSubstr("<tr ID=\"1\"")) << name;
  }
  EXPECT_THAT(File({"conversations"}), HasSubstr("<bdi>lunch</bdi> <small>2 mails"));
  // Bob sent two mails and cy none, so bob comes first, is marked and is the one row that is left.
  EXPECT_THAT(File({"users", "--sort", "sent", "--mark", "sent=1", "--top", "1", "--match", "%@localhost"}),
              AllOf(HasSubstr("<mark>2</mark>"), HasSubstr("The first 1 of 2 users")));

  // In the time zone of the service it may be tomorrow already.
  Connect("Data/reports.mdb")->Execute(u"UPDATE log_in SET [date] = [date] + 1");
  // A record dated a day ahead must still be within the default period.
  EXPECT_THAT(File({"received", "--csv"}), HasSubstr("bob@localhost"));
  EXPECT_EQ(Report({"users", "--to", "2001-01-30"}), "0 There is nothing to report from 1/1/2001 to 1/30/2001.\n");
  // A page from the runs above must not be left behind, or it would pass for the result of this
  // one.
  EXPECT_FALSE(sys::FileExists(folder() + "/reporter/output/users.html"));
  EXPECT_THAT(Report({"spam", "--match", "cy@localhost"}),
              MatchesRegex("0 There is no spam for that pattern since [^\n]*[.] Received mails: 1[.]\n"));

  // /dev/full can be opened but not written to, so this error comes up while writing; the next one
  // comes up when the file is created.
  EXPECT_THAT(Report({"users", "--out", "/dev/full"}), MatchesRegex("1 [^\n]*/dev/full[^\n]*space[^\n]*\n"));
  EXPECT_THAT(Report({"users", "--out", "/proc/users.html"}),
              MatchesRegex("1 [^\n]*Cannot create output file[^\n]*\n"));
  sys::DeleteFile(folder() + "/reporter/templates/ql_comp_totemails_html.xsl");
  EXPECT_THAT(Report({"users"}), MatchesRegex("1 [^\n]*ql_comp_totemails_html.xsl[^\n]*\n"));
  // Holds a port on which nobody listens, so the connection is refused at once and no timeout has
  // to pass.
  const testing_support::ReservedPort stopped_server;
  Configure(text::Format(u"UPDATE datalogdb SET dbbackend = 1, dbserver = '127.0.0.1:%d' WHERE id = 1",
                         stopped_server.number()));
  for (const char* name : {"spam", "totals"}) {
    EXPECT_THAT(Report({name}), MatchesRegex("1 [^\n]*database cannot be read[^\n]*refused[^\n]*\n"));
  }
}

TEST_F(ServedReportsTest, SpamThatLeavesIsProcessedOnce) {
  testing_support::MailServer next_hop;
  suite_testing::Service::Set(u"NextHop", u"smtp://" + text::FromUtf8(next_hop.address()));
  Start();
  Send({.from = "eve@example.net", .to = "ann@example.com"});
  // Nothing received and something sent for the domain shows that the record of the outgoing mail
  // is there.
  const auto is_sent = [] { return File({"domains", "--csv"}).find("example.com,0,0,") != std::string::npos; };
  // Without this wait the totals could be right just because the second record of the same mail
  // had not come yet.
  ASSERT_TRUE(ProgramInstallation::Within(is_sent));
  WaitForTotals(1, 1);
}

TEST_F(ServedReportsTest, ABadOptionNamesTheRightOnes) {
  EXPECT_THAT(Report({}), AllOf(StartsWith("0 usage"), HasSubstr("sent-conversations"), HasSubstr("--per-page N")));
  const std::pair<std::vector<std::string>, const char*> kCases[] = {
      {{"ham"}, "spam, rules, users"},
      {{"sent", "--sort", "received"}, "address, mails, size"},
      {{"days", "--mark", "date=5"}, "one of received, received-size, sent, sent-size"},
      {{"rules", "--sort", "mails"}, "takes no --sort"},
      {{"spam", "--from", "2026-02-30"}, "2026-03-31"},
      {{"spam", "--from", "2026-03-02", "--to", "2026-03-01"}, "before"},
      {{"spam", "--top"}, "a number"},
      {{"spam", "--pdf"}, "--csv"},
      {{"totals", "--csv"}, "no options"},
  };
  // Wrong usage ends with 2, unlike a report that fails, which ends with 1.
  for (const auto& [words, hint] : kCases) EXPECT_THAT(Report(words), AllOf(StartsWith("2 "), HasSubstr(hint)));
}

TEST_F(ServedReportsTest, DigestsArriveUntagged) {
  Configure(u"UPDATE administrator SET Object_ID = 'root@localhost'");
  // This user gets spam as bob does, but is listed here and must not get a digest.
  Configure(u"INSERT INTO digest_recipients (email) VALUES ('quiet@localhost')");
  // Were a digest scanned, it would be tagged.
  Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('postmaster@localhost', 5)");
  Start();
  for (const char* user : {"bob@localhost", "quiet@localhost"}) Deliver({.from = "eve@example.net", .to = user});
  Deliver({.to = "cy@localhost"});
  // Three mails were delivered, and the two from eve are spam.
  WaitForTotals(3, 2);
  Stop();

  // The attendant's clock is the real one, so the records and the moment of switching on move into the past.
  Connect("Data/reports.mdb")->Execute(u"UPDATE log_as SET [date] = [date] - 2");
  // The period of the digests has to begin before the records that were just moved back by two
  // days.
  for (const char16_t* key : {u"Digests\\Administrator", u"Digests\\Users"}) Key(key).SetText(u"Since", u"2020-01-01");
  // Switched on only while the server is stopped, so that the digests are made after the records
  // have their new dates.
  Configure(u"UPDATE digest SET admin_enabled = 1, recips_enabled = 1");
  Start();
  for (const char* user : {"root@localhost", "bob@localhost"}) {
    // The empty return path keeps a digest from causing bounces. The subject differs for the
    // administrator and the users.
    EXPECT_THAT(Receive(user), AllOf(ContainsRegex("\nSubject: (Your s|S)pam digest"), HasSubstr("Return-Path: <>"),
                                     HasSubstr("multipart/alternative")));
  }
  // Waits for the end of the round through the users, as the last user is final only then. That it
  // is bob fits with no digest for quiet.
  EXPECT_TRUE(Within([] { return Key(u"Digests\\Users").Text(u"End").has_value(); }));
  EXPECT_EQ(Key(u"Digests\\Users").Text(u"LastUser"), u"bob@localhost");
  Stop();
}

}  // namespace
