// Rounds over a line that a phone book of scripts dials.
#include "platform/testing/clock.h"
#include "pullsvc/service_test.h"

namespace pullsvc {
namespace {

// The line is up while the file "up" exists.
constexpr char kModem[] = R"sh(cd "$(dirname "$0")"
case $1 in
  status) test -e up ;;
  dial) echo dial $(cat) >> calls; . ./dialling; touch up ;;
  hangup) echo hangup >> calls; test -e stuck || rm -f up ;;
esac
)sh";

// The modem is a script that keeps its state in files: "up" for the line, "calls" for what it was
// asked. Without a router the server hangs up unless "up" exists, so mail in a round proves that
// there was a line.
class DialUpTest : public RoundTest {
 protected:
  DialUpTest() {
    sys::ReplaceFile(Path("the modem"), kModem);
    // The modem reads this file in while dialling, so an "exit 7" put here ends the modem itself
    // before it makes "up".
    sys::ReplaceFile(Path("dialling"), "");
    std::string book = "[Other]\nstatus = true\n[Provider]\n";
    for (const std::string key : {"status", "dial", "hangup"}) {
      book += key + " = sh \"" + Path("the modem") + "\" " + key + "\n";
    }
    sys::ReplaceFile(Path("phonebook.ini"), book);
    settings_ = {.enabled = true, .profile = "Provider", .user = "ann", .password = "$ecret", .forbidden_hours = {}};
    Add(server_.address());
  }

  // What the modem was asked to do in a round, and whether mail came.
  std::string Round() {
    server_.Put("ann", kMail);
    manager_.Run();
    const std::string calls = Content("calls");
    // Removed after reading, so that the next round shows its own calls alone.
    sys::DeleteFile(Path("calls"));
    return calls + (TakeSubmitted().empty() ? "no mail" : "mail");
  }

  ScriptedPopServer server_{[this](const std::string&, LineSocket&) {
    const bool has_line = sys::FileExists(Path("up")) || settings_.option == DialOption::kDialOnDemandRouter;
    return has_line ? ScriptedPopServer::kAnswerAsUsual : ScriptedPopServer::kHangUp;
  }};
  DialUp& settings_ = configuration_.dialup;
};

TEST_F(DialUpTest, OnlyALineThatWasDialledIsHungUp) {
  EXPECT_EQ(Round(), "dial ann $ecret\nhangup\nmail");
  EXPECT_THAT(Monitor(), HasSubstr("was hung up"));
  // The first round has hung up its line, so this one finds none and may not dial. Then "up" is
  // made by hand, as a line the service did not dial: it is used without dial or hangup.
  settings_.option = DialOption::kOnlyIfConnected;
  EXPECT_EQ(Round(), "no mail");
  EXPECT_THAT(Monitor(), HasSubstr("it may not dial"));
  sys::ReplaceFile(Path("up"), "");
  EXPECT_EQ(Round(), "mail");
  EXPECT_TRUE(sys::FileExists(Path("up")));
}

TEST_F(DialUpTest, TheScheduleGoesByUtcFromMondayOn) {
  // Sunday is row 6 of the table. Half an hour after 23:30 it is Monday 0:00, row 0, which is
  // allowed.
  testing_support::TestClock clock(*text::ToFileTime({2026, 12, 27, 23, 30}));  // a Sunday
  settings_.forbidden_hours[6][23] = true;
  EXPECT_EQ(Round(), "no mail");
  EXPECT_THAT(Monitor(), HasSubstr("Provider is not dialled"));
  settings_.option = DialOption::kDialOnDemandRouter;
  EXPECT_EQ(Round(), "no mail");
  clock.Sleep(30 * 60'000);
  EXPECT_EQ(Round(), "mail");
}

TEST_F(DialUpTest, AVisitThatLastsStretchesNoAllowedHour) {
  for (const DialOption option : {DialOption::kDialOnDemandRouter, DialOption::kDialIfNotConnected}) {
    settings_.option = option;
    testing_support::TestClock clock(*text::ToFileTime({2026, 12, 27, 22, 59}));
    settings_.forbidden_hours[6][23] = true;
    // Holds back the answer to STAT, so that the visit to slow lasts over several rounds. It has
    // to stay set, since the last round asks slow again.
    sys::Event arrives(true);
    ScriptedPopServer slow([&](const std::string& command, LineSocket&) {
      if (command == "STAT") sys::WaitFor(arrives);
      return ScriptedPopServer::kAnswerAsUsual;
    });
    configuration_.mailboxes = {MailboxAt(slow.address()), MailboxAt(server_.address())};
    const auto visits = [](const ScriptedPopServer& server) { return std::ranges::count(server.Commands(), "QUIT"); };
    const auto earlier = visits(server_);
    for (int round = 1; round <= 2; ++round) {
      manager_.BeginRound();
      EXPECT_TRUE(Within([&] { return !manager_.AttendVisits(10) && visits(server_) == earlier + round; }));
    }

    // From 22:59 to 23:00, a forbidden hour: the round starts no new visit, but the one to slow
    // may finish. An hour later it is Monday, and visits begin again.
    clock.Sleep(60'000);
    manager_.BeginRound();
    arrives.Set();
    manager_.Run();
    EXPECT_EQ(visits(server_), earlier + 2);
    EXPECT_EQ(visits(slow), 1);
    clock.Sleep(60 * 60'000);
    manager_.Run();
    EXPECT_EQ(visits(server_), earlier + 3);
  }
}

TEST_F(DialUpTest, EachFailureIsTold) {
  for (const auto& [script, text] : {std::pair("exit 19", "password was refused"), {"exit 7", "the exit code 7"}}) {
    sys::ReplaceFile(Path("dialling"), script);
    // The hangup comes from Open, which clears up after a failed dial as well.
    EXPECT_EQ(Round(), "dial ann $ecret\nhangup\nno mail");
    EXPECT_THAT(Monitor(), HasSubstr(text));
  }
  // Errors of the phone book reach the monitor through Log, not LogDialup, so they are expected
  // with this setting off too.
  configuration_.log_dialup = false;
  settings_.profile = "Unknown";
  EXPECT_EQ(Round(), "no mail");
  EXPECT_THAT(Monitor(), HasSubstr("has no entry \"Unknown\""));
  sys::DeleteFile(Path("phonebook.ini"));
  EXPECT_EQ(Round(), "no mail");
  EXPECT_THAT(Monitor(), HasSubstr("cannot be opened"));
}

TEST_F(DialUpTest, ALineThatStaysUpIsGivenUp) {
  sys::ReplaceFile(Path("stuck"), "");
  testing_support::TestClock clock;
  // Round waits in HangUp for a line that stays up. Steps of one second on the test clock use up
  // its limit of 5 seconds quickly.
  sys::Thread round([&] { Round(); });
  while (!sys::WaitFor(round, 10)) clock.Sleep(1000);
  EXPECT_THAT(Log(), HasSubstr("'Provider' has not ended"));
  EXPECT_THAT(Monitor(), Not(HasSubstr("was hung up")));
}

TEST_F(DialUpTest, TheStopEndsDialling) {
  // "began" shows the stopper that dialling is under way; the sleep would keep it so for 100
  // seconds.
  sys::ReplaceFile(Path("dialling"), "touch began; sleep 100");
  const sys::Thread stopper([&] {
    EXPECT_TRUE(Within([&] { return sys::FileExists(Path("began")); }));
    manager_.Stop();
  });
  EXPECT_THAT(Round(), testing::EndsWith("no mail"));
  EXPECT_THAT(Monitor(), HasSubstr("The command was stopped."));
}

}  // namespace
}  // namespace pullsvc
