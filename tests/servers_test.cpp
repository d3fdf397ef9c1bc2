// Several servers, each under its own ./quillon serve, set up as docs/servers.md says.
#include <gmock/gmock.h>

#include "jobs/testing/server.h"
#include "outside/spamcore/testing/training.h"
#include "platform/testing/web_server.h"
#include "tests/learnt_letters.h"
#include "tests/served_suite.h"

namespace {

using namespace jobs_testing;
using namespace spamcore_testing;
using namespace suite_testing;
using namespace testing;

// Runs several installations side by side in one test process and checks that what two slaves know
// reaches both of them by way of a master. A slave's lists, counts and learnt tokens go up with an
// upload step, the master joins them in a merge step, and a download step brings the result back.
// The helpers call Enter() before they deliver mail, teach or change settings, since the test
// moves between the servers all the time. Further tests end a transfer that gets no answer, and
// feed the command good and bad settings.
class Server : public BasicServer<ServedSuite> {
 public:
  // Both settings are stored before Start(), so that the service comes up with them. The two
  // services that share the lists are started last.
  void Serve() {
    Enter().Configure(u"UPDATE antispam2_spamfilter SET enable = 1, merge_interval = 1000");
    Enter().Configure(u"UPDATE edt SET spamscore = 0");  // which knows such spam untaught
    Start();
    StartService(jobs::kService);
    StartService(publisher::kService);
  }
  bool Tags(const Letter& letter) { return IsTagged(Enter().Deliver(letter)); }

  // Returns nothing because ASSERT_EQ needs a void function. A failed one leaves only Learn(), not
  // the test that called it.
  void Learn(std::string (*spam)(int), int first) {
    Enter();
    ASSERT_EQ(Teach(Files().spam, TokenTexts(spam, 100, first)), S_OK);
    ASSERT_EQ(Teach(Files().good, TokenTexts(GoodText, 100, first)), S_OK);
    // The running service takes up new tokens some time after they are stored, so the probe is
    // delivered again until it is tagged.
    EXPECT_TRUE(Within([&] { return Tags(LetterOf(spam, 1000)); }));
  }
};

// It shares no word with SpamText, only the language, of which a server has to know good mail.
std::string OtherSpam(int number) {
  // The number at the end is all that sets one of these texts apart from the next.
  return "Sailors love fresh lobster. Visit old lighthouses, sandy beaches or stormy harbours, where seals play beside "
         "wooden boats " +
         std::to_string(number);
}

TEST(Servers, ShareListsAndTokensWithoutARestart) {
  Server master, one, two;
  for (Server* server : {&master, &one, &two}) server->Serve();
  EXPECT_THAT(master.Command("").text, HasSubstr("Roles: none\nLast update: never"));
  // The names tell the master whose archives to expect, which is how it can report further down
  // that the one of two is missing.
  EXPECT_EQ(master.Command("master " + master.address() + " one two").exit_code, 0);
  one.BecomeSlave(master.address(), "one");
  two.BecomeSlave(master.address(), "two");

  // Apart from joe, each address is given to one slave only. If the other knows it later, it can
  // only have come through the master.
  one.Block("('eve@example.net', 5, '')");
  two.Block("('mallory@example.net', 5, '')");
  one.Allow("('ann@example.org', 5, '')");
  two.Allow("('amy@example.org', 5, '')");
  one.Count("('joe@example.org', 3)");
  two.Count("('joe@example.org', 8)");
  one.Learn(SpamText, 0);
  two.Learn(OtherSpam, 100);
  // A check before anything is shared: neither slave may know the other's blocked sender or spam,
  // or the later checks would prove nothing.
  EXPECT_FALSE(one.Tags({.from = "mallory@example.net"}) || one.Tags(LetterOf(OtherSpam, 1000)));
  EXPECT_FALSE(two.Tags({.from = "eve@example.net"}) || two.Tags(LetterOf(SpamText, 1000)));

  EXPECT_THAT(one.Step("upload"), HasSubstr(kCompleted));
  // One archive has arrived and one has not. The merge is asked for only after both are there.
  EXPECT_THAT(master.Command("").text, HasSubstr("Archives still missing: two\n"));
  EXPECT_THAT(two.Step("upload"), HasSubstr(kCompleted));
  EXPECT_THAT(master.Step("merge"), HasSubstr(kCompleted));
  for (Server* slave : {&one, &two}) {
    EXPECT_THAT(slave->Step("download"), HasSubstr(kCompleted));
    EXPECT_THAT(slave->Allowed(), UnorderedElementsAre("ann@example.org|5|", "amy@example.org|5|"));
    // The counts 3 and 8 for the same address become 8, the greater one, and not the sum 11.
    EXPECT_THAT(slave->Counted(), ElementsAre("joe@example.org|8"));
    EXPECT_TRUE(slave->Tags({.from = "eve@example.net"}) && slave->Tags({.from = "mallory@example.net"}));
    // Lists work as soon as the download has completed, but tokens may take a while, hence the
    // wait here and none above.
    for (const auto spam : {SpamText, OtherSpam})
      EXPECT_TRUE(slave->Within([&] { return slave->Tags(LetterOf(spam, 1000)); }));
    EXPECT_FALSE(slave->Tags(LetterOf(GoodText, 1000)));
  }
  // ElementsAre allows nothing beyond these two files, in this order.
  EXPECT_THAT(master.Published(), ElementsAre(EndsWith(".zip"), "updates.txt"));

  // The body is thrown away and only the status code printed. A proxy set in the environment must
  // not answer in place of the master.
  const std::string curl = "curl -s --noproxy '*' -o /dev/null -w '%{http_code}' http://" + master.address();
  EXPECT_EQ(Shell(curl + "/updates.txt").text, "401");
  EXPECT_EQ(Shell(curl + "/one_1.zip -X PUT -d x").text, "401");
  EXPECT_EQ(master.Command("off").exit_code, 0);
  // curl prints 000 when it got no HTTP response at all, so the web server is gone and does not
  // merely refuse.
  EXPECT_EQ(Shell(curl).text, "000");
  for (Server* server : {&master, &one, &two}) server->Enter().Stop();
}

TEST(Servers, CtrlCEndsATransferToASilentMaster) {
  sys::Event is_asked(true);
  // Reads whatever the slave sends and never replies, so the transfer stays open until the slave
  // itself gives it up.
  const testing_support::ScriptedWebServer master([&](const std::string&, testing_support::LineSocket& client) {
    is_asked.Set();
    while (client.ReadLine()) continue;
  });
  Server slave;
  slave.BecomeSlave(master.address(), "one");
  slave.Serve();
  slave.Command("upload");
  // Without this wait the stop could come before the transfer has begun, and the test would pass
  // without trying anything.
  ASSERT_TRUE(sys::WaitFor(is_asked, 60'000));
  slave.Stop();
  EXPECT_THAT(slave.service().Output(), Not(HasSubstr("ORVELQL")));
  EXPECT_THAT(slave.LogOf(), HasSubstr("LogProgress - stop event signalled!"));
}

TEST(Servers, TheCommandStoresSettingsAndRefusesBadOnes) {
  Server server;
  const auto database = [&] { return sys::ReadWholeFile(server.Path(jobs::kSettingsDatabase)); };
  // The whole file is kept, so that a refused command which changes any byte of it is noticed.
  const auto before = database();
  // Among the reasons for refusal are a port of 70000, above the limit of 65535, a port of 0, an
  // address of three parts, and names with a slash or a blank. The password within a URL must not
  // turn up in the message.
  for (const char* arguments :
       {"dance", "master 127.0.0.1:8025", "master 127.0.0.1 a", "master 127.0.0.1:70000 a", "master 1.2.3:80 a",
        "master 127.0.0.1:8025 a b/c", "slave ftp://a", "slave http://ann:secret@a", "slave http://a:0",
        "slave http://a --name 'a b'", "slave http://a --name", "upload", "merge"}) {
    EXPECT_THAT(server.Command(arguments), FieldsAre(1, AllOf(Not(IsEmpty()), Not(HasSubstr("secret"))))) << arguments;
  }
  EXPECT_EQ(server.Command("slave http://a --name b", "").exit_code, 1);
  // Compared inside EXPECT_TRUE, as EXPECT_EQ would print two whole databases on failure.
  EXPECT_TRUE(database() == before);
  EXPECT_THAT(server.Command("").text, Not(HasSubstr("Name: b\n")));

  // Holds the port already, so the master's own web server cannot listen there.
  const testing_support::ScriptedWebServer other(testing_support::ScriptedWebServer::KeepSilent);
  server.StartService(publisher::kService);
  EXPECT_THAT(server.Command("master " + other.address() + " a"), FieldsAre(1, HasSubstr("web server does not start")));

  // Set beforehand to show that the slave command leaves the periods alone: the 6 is still there
  // afterwards.
  server.Set("upload_period_hrs = 6");
  EXPECT_THAT(server.Command("slave https://[::1]:8443/lists/ --name b").text, HasSubstr("under the name b\n"));
  EXPECT_THAT(server.Sql(jobs::kSettingsDatabase, "SELECT * FROM jobsvc",
                         {u"remote_url", u"remote_port", u"upload_period_hrs", u"download_period_hrs"}),
              ElementsAre("https://[::1]/lists|8443|6|1"));
  EXPECT_THAT(*database(), Not(HasSubstr(kPassword)));
  using std::filesystem::perms;
  // Only the bits for other users are looked at; those of the owner and the group are free.
  EXPECT_EQ(std::filesystem::status(server.Path(jobs::kSettingsDatabase)).permissions() & perms::others_all,
            perms::none);
}

}  // namespace
