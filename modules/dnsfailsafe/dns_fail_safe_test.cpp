// When the two block list modules step aside, tell the administrator, and come back.
#include <gmock/gmock.h>

#include <thread>

#include "modules/dnsfailsafe/testing/reputation_scene.h"
#include "platform/system/path.h"
#include "platform/testing/files.h"

namespace {

using namespace reputation_testing;
using namespace testing;

class FailSafeTest : public Test, protected ReputationScene {
 protected:
  FailSafeTest() {
    Set("UPDATE antispam2 SET checkopenrelay = 1");
    Set("UPDATE edt SET surbl = 1");
    Set("INSERT INTO antispam2_openrelay VALUES (1, 'list.test', 1, 1)");
    Set("INSERT INTO surbl (entry, enabled) VALUES ('list.test', 1)");
    Set("UPDATE administrator SET Object_ID = 'admin@localhost'");
    Config().SetNumber(u"DNSBLOCK_FailCount", 2);
    Config().SetNumber(u"DNSBLOCK_RetryRate", 3);
  }

  // A letter for each mail. In: the server is "d"own or "u"p, or the mail leads to "n"o question, or it is only "t"ried
  // while the server is down.
  // Out: it was "a"sked for or "-" not; "A" and "=" when a notice went out.
  std::string Run(std::string_view mails) {
    std::string seen;
    for (const char state : mails) {
      names.SetBelow("", {{.code = state == 'u' ? 3 : 2}});
      Mail mail = WithText(state == 'n' ? "hello" : "example.com");
      if (state == 'n') mail.ip = "2001:db8::1";
      mail.is_trial = state == 't';
      EXPECT_EQ(Judge(mail), "");
      const auto notices = testing_support::TakeFiles(sys::JoinPath(folder(), "pickup"));
      if (!notices.empty()) notice_ = notices[0];
      seen += (NewQuestions().empty() ? "-=" : "aA")[notices.size()];
    }
    return seen;
  }

  std::string notice_;
};

TEST_F(FailSafeTest, PausesTheListsOfServers) {
  Start("dnsblock");
  EXPECT_EQ(Run("dudnddddddduuuuddd"), "aaa-a=-a--a--aaaa=");
  EXPECT_THAT(notice_, AllOf(HasSubstr("Subject: Quillon: the DNS block lists do not answer\r\n"),
                             HasSubstr("To: admin@localhost\r\n"), HasSubstr("Encoding: quoted-printable\r\n"),
                             HasSubstr("\r\n\r\nQuillon got no answer"), HasSubstr(".\r\n\r\nQuillon tries")));
}

TEST_F(FailSafeTest, PausesTheListsOfLinks) {
  Start("SURBL");
  EXPECT_EQ(Run("dudnddddddduuuudd"), "aaa-aAa--a--aaaaA");
  EXPECT_THAT(notice_, AllOf(HasSubstr("Subject: Quillon: the URL block lists do not answer\r\n"),
                             HasSubstr("Encoding: base64\r\n"), HasSubstr("\r\n\r\nUXVpbGxvbiBnb3Qg")));
}

// A trial sends nothing, so the notice would be lost.
TEST_F(FailSafeTest, TellsTheAdministratorNotBeforeOtherMailThanATrial) {
  for (const auto& [library, asked] : {std::pair("dnsblock", "aaa="), std::pair("SURBL", "aaAa")}) {
    Start(library);
    EXPECT_EQ(Run(library == std::string_view("dnsblock") ? "ddtd" : "dtdt"), asked) << library;
  }
}

// Six mails fail at the same time. The notice goes out once, and while one mail tries the server again, the others are
// spared as ever.
TEST_F(FailSafeTest, CountsMailsThatWaitTogether) {
  for (const auto& [library, first_notices, next] : {std::tuple("dnsblock", 0, "=-"), std::tuple("SURBL", 1, "--")}) {
    Start(library);
    names.SetBelow("", {{.is_silent = true}});
    std::vector<std::jthread> mails;
    for (int i = 0; i < 6; ++i) mails.emplace_back([&] { EXPECT_EQ(Judge(WithText("example.com")), ""); });
    mails.clear();
    EXPECT_THAT(testing_support::TakeFiles(sys::JoinPath(folder(), "pickup")), SizeIs(first_notices)) << library;
    NewQuestions();
    EXPECT_EQ(Run("dd"), next) << library;

    names.SetBelow("", {{.is_silent = true}});
    const int questions = names.questions();
    mails.emplace_back([&] { Judge(WithText("example.com")); });
    WaitForQuestions(questions + 1);
    Mail other = WithText("other.com");
    other.ip = "192.0.2.9";
    Judge(other);
    EXPECT_THAT(names.names(), Not(Contains(AnyOf(StartsWith("other"), StartsWith("9."))))) << library;
  }
}

TEST_F(FailSafeTest, CanBeSwitchedOff) {
  Config().SetNumber(u"DNSBLOCK_RetryRate", 0);
  for (const char* library : {"dnsblock", "SURBL"}) {
    Start(library);
    EXPECT_EQ(Run("ddddd"), "aaaaa") << library;
  }
}

// Mail that a wrong list has caught passes once the list is gone, and a better name server is asked at once.
TEST_F(FailSafeTest, BeginsAnewWithOtherListsOrAnotherServer) {
  const auto use = [&](const testing_support::DnsServer& server) {
    Set("UPDATE dns_server SET name = '" + server.address() + "'");
  };
  for (const char* library : {"dnsblock", "SURBL"}) {
    use(names);
    Set("INSERT INTO antispam2_openrelay VALUES (2, 'wrong.test', 1, 2)");
    Set("INSERT INTO surbl (entry, enabled) VALUES ('wrong.test', 1)");
    names.SetBelow("", std::nullopt);
    List("1.2.0.192.wrong.test");
    List("example.com.wrong.test");
    Start(library);
    const Mail mail = WithText("example.com");
    EXPECT_THAT(Judge(mail), HasSubstr("wrong.test")) << library;
    Set("DELETE FROM antispam2_openrelay WHERE entry = 'wrong.test'");
    Set("DELETE FROM surbl WHERE entry = 'wrong.test'");
    Refresh();
    EXPECT_EQ(Judge(mail), "") << library;

    EXPECT_THAT(Run("dddd"), EndsWith("-")) << library;
    const testing_support::DnsServer better;
    use(better);
    Refresh();
    EXPECT_EQ(Judge(mail), "");
    EXPECT_EQ(better.questions(), 1) << library;
  }
}

TEST_F(FailSafeTest, WorksWithoutAnAdministrator) {
  Set("UPDATE administrator SET Object_ID = ''");
  Start("dnsblock");
  EXPECT_EQ(Run("ddddd"), "aa--a");
  EXPECT_THAT(NewLines("ase_dnsbl"), Contains("warning: Failed to send Notification email").Times(1));
}

}  // namespace
