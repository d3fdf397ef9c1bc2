// The URL block lists in a real engine: what is asked, what is remembered, and how long a mail waits.
#include <gmock/gmock.h>

#include <thread>

#include "modules/dnsfailsafe/testing/reputation_scene.h"

namespace {

using namespace reputation_testing;
using namespace testing;

std::string ListedBy(const std::string& zone) {
  return "A link in the mail leads to a domain on the block list \"" + zone + "\"";
}

// Hosts(2) is "host0.com host1.com ", so the hosts of a smaller count are all among those of a
// larger one.
std::string Hosts(int count) {
  std::string hosts;
  for (int i = 0; i < count; ++i) hosts += "host" + std::to_string(i) + ".com ";
  return hosts;
}

class SurblTest : public Test, protected ReputationScene {
 protected:
  // The lists are stored before the start, when the module first reads its settings.
  void StartWith(const std::vector<std::string>& zones) {
    Set("UPDATE edt SET surbl = 1");
    for (const std::string& zone : zones) Set("INSERT INTO surbl (entry, enabled) VALUES ('" + zone + "', 1)");
    Start("SURBL");
  }
  std::vector<std::string> Log() { return NewLines("ase_surbl"); }
};

TEST_F(SurblTest, AsksEachListOnceForEachDomain) {
  // A list that is turned off must not appear among the questions, and neither must the empty zone
  // below.
  Set("INSERT INTO surbl (entry, enabled) VALUES ('off.test', 0)");
  StartWith({"one.test", "", "two.test"});
  EXPECT_EQ(Judge(WithText("http://www.a.com/x http://a.com/", "<a href='http://a.com/'>b.org c.org</a>")), "");
  EXPECT_EQ(marks(), " spam=2:0");
  EXPECT_THAT(NewQuestions(),
              ElementsAre("a.com.one.test", "a.com.two.test", "b.org.one.test", "b.org.two.test", "c.org.one.test",
                          "c.org.two.test", "www.a.com.one.test", "www.a.com.two.test"));
}

TEST_F(SurblTest, AsksForHostsThatNoSenderCanForesee) {
  Config().SetNumber(u"surblmaxurls", 5);
  StartWith({"one.test"});
  std::set<std::string> asked;
  // Each mail asks for 5 of its 20 hosts by chance. One mail misses a given host with a chance of
  // 15 in 20, so 200 mails are practically certain to reach them all.
  for (int i = 0; i < 200 && asked.size() < 20; ++i) {
    Judge(WithText(Hosts(20)));
    const std::vector<std::string> questions = NewQuestions();
    EXPECT_THAT(questions, SizeIs(5));
    asked.insert(questions.begin(), questions.end());
  }
  EXPECT_THAT(asked, SizeIs(20));
}

TEST_F(SurblTest, AsksNoMoreThanAHundredQuestionsForAMail) {
  Config().SetNumber(u"surblmaxurls", 60);
  StartWith({"one.test", "two.test"});
  std::string labels;
  for (int i = 0; i < 100; ++i) labels += "a.";
  EXPECT_EQ(Judge(WithText(labels + "example.com")), "");
  // Of a name with 102 labels only four domains are asked at each of the two lists.
  EXPECT_THAT(NewQuestions(), AllOf(SizeIs(8), Contains("a.a.a.example.com.one.test")));
  EXPECT_EQ(Judge(WithText(Hosts(20), Hosts(60))), "");
  // The plain text takes 20 * 2 = 40 questions. The HTML would add 40 * 2 = 80 for its other
  // hosts, which makes 120, so the limit cuts it off after 60.
  EXPECT_THAT(NewQuestions(), SizeIs(100));
}

TEST_F(SurblTest, FindsAListedDomainInEveryText) {
  StartWith({"list.test"});
  List("bad.com.list.test");
  List("xn--bcher-kva.test.list.test");
  // A delivery report whose own text is harmless: the listed domain stands only in the HTML of the
  // mail it returns.
  const std::string report =
      "Content-Type: multipart/report; report-type=delivery-status; boundary=r\r\n\r\n--r\r\n\r\nSorry\r\n"
      "--r\r\nContent-Type: message/delivery-status\r\n\r\nAction: failed\r\n--r\r\nContent-Type: "
      "message/rfc822\r\n\r\n" +
      WithText("hello", "www.bad.com").text + "--r--\r\n";
  const Mail mails[] = {
      WithText("see http://www.bad.com/"),
      WithText("good.com", "<a href=\"https://bad.com\">"),
      {"Content-Type: text/plain; charset=utf-16le\r\nContent-Transfer-Encoding: "
       "base64\r\n\r\nYgBhAGQALgBjAG8AbQA=\r\n"},
      {report},
      {"Content-Type: text/plain; charset=utf-8\r\n\r\nhttp://b\xC3\xBC"
       "cher.test/"},
      {"From: eve@example.net\r\n\r\nhttp://b\xC3\xBC"
       "cher.test/"},
      WithText(std::string(1'000'000, 'a') + " bad.com"),
  };
  for (const Mail& mail : mails) {
    EXPECT_EQ(Judge(mail), ListedBy("list.test")) << &mail - mails;
    EXPECT_EQ(marks(), "surbl plugin=22:8 reason=22:80001 spam=2:-1");
  }
  // The letters and the space fill 1,048,576 characters, so the domain starts beyond them and is
  // expected to go unseen, while after a million letters it is still found.
  EXPECT_EQ(Judge(WithText(std::string(1'048'575, 'a') + " bad.com")), "");
}

TEST_F(SurblTest, RemembersAListingForItsTime) {
  StartWith({"list.test"});
  List("bad.com.list.test");
  EXPECT_NE(Judge(WithText("bad.com")), "");
  // From here on the server lists nothing, so a listing can only come from the cache.
  names.SetBelow("", {{.code = 3}});
  NewQuestions();
  // Exactly the default cache life: the entry still counts at this age and is stale one
  // millisecond later.
  clock().Sleep(345'600'000);
  EXPECT_EQ(Judge(WithText("good.com www.bad.com")), ListedBy("list.test"));
  EXPECT_THAT(NewQuestions(), IsEmpty());
  clock().Sleep(1);
  // A search without a hit drops the stale entries, though this mail does not name bad.com.
  Judge(WithText("other.com"));
  // Takes the lines written so far out of the way of the check below.
  Log();
  EXPECT_EQ(Judge(WithText("bad.com")), "");
  EXPECT_THAT(Log(), Not(Contains(HasSubstr("Cache hit"))));  // the stale entry went without its domain coming again
}

TEST_F(SurblTest, GoesOnAtTheFirstListingAndKeepsLateOnes) {
  StartWith({"failing.test", "list.test"});
  names.SetBelow("failing.test", {{.code = 5}});
  names.Set("late.com.list.test", net::DnsType::kA,
            {.records = {{"x", net::DnsType::kA, 0, {"1.1.1.1"}}}, .delay = 400});
  names.Set("slow.com.list.test", net::DnsType::kA, {.code = 3, .delay = 800});
  names.Set("zz.com.list.test", net::DnsType::kA, {.records = {{"x", net::DnsType::kA, 0, {"1.1.1.1"}}}, .delay = 50});
  // The listing of zz.com comes after 50 and decides at once, while that of late.com is still
  // under way until 400.
  EXPECT_EQ(Judge(WithText("late.com zz.com")), ListedBy("list.test"));
  // The listing that comes in meanwhile is not this mail's.
  EXPECT_EQ(Judge(WithText("slow.com")), "");
  NewQuestions();
  EXPECT_EQ(Judge(WithText("late.com")), ListedBy("list.test"));
  // The late listing was remembered, so no question is needed.
  EXPECT_THAT(NewQuestions(), IsEmpty());
}

// Of 200 questions only the first 100 are put. Those left out must not hide that all the others
// failed, and the mail counts as one failure, not as a hundred.
TEST_F(SurblTest, CountsAFailureHoweverManyQuestionsThereAre) {
  Config().SetNumber(u"surblmaxurls", 200);
  StartWith({"list.test"});
  names.SetBelow("", {{.code = 2}});
  EXPECT_EQ(Judge(WithText(Hosts(200))), "");
  EXPECT_THAT(Log(), Contains("warning: SURBL querying failed [fail count: 1]"));
}

TEST_F(SurblTest, CountsNoFailureOfListsThatHaveChangedMeanwhile) {
  StartWith({"down.test"});
  names.SetBelow("down.test", {{.code = 2, .delay = 400}});
  const std::jthread administrator([&] {
    // The list is replaced while its answer is still delayed, so the failure arrives when other
    // settings are in force.
    WaitForQuestions(1);
    Set("UPDATE surbl SET entry = 'list.test' WHERE entry = 'down.test'");
    Refresh();
  });
  EXPECT_EQ(Judge(WithText("bad.com")), "");
  EXPECT_THAT(Log(), Not(Contains(HasSubstr("fail count"))));
}

TEST_F(SurblTest, GivesAllTextsOfAMailThirtySeconds) {
  Config().SetNumber(u"surblmaxurls", 90);
  StartWith({"list.test"});
  names.SetDelay(400);
  const std::jthread time([&] {
    // The clock jumps once the first ten questions are out, which uses up the mail's time in one
    // step.
    WaitForQuestions(10);
    clock().Sleep(30'000);
  });
  EXPECT_EQ(Judge(WithText(Hosts(90), "html.com")), "");
  // Neither the rest of the plain text's hosts nor the HTML's may be asked after that, as both
  // share one time limit.
  EXPECT_THAT(NewQuestions(), AllOf(SizeIs(Lt(90)), Not(Contains("html.com.list.test"))));
  names.SetDelay(0);
  List("bad.com.list.test");
  // The next mail has a time of its own.
  EXPECT_EQ(Judge(WithText("bad.com")), ListedBy("list.test"));
}

TEST_F(SurblTest, EndsItsQuestionsWithItself) {
  StartWith({"silent.test", "list.test"});
  names.SetBelow("silent.test", {{.is_silent = true}});
  List("bad.com.list.test");
  EXPECT_EQ(Judge(WithText("bad.com")), ListedBy("list.test"));
  Stop();
  // Stopping ends the question that the silent server left open: none stays pending, and a
  // cancelled look-up is not logged as failed.
  EXPECT_THAT(Log(), AllOf(Contains(HasSubstr("Jobs pending [0]")), Not(Contains(HasSubstr("Lookup failed")))));
}

}  // namespace
