// Who is refused by name while his sender waits, and what becomes of mail that nobody can get.
#include <thread>

#include "platform/smtp/seen_recipients.h"
#include "platform/smtp/service/service_test.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testing_support::MailServer;
using testing_support::SmtpClient;
using namespace smtp_testing;

class KnownRecipientsTest : public ServiceTest {
 protected:
  KnownRecipientsTest() {
    settings_.mail_server = "smtp://" + mail_server_.address();
    settings_.next_hop = "smtp://" + next_hop_.address();
    settings_.relay_networks = {"127.0.0.1"};
    mail_server_.Set("RCPT TO:<no", "550 5.1.1 No such user");
  }

  std::string AnswerFor(const std::string& recipient, const std::string& client = "127.0.0.2") const {
    SmtpClient stranger(service_->address(), client);
    stranger.Ask("EHLO x");
    stranger.Ask("MAIL FROM:<ann@there>");
    return stranger.Ask("RCPT TO:<" + recipient + ">");
  }
};

TEST_F(KnownRecipientsTest, TheMailServerSaysWhoIsRefused) {
  mail_server_.Set("RCPT TO:<list@", "550 5.1.1 No such user");
  mail_server_.Set("RCPT TO:<late@", "450 4.2.0 Greylisted");
  mail_server_.Set("RCPT TO:<full@", "552-5.2.2 Full\r\n552 5.2.2 Sorry");
  mail_server_.Set("RCPT TO:<gone@", "");
  mail_server_.Set("RCPT TO:<tired@", "421 4.3.2 Enough");
  front_server_ = "127.0.0.3";
  Start();
  const struct {
    const char* recipient;
    const char* answer;
    const char* client = "127.0.0.2";
  } cases[] = {
      {"bob@here", "250"},
      {"nobody@here", "550 5.1.1 No such user"},
      {"late@here", "450 4.2.0 Greylisted"},
      {"late@here", "250", "127.0.0.1"},
      {"nobody@here", "550 5.1.1", "127.0.0.1"},
      {"list@here", "250"},
      {"nobody@here", "250", "127.0.0.3"},
      {"tired@here", "451 4.4.5"},
      {"gone@here", "451 4.4.5"},
      {"full@here", "552 5.2.2 Full"},
      {"jörg@here", "553 5.6.7"},
  };
  for (const auto& c : cases) EXPECT_THAT(AnswerFor(c.recipient, c.client), StartsWith(c.answer)) << c.recipient;
  for (int i = 0; i < 200; ++i) {
    EXPECT_THAT(AnswerFor("no" + std::to_string(i) + "@here", "127.0.0.1"), StartsWith("550"));
    EXPECT_THAT(AnswerFor(std::to_string(i) + "@here", "127.0.0.1"), StartsWith("250"));
  }
  EXPECT_THAT(Journal(), Not(HasSubstr("is away")));
}

TEST_F(KnownRecipientsTest, ARefusedSenderSaysNothingAboutTheRecipient) {
  mail_server_.Set("MAIL FROM:<>", "550 5.7.1 No bounces here");
  mail_server_.Set("MAIL FROM:<ann@there>", "550 5.1.0 Sender address rejected: User unknown");
  Start();
  EXPECT_THAT(AnswerFor("bob@here"), StartsWith("550 5.1.0"));
  mail_server_.Set("MAIL FROM:<ann@there>", "250 OK");
  EXPECT_THAT(AnswerFor("bob@here"), StartsWith("250"));
}

// A list for insiders, and a user who has left.
TEST_F(KnownRecipientsTest, WhoHasGotMailIsKnownForWeeks) {
  smtp::SeenRecipients seen;
  for (const char* name : {"bob@here", "gone@here"}) seen.Note(name, true);
  seen.Note("insiders@here", false);
  seen.NoteRefusal("gone@here", true);
  mail_server_.Set("RCPT TO:", "550 5.7.1 Not for you");
  Start();
  const auto check = [&] {
    EXPECT_THAT(AnswerFor("Bob@here"), StartsWith("250"));
    EXPECT_THAT(AnswerFor("insiders@here", "127.0.0.1"), StartsWith("250"));
    for (const char* name : {"insiders@here", "gone@here", "new@here"}) {
      EXPECT_THAT(AnswerFor(name), StartsWith("550 5.7.1 Not for you")) << name;
    }
  };
  check();
  service_.reset();
  Start();
  check();
  mail_server_.Set("RCPT TO:", "250 Welcome");
  EXPECT_THAT(AnswerFor("new@here"), StartsWith("250")) << "nobody waits once he is entered";
}

TEST_F(KnownRecipientsTest, AnInsiderOnTheRoadOpensNoListToStrangers) {
  Start();
  for (const char* sender : {"ann@here", "eve@there"}) {
    const std::string name = std::string(sender).substr(0, 3) + "s.list@here";
    SmtpClient(service_->address(), "127.0.0.2").SendMail(sender, {name}, "text\r\n");
    ASSERT_TRUE(IsQueueEmpty()) << Journal();
    mail_server_.Set("RCPT TO:<" + name, "550 5.7.1 For insiders");
    EXPECT_THAT(AnswerFor(name), StartsWith(*sender == 'a' ? "550 5.7.1" : "250")) << "she wrote to it before";
  }
}

// Accepted, the mail would reach neither its recipient nor, as a report, its sender.
TEST_F(KnownRecipientsTest, ASenderWhomTheMailServerRefusesHearsItAtOnce) {
  const char* const refused[] = {"ann@123", "ann@there.-1", "-ann@there.example"};
  for (const std::string sender : refused) mail_server_.Set("MAIL FROM:<" + sender, "501 5.1.7 Bad sender address");
  Start();
  EXPECT_THAT(AnswerFor("bob@here"), StartsWith("250"));
  for (const std::string sender : {"ann@123", "ann@there.-1", "-ann@there.example", "ann@odd_host.example", ""}) {
    SmtpClient stranger(service_->address(), "127.0.0.2");
    stranger.Ask("EHLO x");
    stranger.Ask("MAIL FROM:<" + sender + ">");
    const bool is_refused = std::ranges::count(refused, sender) > 0;
    EXPECT_THAT(stranger.Ask("RCPT TO:<bob@here>"), StartsWith(is_refused ? "501 5.1.7" : "250")) << sender;
    EXPECT_THAT(stranger.Ask("RCPT TO:<nobody@here>"), StartsWith(is_refused ? "5" : "550 5.1.1")) << sender;
  }
  EXPECT_THAT(AnswerFor("bob@here"), StartsWith("250"));
}

TEST_F(KnownRecipientsTest, WhoKnowsTheUsersAnswersForAServerThatDoesNot) {
  has_user_ = [](std::string_view address) {
    return address == "odd@here" ? std::nullopt : std::optional(address == "bob@here");
  };
  mail_server_.Set("", "554 Go away");
  Start();
  for (int round = 0; round < 2; ++round) {
    EXPECT_THAT(AnswerFor("bob@here"), StartsWith("250"));
    EXPECT_THAT(AnswerFor("odd@here"), StartsWith("250"));
    EXPECT_THAT(AnswerFor("eve@here"), StartsWith("550 5.1.1"));
    EXPECT_EQ(TimesTold("The mail server is away"), 1u);
    clock_.Sleep(kMinute);
  }
  mail_server_.Set("", "220 Welcome");
  clock_.Sleep(kMinute);
  EXPECT_THAT(AnswerFor("eve@here"), StartsWith("250"));
}

TEST_F(KnownRecipientsTest, ASilentServerDelaysNobodyForLong) {
  mail_server_.Set("", MailServer::kSilence);
  Start();
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < 100; ++i) EXPECT_THAT(AnswerFor(std::to_string(i) + "@here"), StartsWith("250"));
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

// Strangers can name one for whom it is.
TEST_F(KnownRecipientsTest, AServerThatIsSilentForSomeNamesGetsAllOtherMail) {
  mail_server_.Set("RCPT TO:<slow", MailServer::kSilence);
  smtp::SeenRecipients().Note("bob@here", true);
  Start();
  EXPECT_THAT(AnswerFor("slow@here"), StartsWith("250")) << "it has answered nobody";
  EXPECT_THAT(AnswerFor("slower@here"), StartsWith("250")) << "nobody waits for it again";
  SmtpClient(service_->address(), "127.0.0.2").SendMail("ann@there", {"bob@here"}, "x\r\n");
  EXPECT_TRUE(IsQueueEmpty()) << Journal();
  EXPECT_THAT(mail_server_.mails(), testing::SizeIs(1));
}

// Many servers let whoever names an unknown recipient wait.
TEST_F(KnownRecipientsTest, WhoGuessesNamesHoldsUpOnlyHimself) {
  mail_server_.Set("RCPT TO:<slow", MailServer::kSilence);
  has_user_ = [](std::string_view address) { return address == "slow@here" ? std::optional(true) : std::nullopt; };
  Start();
  std::vector<std::unique_ptr<SmtpClient>> guessers;
  const auto guess = [&](const std::string& client) {
    guessers.push_back(std::make_unique<SmtpClient>(service_->address(), client));
    for (const char* command : {"EHLO x", "MAIL FROM:<eve@there>"}) guessers.back()->Ask(command);
    guessers.back()->Write("RCPT TO:<slow" + std::to_string(guessers.size()) + "@here>\r\n");
  };
  for (int i = 0; i < 30; ++i) guess("127.0.0.2");
  for (int i = 3; i < 30; ++i) {
    const std::string client = "127.0.0." + std::to_string(i), name = std::to_string(i) + "@here";
    EXPECT_THAT(AnswerFor(name, client), StartsWith("250"));
    EXPECT_THAT(AnswerFor("no" + name, client), StartsWith("550"));
  }

  for (int i = 30; i < 70; ++i) guess("127.0.0." + std::to_string(i));
  const std::jthread own([&] { EXPECT_THAT(AnswerFor("slower@here", "127.0.0.1"), StartsWith("250")); });
  std::atomic<bool> is_answered = false;
  const std::jthread newcomer([&] {
    EXPECT_THAT(AnswerFor("no99@here", "127.0.0.99"), StartsWith("451 4.4.5"));
    is_answered = true;
  });
  EXPECT_TRUE(Happens([&] { return is_answered.load(); }, 1000));
}

// Others may ask from the same address.
TEST_F(KnownRecipientsTest, WhoHasNotErredComesBeforeThoseWhoGuessNames) {
  mail_server_.Set("RCPT TO:<slow", MailServer::kSilence);
  Start();
  for (int i = 0; i < 10; ++i) EXPECT_THAT(AnswerFor("no@here"), StartsWith("550 5.1.1"));
  SmtpClient eleventh(service_->address(), "127.0.0.2");
  for (const char* command : {"EHLO x", "MAIL FROM:<eve@there>"}) eleventh.Ask(command);
  eleventh.Write("RCPT TO:<no@here>\r\n");
  ASSERT_TRUE(Happens([&] { return TimesTold("550 5.1.1") == 11; }));

  std::vector<std::unique_ptr<SmtpClient>> guessers;
  for (int i = 0; i < 30; ++i) {
    guessers.push_back(std::make_unique<SmtpClient>(service_->address(), "127.0.0.2"));
    for (const char* command : {"EHLO x", "MAIL FROM:<eve@there>", "RCPT TO:<ann@there>"})
      guessers.back()->Ask(command);
  }
  for (const auto& guesser : guessers) guesser->Write("RCPT TO:<slow@here>\r\n");
  ASSERT_TRUE(Happens([&] { return mail_server_.connections() >= 11 + 10; }));
  EXPECT_THAT(AnswerFor("bob@here"), StartsWith("250"));
  EXPECT_LT(mail_server_.connections(), 11u + 30u) << "most of them still wait";
}

// As when it scans their mail for a minute.
TEST_F(KnownRecipientsTest, StrangersWhoseMailKeepsTheServerBusyHoldUpNoKnownSender) {
  const auto send = [&](const std::string& client, const std::string& recipient) {
    EXPECT_THAT(SmtpClient(service_->address(), client).SendMail("ann@there", {recipient}, "x\r\n"), StartsWith("250"));
  };
  Start();
  for (const char* recipient : {"bob@here", "slow@here"}) send("127.0.0.2", recipient);
  ASSERT_TRUE(IsQueueEmpty()) << Journal();
  mail_server_.Set("RCPT TO:<slow", MailServer::kSilence);
  for (int i = 3; i < 43; ++i) send("127.0.0." + std::to_string(i), "slow@here");
  send("127.0.0.2", "bob@here");
  EXPECT_TRUE(Happens([&] { return mail_server_.mails().size() == 3; })) << Journal();
}

// A flood of questions could otherwise open the door for mail to any name.
TEST_F(KnownRecipientsTest, AServerThatTakesNoMoreConnectionsIsNotAway) {
  Start();
  EXPECT_THAT(AnswerFor("bob@here"), StartsWith("250"));
  mail_server_.Set("", "421 Too many connections");
  EXPECT_THAT(AnswerFor("nobody@here"), StartsWith("451"));
  EXPECT_THAT(AnswerFor("nobody@here", "127.0.0.1"), StartsWith("250"));
  EXPECT_THAT(Journal(), Not(HasSubstr("is away")));
  clock_.Sleep(10'000);
  EXPECT_THAT(AnswerFor("nobody@here"), StartsWith("250"));
  EXPECT_THAT(Journal(), HasSubstr("is away"));
}

struct Judge final : com::Object<ISmtpDataSink> {
  HRESULT OnMessageData(IMailMsgProperties* mail, SmtpDataAnswer*) override {
    char16_t text[1000] = u"";
    mail->GetStringW(smtp::kRefusedRecipients, std::size(text), text);
    return refused.emplace_back(text), S_OK;
  }
  std::vector<std::u16string> refused;  // of each mail
};

TEST_F(KnownRecipientsTest, HandlersHearWhoWasRefused) {
  const auto judge = com::Make<Judge>();
  handlers_.data = judge;
  Start();
  SmtpClient stranger(service_->address(), "127.0.0.2");
  for (const char* command : {"EHLO x", "MAIL FROM:<ann@there>", "RCPT TO:<no1@here>", "RCPT TO:<bob@here>",
                              "RCPT TO:<eve@there>", "RCPT TO:<no2@here>", "DATA", "text\r\n."})
    stranger.Ask(command);
  EXPECT_THAT(stranger.SendMail("ann@there", {"bob@here"}, "text\r\n"), StartsWith("250"));
  service_.reset();
  EXPECT_THAT(judge->refused, ElementsAre(u"no1@here\neve@there\nno2@here", u""));
}

// Accepted, the mail would come back as a report to a sender who is often forged.
TEST_F(KnownRecipientsTest, MailThatIsTooLargeForTheMailServerIsRefused) {
  mail_server_.Set("EHLO", "250-test\r\n250-SIZE 1000\r\n250 8BITMIME");
  front_server_ = "127.0.0.3";
  Start();
  for (const std::string client : {"127.0.0.2", "127.0.0.1", "127.0.0.3"}) {
    const char* const answer = client == "127.0.0.2" ? "552" : "250";
    const std::string text(1000, 'x');
    EXPECT_THAT(SmtpClient(service_->address(), client).SendMail("ann@there", {"bob@here"}, text + "\r\n"),
                StartsWith(answer));
    SmtpClient next(service_->address(), client);
    next.Ask("EHLO x");
    EXPECT_THAT(next.Ask("MAIL FROM:<ann@there> SIZE=1001"), StartsWith(answer));
  }
  mail_server_.Set("EHLO", "250-test\r\n250 SIZE 0");
  AnswerFor("cy@here");
  EXPECT_THAT(SmtpClient(service_->address(), "127.0.0.2").Ask("EHLO x"), HasSubstr("SIZE 52428800"));
}

TEST_F(KnownRecipientsTest, OnlyOwnUsersGetTheWholeMailBack) {
  const struct {
    const char* sender;
    const char* client;
    bool is_whole;
  } cases[] = {{"ann@here", "127.0.0.1", true}, {"ann@there", "127.0.0.1", false}, {"ann@there", "127.0.0.2", false}};
  Start();
  mail_server_.Set("RCPT TO:<bob", "550 5.1.1 He has left");
  for (const auto& c : cases) {
    smtp::SeenRecipients().Note("bob@here", true);
    SmtpClient(service_->address(), c.client).SendMail(c.sender, {"bob@here"}, "Subject: x\r\n\r\nspam\r\n");
    ASSERT_TRUE(IsQueueEmpty()) << Journal();
    const MailServer& server = std::string_view(c.sender).ends_with("@here") ? mail_server_ : next_hop_;
    ASSERT_FALSE(server.mails().empty());
    EXPECT_THAT(server.mails().back().text, AllOf(HasSubstr("Subject: x"), HasSubstr("He has left")));
    EXPECT_EQ(server.mails().back().text.find("spam") != std::string::npos, c.is_whole) << c.sender << c.client;
  }
}

}  // namespace
