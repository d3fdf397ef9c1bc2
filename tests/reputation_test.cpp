// SPF, DNS block lists, URL block lists and anti-phishing, with real mail through ./quillon serve.
#include <gmock/gmock.h>

#include <random>

#include "common/blocklist/file_lock.h"
#include "common/blocklist/testing/records.h"
#include "platform/smtp/mailbox.h"
#include "platform/testing/dns_server.h"
#include "platform/testing/files.h"
#include "platform/testing/server_process.h"
#include "platform/text/convert.h"
#include "tests/served_suite.h"

namespace {

using blocklist_testing::Record;
using net::DnsType;
using suite_testing::IsTagged;
using suite_testing::Letter;
using namespace testing;

// As it comes from the perimeter server, which is the test.
Letter From(const std::string& ip, const std::string& body = "See http://www.example.org/menu\r\n") {
  return {.fields = "Received: from mx.example.com ([" + ip + "]) by gate.localhost\r\n", .body = body};
}

Letter WithHtml(const std::string& ip, const std::string& html) {
  // The blank line right after the first boundary leaves that part without fields, so it counts as
  // plain text. The boundary b here must match the Content-Type added below.
  Letter letter = From(ip, "--b\r\n\r\nHello\r\n--b\r\nContent-Type: text/html\r\n\r\n" + html + "\r\n--b--\r\n");
  letter.fields += "Content-Type: multipart/alternative; boundary=b\r\n";
  return letter;
}

class ReputationTest : public Test {
 protected:
  ReputationTest() {
    UseServer(names_.address());
    suite_.Configure(u"UPDATE edt SET notperimetersmtp = 1");
    suite_.Configure(u"INSERT INTO perimetersmtpservers (ip) VALUES ('127.0.0.1')");
  }

  // Overwrites the one setting, so the last call before the start decides. The constructor points
  // it at names_, and a test may call it again for a server of its own.
  void UseServer(const std::string& address) const {
    suite_.Configure(u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(address) + u"'");
  }
  // Call it before any finer setting: it sets rejlevel to 1, so a test that wants another level
  // must write it afterwards. The zones are inserted, so those a test added earlier stay in the
  // lists beside them.
  void SwitchAllOn() const {
    suite_.Configure(u"UPDATE spfmain SET rejlevel = 1");
    suite_.Configure(u"UPDATE antispam2 SET checkopenrelay = 1");
    suite_.Configure(u"UPDATE edt SET surbl = 1, phishcheck = 1, phishing_keywords = 1, blocklist = 1");
    suite_.Configure(u"UPDATE edt SET blocklistpath = '" + text::FromUtf8(blocklist_) + u"'");
    AddZones(u"servers.test", u"links.test");
  }
  void AddZones(const std::u16string& of_servers, const std::u16string& of_links) const {
    suite_.Configure(u"INSERT INTO antispam2_openrelay (entry, enabled) VALUES ('" + of_servers + u"', 1)");
    suite_.Configure(u"INSERT INTO surbl (entry, enabled) VALUES ('" + of_links + u"', 1)");
  }
  void List(const std::string& name) { names_.Add(name, DnsType::kA, {"127.0.0.2"}); }

  bool IsSpam(const Letter& letter) const { return IsTagged(suite_.Deliver(letter)); }
  bool IsLinkSpam(const std::string& link) const { return IsSpam(From("192.0.2.1", link + "\r\n")); }
  // Needs LogAll before the start, as it reads the log of the module. It counts the line over the
  // whole log and not since the last call, so a caller that waits for the third load must pass 3.
  void WaitForLoader(const std::string& line, size_t times = 1) const {
    EXPECT_TRUE(suite_.Within([&] {
      const std::string log = suite_.Log("ase_phishcheck");
      size_t count = 0;
      // The step of one after each hit keeps find from returning the same place forever.
      for (size_t at = 0; (at = log.find(line, at)) != log.npos; ++at) ++count;
      return count >= times;
    })) << line;
  }
  // The texts of the mails in the administrator's mailbox. A test that counts them must first set
  // the administrator to admin@localhost.
  static std::vector<std::string> Notices() {
    return testing_support::FilesIn(sys::JoinPath(smtp::MailboxFolder("admin@localhost"), "new"));
  }

  // The order of the members matters: the name server stands before the suite and so outlives it,
  // and blocklist_ takes its folder from the suite.
  testing_support::DnsServer names_;
  suite_testing::ServedSuite suite_;
  const std::string blocklist_ = sys::JoinPath(suite_.folder(), "blocklist.txt");
};

TEST_F(ReputationTest, ANewInstallationAsksNothing) {
  suite_.Start();
  const Letter letter = WithHtml("192.0.2.1", "<a href='http://www.example.org/'>http://example.net/</a>");
  std::string sent = letter.Text(), arrived = suite_.Deliver(letter);
  // Only line ends may differ between the two, and EndsWith leaves room for fields that the server
  // puts on top.
  for (std::string* mail : {&sent, &arrived}) std::erase(*mail, '\r');
  EXPECT_THAT(arrived, EndsWith(sent));
  EXPECT_EQ(names_.questions(), 0);
}

TEST_F(ReputationTest, ARealNameServerTellsSpamFromGoodMail) {
  testing_support::ServerProcess server;
  server.Start({"/usr/sbin/dnsmasq", "--no-daemon", "--conf-file=/dev/null", "--no-resolv", "--no-hosts",
                "--bind-interfaces", "--listen-address=127.0.0.1", "--port=" + std::to_string(server.port()),
                "--local=/#/", "--txt-record=example.com,v=spf1 mx ip4:192.0.2.0/24 -all",
                "--mx-host=example.com,mx.example.com", "--host-record=mx.example.com,2001:db8::25",
                "--host-record=66.2.0.192.servers.test,127.0.0.2", "--host-record=bad.com.links.test,127.0.0.2"});
  UseServer(server.address());
  SwitchAllOn();
  const struct {
    std::string ip;
    const char* link;
    std::string reason;
  } cases[] = {
      {"198.51.100.1", "good.com", "SPF (The sender's domain does not allow this server"},
      {"2001:db8::26", "good.com", "SPF (The sender's domain does not allow this server"},
      {"192.0.2.66", "good.com", "DNS Block Lists (The sending server is on the block list servers.test)"},
      {"192.0.2.1", "www.bad.com",
       "URL Block Lists (A link in the mail leads to a domain on the block list \"links.test\")"},
      {"2001:db8::25", "good.com", ""},
  };
  const auto letter = [](const auto& c) {
    // A colon marks an IPv6 address, which a Received field writes as [IPv6:2001:db8::25].
    return WithHtml((c.ip.find(':') == c.ip.npos ? "" : "IPv6:") + c.ip,
                    std::string("<a href=\"http://") + c.link + "/\">");
  };
  suite_.Start();
  for (const auto& c : cases) EXPECT_EQ(IsSpam(letter(c)), !c.reason.empty()) << c.ip;
  suite_.Stop();
  // The same cases once more with the service stopped: the scan must reach the same verdict as
  // delivery did, and also give the reason.
  for (const auto& c : cases) {
    const std::string said = c.reason.empty() ? "After it was accepted: nothing found" : "tagged by " + c.reason;
    EXPECT_THAT(suite_.Scan(letter(c)), HasSubstr(said));
  }
}

TEST_F(ReputationTest, PhishingIsCaughtByTheLatestListAndByKeywords) {
  SwitchAllOn();
  suite_.Configure(u"INSERT INTO phishing_keywords VALUES ('MyBank')");
  suite_.LogAll();
  suite_.Start();
  EXPECT_FALSE(IsLinkSpam("http://www.bad1.com/login"));
  WaitForLoader("Loading anti-phish data");
  // Keeps mail flowing while the list is replaced under it. The path /about is in no revision, so
  // each of these mails must pass whichever list is in force. They go to a mailbox of their own.
  std::jthread flow([&](std::stop_token stop) {
    while (!stop.stop_requested()) EXPECT_FALSE(IsSpam({.to = "cy@localhost", .body = "http://bad1.com/about\r\n"}));
  });
  // Each revision replaces the whole file, so the host of the one before must pass again: at 2,
  // bad2.com is caught and bad1.com is not. At 1 the host before is bad0.com, which was never
  // listed.
  for (const size_t revision : {1, 2, 3}) {
    const std::string host = "bad" + std::to_string(revision) + ".com";
    sys::ReplaceFile(blocklist_, Record(host, "/never\t/login$"));
    suite_.Refresh();
    // The log keeps the earlier loads, so the number of the revision is also the number of lines
    // to wait for. Without the wait the next mail could still meet the old list.
    WaitForLoader("Loader, New blocklist ptr", revision);
    EXPECT_TRUE(IsLinkSpam("http://www." + host + "/login"));
    EXPECT_FALSE(IsLinkSpam("http://www.bad" + std::to_string(revision - 1) + ".com/login"));
  }
  // Assigning an empty jthread asks the old one to stop and joins it, so no mail of the flow is
  // under way in the part about keywords.
  flow = {};

  // The sender calls itself MyBank. A link that has the word in its path but leads to example.net
  // is phishing; one to mybank.com itself is not. The keyword was entered as "MyBank", so case
  // does not count.
  Letter letter = {.from = "MyBank Service <ann@example.com>", .sender = "ann@example.com"};
  for (const std::string link : {"http://example.net/mybank", "http://mybank.com/mybank"}) {
    letter.body = link + "\r\n";
    letter.id = Letter::NewId();
    EXPECT_EQ(IsSpam(letter), link.starts_with("http://example"));
  }
}

class FailingServerTest : public ReputationTest, public WithParamInterface<std::string> {};

TEST_P(FailingServerTest, MakesNoSpamAndOneNoticeOfEachList) {
  SwitchAllOn();
  // Must follow SwitchAllOn, which sets the level to 1.
  suite_.Configure(u"UPDATE spfmain SET rejlevel = 3");
  suite_.Configure(u"UPDATE administrator SET Object_ID = 'admin@localhost'");
  suite_.Key(u"Config").SetNumber(u"DNSBLOCK_FailCount", 2);
  suite_.Key(u"Config").SetNumber(u"DNSBLOCK_RetryRate", 5);
  // The empty name covers every question. Code 5 is a refusal and 2 a server failure; with
  // "Silent" no answer comes at all. The records added below stay hidden until this reply is taken
  // away.
  names_.SetBelow("", {{.code = GetParam() == "Refusing" ? 5 : 2, .is_silent = GetParam() == "Silent"}});
  List("66.2.0.192.servers.test");
  List("bad.com.links.test");
  names_.Add("example.com", DnsType::kTxt, {"v=spf1 +all"});
  suite_.Start();
  for (int i = 0; i < 3; ++i) EXPECT_FALSE(IsSpam(From("192.0.2.66", "bad.com\r\n")));
  // One notice for the DNS block lists and one for the URL block lists. Waiting for both makes
  // sure that the failures have been noticed before the questions are counted.
  EXPECT_TRUE(suite_.Within([] { return Notices().size() >= 2; }));

  // Only the zones of the lists end in .test. Questions for the SPF record of example.com go on
  // and must not count.
  const auto questions_to_lists = [this] {
    return std::ranges::count_if(names_.names(), [](const std::string& name) { return name.ends_with(".test"); });
  };
  const auto questions = questions_to_lists();
  for (int i = 0; i < 3; ++i) EXPECT_FALSE(IsSpam(From("192.0.2.66", "bad.com\r\n")));
  // Three more mails brought no question to a list: after enough failures they are left alone and
  // cost no mail any time.
  EXPECT_EQ(questions_to_lists(), questions);

  // The server is well again. Five good mails go through first, as many as DNSBLOCK_RetryRate
  // says, and only after them must both lists work again.
  names_.SetBelow("", std::nullopt);
  for (int i = 0; i < 5; ++i) EXPECT_FALSE(IsSpam(From("192.0.2.1")));
  EXPECT_TRUE(IsSpam(From("192.0.2.66")));
  EXPECT_TRUE(IsLinkSpam("bad.com"));
  // Still exactly two: neither the later mails nor the recovery brought another notice.
  EXPECT_THAT(Notices(), UnorderedElementsAre(HasSubstr("Subject: Quillon: the DNS block lists"),
                                              HasSubstr("Subject: Quillon: the URL block lists")));
}
INSTANTIATE_TEST_SUITE_P(Reputation, FailingServerTest, Values("Silent", "Refusing", "Failing"),
                         [](const auto& test) { return test.param; });

// Far more mails wait than the service has workers.
TEST_F(ReputationTest, NoMailWaitsForTheQuestionsOfOthers) {
  // The late answer is "-all", so each slow mail must end up tagged. This tells a mail that waited
  // for its answer from one let through without it.
  names_.SetBelow("slow.test", {{.records = {{"x", DnsType::kTxt, 60, {"v=spf1 -all"}}}, .delay = 4000}});
  SwitchAllOn();
  suite_.Start();
  EXPECT_FALSE(IsSpam(From("192.0.2.1")));
  // Each mail gets a sender domain of its own, so that no answer serves two of them, and a
  // recipient of its own, so that each can be awaited by its mailbox.
  std::vector<Letter> slow(40, From("192.0.2.1"));
  for (size_t i = 0; i < slow.size(); ++i) {
    slow[i].from = "eve@" + std::to_string(i) + ".slow.test";
    slow[i].to = "user" + std::to_string(i) + "@localhost";
    slow[i].id = Letter::NewId();
    ASSERT_THAT(suite_.Send(slow[i]), StartsWith("250"));
  }
  EXPECT_FALSE(IsSpam(From("192.0.2.1")));
  // The quick mail was sent last and has arrived, while the last slow one has not even a mailbox
  // yet. So it did overtake them.
  EXPECT_FALSE(sys::FileExists(smtp::MailboxFolder(slow.back().to)));
  for (const Letter& letter : slow) EXPECT_TRUE(IsTagged(suite_.Receive(letter.to))) << letter.to;
}

TEST_F(ReputationTest, ADeadZoneHidesNoListingAndBringsNoNotice) {
  // Comes before SwitchAllOn, so the dead zone is entered ahead of the good one in both lists.
  AddZones(u"dead.test", u"dead.test");
  SwitchAllOn();
  suite_.Configure(u"UPDATE administrator SET Object_ID = 'admin@localhost'");
  suite_.Key(u"Config").SetNumber(u"DNSBLOCK_FailCount", 2);
  names_.SetBelow("dead.test", {{.code = 2}});
  List("66.2.0.192.servers.test");
  List("bad.com.links.test");
  suite_.Start();
  // Twenty addresses give far more failures than the two that DNSBLOCK_FailCount allows. As
  // servers.test answers each time, the lists must stay in use and no notice may be sent.
  for (int i = 1; i <= 20; ++i) EXPECT_FALSE(IsSpam(From("192.0.2." + std::to_string(i))));
  EXPECT_TRUE(IsSpam(From("192.0.2.66")));
  EXPECT_TRUE(IsLinkSpam("bad.com"));
  EXPECT_THAT(Notices(), IsEmpty());
}

TEST_F(ReputationTest, HostileInputEndsInTime) {
  std::string noise(1'000'000, '\0'), record = "v=spf1", host = "example.net", word;
  // The generator has its default seed, so the noise is the same in each run.
  std::ranges::generate(noise, std::mt19937());
  sys::ReplaceFile(blocklist_, noise);
  for (int i = 0; i < 9; ++i) record += " mx:m" + std::to_string(i) + ".example.net";
  // Nine names with nine hosts each: i / 9 picks the name, so m0 gets hosts 0 to 8 and m8 gets 72
  // to 80. Each host answers late, and one after another they would hold the mail for very long.
  for (int i = 0; i < 81; ++i) {
    names_.Add("m" + std::to_string(i / 9) + ".example.net", DnsType::kMx, {"1", std::to_string(i) + ".slow.test"});
  }
  names_.Add("example.net", DnsType::kTxt, {record + " -all"});
  names_.SetBelow("slow.test", {{.code = 3, .delay = 3000}});
  // Adds 98 labels to the two of example.net, which makes 100 in 207 characters, still a valid
  // name.
  for (int i = 2; i < 100; ++i) host.insert(0, "a.");
  // A "=" at the end of a line joins it to the next in quoted-printable, so the 20,000 lines
  // decode to a single word of a million letters. The link behind it must still be found.
  for (int i = 0; i < 20'000; ++i) word.append(50, 'a').append("=\r\n");
  List("bad.com.links.test");
  SwitchAllOn();
  suite_.LogAll();
  suite_.Start();

  Letter slow = From("192.0.2.1");
  slow.from = "eve@example.net";
  ASSERT_THAT(suite_.Send(slow), StartsWith("250"));
  suite_.Within([&] { return names_.questions() > 10; });
  EXPECT_FALSE(IsTagged(suite_.Receive(slow.to)));
  // Host 80 is the last of all, so its absence shows that the check gave up before the end. The
  // mail then passes untagged in spite of "-all".
  EXPECT_THAT(names_.names(), Not(Contains("80.slow.test")));

  // Even the noise must get through the loader before the links are tried.
  WaitForLoader("Loader, New blocklist ptr");
  EXPECT_FALSE(IsLinkSpam("http://" + host + "/"));
  Letter long_word = From("192.0.2.1", word + " http://bad.com/\r\n");
  long_word.fields += "Content-Transfer-Encoding: quoted-printable\r\n";
  EXPECT_TRUE(IsSpam(long_word));
  EXPECT_FALSE(IsSpam(From("192.0.2.1")));
}

TEST_F(ReputationTest, TheScanHostEndsWhileLookupsAndTheLoaderWait) {
  SwitchAllOn();
  suite_.Configure(u"INSERT INTO surbl (entry, enabled) VALUES ('silent.test', 1)");
  names_.SetBelow("silent.test", {{.is_silent = true}});
  // The listing comes a little late, so the question to silent.test is already open when the
  // verdict falls and stays open through the stop.
  names_.Set("bad.com.links.test", DnsType::kA, {.records = {{"x", DnsType::kA, 60, {"127.0.0.2"}}}, .delay = 100});
  orvelBerkelyDB::libORVELBDBds writer;
  // The test holds the lock until it ends, so the loader is still waiting for it when the service
  // is told to stop.
  writer._lock(blocklist_);
  suite_.LogAll();
  suite_.Start();
  EXPECT_TRUE(IsLinkSpam("bad.com"));
  WaitForLoader("Obtaining lock");
  suite_.Stop();
  // These lines are written only if the modules were unloaded in good order, with no lookup left
  // behind. A host that was killed would lack them.
  for (const char* log : {"ase_phishcheck", "ase_surbl"}) EXPECT_THAT(suite_.Log(log), HasSubstr("Unloading "));
  EXPECT_THAT(suite_.Log("ase_surbl"), HasSubstr("Jobs pending [0]"));
}

}  // namespace
