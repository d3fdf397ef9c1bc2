// The service in front of a mail server, and between it and the next hop.
#include <arpa/inet.h>

#include <thread>

#include "platform/com/stream.h"
#include "platform/smtp/pickup.h"
#include "platform/smtp/service/mail.h"
#include "platform/smtp/service/remote_server.h"
#include "platform/smtp/service/service_test.h"
#include "platform/testing/loopback.h"
#include "platform/testing/server_process.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;
using testing::StartsWith;
using testing_support::MailServer;
using testing_support::SmtpClient;
using testing_support::TakenMail;
using namespace smtp_testing;

template <class Text>
auto IsMail(const std::vector<std::string>& recipients, Text text) {
  return AllOf(testing::Field(&TakenMail::recipients, recipients), testing::Field(&TakenMail::text, text));
}

class TransferTest : public ServiceTest {
 protected:
  TransferTest() {
    settings_.mail_server = "smtp://" + mail_server_.address();
    settings_.next_hop = "smtp://" + next_hop_.address();
    front_server_ = "127.0.0.1";  // so the service takes what the mail server is to refuse
  }
  ~TransferTest() override { EXPECT_FALSE(sys::FileExists(smtp::AllMailboxesFolder())); }
};

TEST_F(TransferTest, OwnMailReachesTheMailServerWithItsMarks) {
  handlers_.outbound =
      com::Make<Handler>([](IMailMsgProperties*) { return ADD_FAILURE() << "it does not leave", S_OK; });
  std::atomic<DWORD> level = 0;
  handlers_.submission = com::Make<Handler>([&](IMailMsgProperties* mail) {
    DWORD id = 0;
    com::Ptr(mail).As<IMailMsgPropertyManagement>()->AllocPropIDRange(SclRange, kSclRangeSize, &id);
    return mail->PutDWORD(id, level);
  });
  Start();
  const std::string rest = "Subject: x\r\n\r\nX-Quillon-Folder: text\r\n", text = "X-Quillon-Folder: Boss\r\n" + rest;
  const std::string date = text::MailDate(clock_.Now());
  Send("ann@there", {"bob@here"}, text);
  ASSERT_TRUE(IsQueueEmpty());
  level = 9;
  Send("ann@there", {"cy@here"}, text);
  ASSERT_TRUE(IsQueueEmpty());
  level = 0;
  ASSERT_EQ(smtp::PutIntoPickupFolder({"ann@there", {"di@here"}, "Spam\\Old\r\nBcc"}, com::NewMemoryStream(text).get()),
            S_OK);
  ASSERT_TRUE(IsTold("delivered to di@here", 1000));
  EXPECT_THAT(
      mail_server_.mails(),
      ElementsAre(IsMail({"<bob@here>"}, AllOf(StartsWith("Received: "), EndsWith("\t" + date + "\r\n" + rest))),
                  IsMail({"<cy@here>"}, StartsWith("X-Spam-Flag: YES\r\nReceived: ")),
                  IsMail({"<di@here>"}, "X-Quillon-Folder: Spam/Old__Bcc\r\n" + rest)));
  service_.reset();
}

TEST_F(TransferTest, EachRecipientHasItsOwnAnswer) {
  mail_server_.Set("RCPT TO:<no@here>", "550-5.1.1 No such\r\n550 5.1.1 user");
  mail_server_.Set("RCPT TO:<full@here>", "452 4.2.2 Full");
  Start();
  Send("ann@there", {"no@here", "bob@here", "full@here", "cy@here"});
  ASSERT_TRUE(IsTold("the next attempt is in 15 seconds"));
  EXPECT_EQ(TimesTold("not yet delivered to full@here"), 1u);
  EXPECT_THAT(testing_support::FilesIn(QueueFolder()), testing::Contains(HasSubstr("\nanswer 452 4.2.2 Full\n")));
  mail_server_.Set("RCPT TO:<full@here>", "250 OK");
  ASSERT_TRUE(IsQueueEmpty(kMinute)) << Journal();
  EXPECT_THAT(mail_server_.mails(), ElementsAre(IsMail({"<bob@here>", "<cy@here>"}, EndsWith("text\r\n")),
                                                IsMail({"<full@here>"}, EndsWith("text\r\n"))));
  EXPECT_THAT(next_hop_.mails(),
              ElementsAre(IsMail({"<ann@there>"}, AllOf(HasSubstr("no@here\r\nAction: failed\r\nStatus: 5.1.1"),
                                                        HasSubstr("smtp; 550 5.1.1 No such 5.1.1 user\r\n"),
                                                        Not(HasSubstr("full@here"))))));
}

TEST_F(TransferTest, AFailureThatCannotBeReportedYetHurriesNobody) {
  ASSERT_TRUE(sys::ReplaceFile(smtp::BadMailFolder(), "no folder"));
  mail_server_.Set("RCPT TO:<no@here>", "550 5.1.1 No such user");
  mail_server_.Set("RCPT TO:<full@here>", "452 4.2.2 Full");
  Start();
  Send("", {"no@here", "full@here"});
  ASSERT_TRUE(IsTold("the next attempt is in 15 seconds"));
  ASSERT_TRUE(IsTold("the next attempt is in 22 seconds", 1000));
  EXPECT_EQ(TimesTold("not yet delivered to full@here"), 1u);
  sys::DeleteFile(smtp::BadMailFolder());
  mail_server_.Set("RCPT TO:<full@here>", "250 OK");
  ASSERT_TRUE(IsQueueEmpty(kMinute)) << Journal();
  EXPECT_THAT(testing_support::FilesIn(smtp::BadMailFolder()), ElementsAre(HasSubstr("x-receiver:no@here\r\n")));
}

TEST_F(TransferTest, AServerGetsAMailOnceForAllItsRecipients) {
  Start();
  std::vector<std::string> recipients;
  for (int i = 0; i < 120; ++i) recipients.push_back(std::to_string(i) + "@there");
  Send("ann@here", recipients);
  ASSERT_TRUE(IsQueueEmpty());
  for (std::string& recipient : recipients) recipient = "<" + recipient + ">";
  EXPECT_THAT(next_hop_.mails(), ElementsAre(IsMail(recipients, EndsWith("\r\ntext\r\n"))));
}

TEST_F(TransferTest, OneRecipientHoldsUpTheOthersOnlyWhenTheServerIsSilent) {
  std::vector<std::string> recipients;
  for (int i = 0; i < 60; ++i) recipients.push_back(std::to_string(i) + "@there");
  recipients.insert(recipients.begin() + 30, "bad@there");
  next_hop_.Set("RCPT TO:<bad", "");  // it hangs up
  Start();
  Send("ann@here", recipients);
  EXPECT_TRUE(IsTold(": delivered to 0@there, "));
  next_hop_.Set("RCPT TO:<bad", "250 OK");
  ASSERT_TRUE(IsQueueEmpty(kMinute));
  EXPECT_THAT(next_hop_.mails(), ElementsAre(testing::Field(&TakenMail::recipients, SizeIs(60)),
                                             IsMail({"<bad@there>"}, EndsWith("text\r\n"))));

  const size_t waits = TimesTold("waits for the next hop");
  next_hop_.Set("RCPT TO:<bad", MailServer::kSilence);
  Send("ann@here", recipients);
  ASSERT_TRUE(Happens([&] { return TimesTold("waits for the next hop") > waits; }, kMinute));
  // On a busy machine the minutes pass before it has fallen silent.
  EXPECT_TRUE(Happens([&] {
    next_hop_.HangUp();
    return TimesTold("not yet delivered to 0@there") > 0;
  }));
  EXPECT_THAT(next_hop_.mails(), SizeIs(2));
}

TEST_F(TransferTest, WhenAServerTakesMailAgainAllThatWaitsForItGoes) {
  mail_server_.Set("RCPT TO:<bad@here>", "");  // it hangs up
  Start();
  Send("ann@there", {"bad@here"});
  ASSERT_TRUE(IsTold("not yet delivered to bad@here"));
  Send("ann@there", {"bob@here"});
  ASSERT_TRUE(IsTold(": delivered to bob@here"));
  EXPECT_EQ(TimesTold("delivered to bad@here"), 1u);  // that the server takes others says nothing about this mail
  size_t taken = 1;
  for (const char* greeting : {"421 Not now", ""}) {
    mail_server_.Set("", greeting);
    for (int i = 0; i < 5; ++i) Send("ann@there", {"bob@here"});
    const size_t lines = TimesTold("Mail waits for the mail server, "), connections = mail_server_.connections();
    for (int i = 0; i < 300; ++i) clock_.Sleep(kMinute), usleep(3000);
    EXPECT_LE(TimesTold("Mail waits for the mail server, "), lines + 6);
    EXPECT_LE(TimesTold("not yet delivered to bob@here"), taken + 4) << Journal();
    EXPECT_LE(mail_server_.connections(), connections + 5 * 60 * 3 + 50);
    EXPECT_THAT(mail_server_.mails(), SizeIs(taken));
    mail_server_.Set("", "220 Welcome");
    const text::FileTime back = clock_.Now();
    taken += 5;
    EXPECT_TRUE(Happens([&] { return mail_server_.mails().size() == taken; }, 1000)) << Journal();
    EXPECT_LT(clock_.Now() - back, kDay / 24 / 2);  // the clock runs on meanwhile
  }
}

TEST_F(TransferTest, AMailThatTheServerMayHaveIsSeldomRepeated) {
  next_hop_.Set("", "421 Not now");
  next_hop_.Set(".", "");  // it hangs up
  Start();
  Send("ann@here", {"eve@there"});
  ASSERT_TRUE(IsTold("421 Not now"));
  next_hop_.Set("", "220 Welcome");
  for (int i = 0; i < 2 * 60; ++i) clock_.Sleep(kMinute), usleep(3000);
  EXPECT_LT(TimesTold("the next attempt is in"), 20u);
}

TEST_F(TransferTest, AfterTroubleAllMailComesWithinATwelfthOfItsTime) {
  constexpr int kMails = 100;
  const struct {
    const char* command;
    DWORD hours;
    DWORD minutes;  // until all is there, but for a look at the clock or two
  } cases[] = {{"", 1, 5}, {"MAIL", 1, 5}, {".", 1, 5}, {"", 5, 10}, {"MAIL", 5, 10}};
  for (const auto& c : cases) {
    const size_t taken = next_hop_.mails().size();
    next_hop_.Set(c.command, *c.command ? "451 4.7.1 Not now" : "421 Not now");
    Start();
    for (int i = 0; i < kMails; ++i) Send("ann@here", {"eve@there"});
    for (DWORD i = 0; i < c.hours * 360; ++i) clock_.Sleep(kMinute / 6), usleep(2000);
    EXPECT_THAT(next_hop_.mails(), SizeIs(taken));
    next_hop_.Set(c.command, *c.command ? "250 OK" : "220 Welcome");
    const ULONGLONG start = clock_.Milliseconds();
    EXPECT_TRUE(Happens([&] { return next_hop_.mails().size() == taken + kMails; }, 500)) << Journal();
    EXPECT_LE(clock_.Milliseconds() - start, (c.minutes + 1) * kMinute) << c.command;
    EXPECT_TRUE(IsQueueEmpty());
    service_.reset();
  }
  EXPECT_THAT(mail_server_.mails(), IsEmpty());  // nothing has come back
}

// He may have a full mailbox, or the server doesn't like what he writes.
TEST_F(TransferTest, AMailThatIsPutOffForItsOwnSakeHoldsUpNoOtherAndIsSeldomTried) {
  next_hop_.Set("RCPT TO:<full@", "452 4.2.2 Full");
  next_hop_.Set("MAIL FROM:<odd@", "450 4.1.8 Who is that?");
  next_hop_.Set("RCPT TO:<eve@away", "451 Could not complete recipient verify callout");
  Start();
  for (int i = 0; i < 20; ++i) {
    Send("ann@here", {"full@there"});
    Send("ann@here", {"eve@away"});
    Send("odd@here", {"eve@there"});
    Send("ann@here", {"eve@there"});
  }
  for (size_t minute = 0; minute < 60; ++minute) {
    Send("ann@here", {"eve@there"});
    ASSERT_TRUE(Happens([&] { return next_hop_.mails().size() == 21 + minute; }, 100)) << Journal();
    clock_.Sleep(kMinute);
  }
  EXPECT_LT(TimesTold("the next attempt is in"), 60 * 20u);
  next_hop_.Set("RCPT TO:<full@", "250 OK");
  next_hop_.Set("RCPT TO:<eve@away", "250 OK");
  next_hop_.Set("MAIL FROM:<odd@", "250 OK");
  EXPECT_TRUE(IsQueueEmpty(kMinute)) << Journal();
}

TEST_F(TransferTest, WhatIsAlwaysPutOffComesBackAfterTwoDaysHoweverMuchElseIsTaken) {
  next_hop_.Set("RCPT TO:<full@", "452 4.2.2 Full");
  next_hop_.Set("MAIL FROM:<odd@odd", "450 4.1.8 Who is that?");
  Start();
  Send("ann@here", {"full@there"});
  for (int i = 0; i < 40; ++i) Send("odd@odd", {"eve@there"});
  for (int i = 0; i < 4000 && TimesTold("cannot be delivered to") < 41; ++i) {
    if (i % 5 == 0) Send("ann@here", {"eve@there"});
    clock_.Sleep(3 * kMinute);
    usleep(1000);
  }
  EXPECT_EQ(TimesTold("cannot be delivered to"), 41u);
}

TEST_F(TransferTest, SpamThatTheMailServerPutsOffHoldsUpNoOtherMail) {
  settings_.relay_networks = {"127.0.0.1"};
  mail_server_.Set("MAIL FROM:<eve@lost", "450 4.1.8 Domain not found");
  mail_server_.Set("MAIL FROM:<eve@odd", "451 4.7.1 Try later");
  Start();
  for (int i = 0; i < 40; ++i) {
    const std::string number = std::to_string(i + 10);
    SmtpClient(service_->address(), "127.0.1." + number).SendMail("ann@there", {"bob@here"}, "x\r\n");
    for (const char* spammer : {"eve@lost", "eve@odd", "eve@lost", "eve@odd", "eve@odd", "eve@odd"})
      SmtpClient(service_->address(), "127.0.2." + number).SendMail(spammer, {"bob@here"}, "x\r\n");
  }
  EXPECT_TRUE(Happens([&] { return mail_server_.mails().size() == 40; })) << Journal();
}

// The two count as one sender.
TEST_F(TransferTest, MailsThatAServerPutsOffForHoursDontKeepTheirSendersOthersHere) {
  next_hop_.Set("MAIL FROM:<scan-1@", "450 4.1.7 Who is that?");
  Start();
  for (int i = 0; i < 20; ++i) Send("scan-1@here", {"eve@there"});
  const auto wait = [&](DWORD hours) {
    for (DWORD i = 0; i < hours * 360; ++i) clock_.Sleep(kMinute / 6), usleep(2000);
  };
  wait(2);
  Send("scan-2@here", {"eve@there"});
  wait(1);
  EXPECT_THAT(next_hop_.mails(), SizeIs(1));
}

// Else it would be away for all who ask meanwhile, and mail to any name would be taken.
TEST_F(TransferTest, AServerThatGreetsSomebodyWhileItTurnsAwayOthersIsThere) {
  settings_.relay_networks = {"127.0.0.1"};
  mail_server_.Set("RCPT TO:<no", "550 5.1.1 No such user");
  mail_server_.Set("EHLO", "250 test", std::chrono::milliseconds(500));
  Start();
  const auto ask = [&](const char* from) {
    EXPECT_THAT(SmtpClient(service_->address(), from).SendMail("ann@there", {"nobody@here"}, "text\r\n"),
                StartsWith("550 5.1.1"));
  };
  const std::jthread first(ask, "127.0.0.2");
  ASSERT_TRUE(Happens([&] { return mail_server_.connections() == 1; }));
  usleep(100'000);  // it is greeted
  mail_server_.Set("", "421 Too many connections");
  const std::jthread second(ask, "127.0.0.3");
  ASSERT_TRUE(Happens([&] { return mail_server_.connections() > 2; }));
  mail_server_.Set("", "220 Welcome");
}

// The stranger's server would come back much later, if at all.
TEST_F(TransferTest, AQuestionWaitsForAPlaceWhereMailHasAllConnections) {
  settings_.relay_networks = {"127.0.0.1"};
  mail_server_.Set("RCPT TO:<no", "550 5.1.1 No such user");
  Start();
  Send("ann@there", {"bob@here"});
  ASSERT_TRUE(IsQueueEmpty());
  mail_server_.Set(".", MailServer::kSilence);
  const size_t before = mail_server_.connections();
  Send("ann@there", {"bob@here"});
  ASSERT_TRUE(Happens([&] { return mail_server_.connections() > before; }));
  mail_server_.Set("", "421 Too many connections");
  const std::jthread mail_ends([&] {
    EXPECT_TRUE(Happens([&] { return mail_server_.connections() > before + 2; }));
    mail_server_.Set("", "220 Welcome");
    mail_server_.Set(".", "250 OK");
    mail_server_.HangUp();
  });
  SmtpClient stranger(service_->address(), "127.0.0.2");
  for (const char* command : {"EHLO x", "MAIL FROM:<ann@there>"}) stranger.Ask(command);
  EXPECT_THAT(stranger.Ask("RCPT TO:<nobody@here>"), StartsWith("550 5.1.1"));
}

TEST_F(TransferTest, AThousandMailsOfOwnUsersHoldUpNoNewSender) {
  Start();
  next_hop_.Set(".", "250 OK", std::chrono::milliseconds(500));
  mail_server_.Set(".", "250 OK", std::chrono::milliseconds(500));
  for (int i = 0; i < 1000; ++i) Send("ann@here", {i % 2 ? "eve@there" : "bob@here"});
  const size_t before = TimesTold("delivered to");
  SmtpClient(service_->address(), "127.0.0.2").SendMail("joe@there", {"cy@here"}, "x\r\n");
  Send("di@here", {"joe@there"});
  for (const char* told : {"delivered to cy@here", "delivered to joe@there"}) ASSERT_TRUE(IsTold(told)) << told;
  EXPECT_LT(TimesTold("delivered to"), before + 300);
  next_hop_.Set(".", "250 OK");
  mail_server_.Set(".", "250 OK");
  EXPECT_TRUE(IsQueueEmpty());
}

TEST_F(TransferTest, AServerThatTakesFewRecipientsGetsAMailInSeveralGoes) {
  std::vector<std::string> recipients;
  for (int i = 0; i < 100; ++i) recipients.push_back(std::to_string(i) + "@there");
  next_hop_.Set("RCPT TO:<50@", "552 5.2.2 Full");
  size_t taken = 0;
  for (const char* answer :
       {"552 Too many recipients", "550 5.5.3 Too many recipients", "452 4.5.3 Too many", "421 4.7.0 Too many"}) {
    next_hop_.LimitRecipients(30, answer);
    Start();
    Send("ann@here", recipients);
    ASSERT_TRUE(IsQueueEmpty(kMinute)) << Journal();
    size_t all = 0;
    for (const TakenMail& mail : next_hop_.mails()) all += mail.recipients.size();
    EXPECT_EQ(all, taken += 99) << answer;
    service_.reset();
  }
}

// Providers lock out whoever tries wrong passwords, and with him his whole office.
TEST_F(TransferTest, ARefusedPasswordIsSeldomTriedAgainUntilTheMailComesBack) {
  settings_.next_hop = "smtp://ann:secret@" + next_hop_.address();
  next_hop_.Set("EHLO", "250-test\r\n250 AUTH PLAIN");
  next_hop_.Set("AUTH", "535 5.7.8 Wrong");
  Start();
  for (int i = 0; i < 60; ++i) {
    Send("ann@here", {"eve@there"});
    clock_.Sleep(kMinute);
    usleep(10'000);
  }
  EXPECT_THAT(Journal(), HasSubstr("535 5.7.8 Wrong (the password stands in the setting NextHop)"));
  EXPECT_LE(next_hop_.connections(), 8u);
  for (int i = 0; i < 240; ++i) Send("ann@here", {"eve@there"});
  for (int i = 0; i < 5 * 24 * 6 && TimesTold("cannot be delivered to") < 300; ++i) {
    clock_.Sleep(10 * kMinute);
    usleep(10'000);
  }
  EXPECT_EQ(TimesTold("cannot be delivered to"), 300u);
}

TEST_F(TransferTest, APasswordThatCountsNoMoreIsSoonGivenUp) {
  settings_.next_hop = "smtp://ann:secret@" + next_hop_.address();
  next_hop_.Set("EHLO", "250-test\r\n250 AUTH PLAIN");
  next_hop_.Set("AUTH PLAIN", "334 ");
  next_hop_.Set("AGFubgBzZWNyZXQ=", "235 Welcome");  // "ann" and "secret"
  next_hop_.Set(".", "250 OK", std::chrono::milliseconds(20));
  Start();
  for (int i = 0; i < 200; ++i) Send("ann@here", {"eve@there"});
  ASSERT_TRUE(Happens([&] { return next_hop_.mails().size() >= 20; }));
  next_hop_.Set("AUTH", "535 5.7.8 Wrong");
  const size_t connections = next_hop_.connections();
  ASSERT_TRUE(IsTold("Mail waits for the next hop", 100)) << Journal();
  EXPECT_LE(next_hop_.connections(), connections + 30);  // 20 may be on their way
}

TEST_F(TransferTest, TheReportOnALargeMailIsSmall) {
  mail_server_.Set("MAIL", "552 5.3.4 Too large");
  Start();
  Send("ann@there", {"bob@here"}, "Subject: pictures\r\n\r\n" + std::string(2'000'000, 'x') + "\r\n");
  ASSERT_TRUE(IsQueueEmpty()) << Journal();
  ASSERT_THAT(next_hop_.mails(), ElementsAre(IsMail({"<ann@there>"}, HasSubstr("Subject: pictures"))));
  EXPECT_LT(next_hop_.mails()[0].text.size(), 10'000u);
}

// Many senders of spam are forged.
TEST_F(TransferTest, FewStrangersHearOfAFailureUnlessTheirDomainVouchesForTheServerThatBroughtTheMail) {
  constexpr size_t kMails = 25;
  settings_.relay_networks = {"127.0.0.1", "127.0.0.3"};
  front_server_ = "127.0.0.3";
  vouches_ = [](const smtp::Bringer& bringer, std::string_view header) {
    EXPECT_EQ(bringer.helo_name, "client.example");
    EXPECT_THAT(std::string(header), AllOf(StartsWith("Received: "), EndsWith("\r\nSubject: x\r\n")));
    if (bringer.sender.starts_with("yes")) return smtp::Vouched::kYes;
    return bringer.sender.starts_with("no") ? smtp::Vouched::kNo : smtp::Vouched::kUnknown;
  };
  const struct {
    const char* client;
    std::string sender;
    size_t reports;
  } cases[] = {{"127.0.0.2", "yes1@there", kMails}, {"127.0.0.2", "no2@there", 0},   {"127.0.0.2", "no3@here", 0},
               {"127.0.0.2", "maybe4@there", 20},   {"127.0.0.2", "late5@there", 0}, {"127.0.0.1", "no6@there", kMails},
               {"127.0.0.3", "yes7@there", kMails}, {"127.0.0.3", "no8@there", 0},   {"127.0.0.3", "no9@here", kMails}};
  mail_server_.Set("DATA", "550 5.7.1 Not from you");
  Start();
  for (const auto& c : cases) {
    SmtpClient client(service_->address(), c.client);
    for (size_t i = 0; i < kMails; ++i) client.SendMail(c.sender, {"bob@here"}, "Subject: x\r\n\r\nspam\r\n");
    ASSERT_TRUE(IsQueueEmpty()) << Journal();
    EXPECT_EQ(TimesTold("its sender " + c.sender + " gets"), c.reports) << c.client;
  }
  clock_.Sleep(60 * kMinute);
  SmtpClient(service_->address(), "127.0.0.2").SendMail("late@there", {"bob@here"}, "Subject: x\r\n\r\nspam\r\n");
  EXPECT_TRUE(IsTold("its sender late@there gets"));
}

// Its receivers were found in its header.
TEST_F(TransferTest, NobodyHearsOfAFetchedMailThatAnybodyGets) {
  handlers_.submission = com::Make<Handler>([](IMailMsgProperties* message) {
    std::erase_if(static_cast<smtp::Mail*>(message)->record().recipients,
                  [](const auto& recipient) { return recipient.Address() == "taken@here"; });
    return S_OK;
  });
  mail_server_.Set("RCPT TO:<no", "550 5.1.1 Unknown");
  mail_server_.Set("RCPT TO:<late", "450 4.2.2 Full");
  Start();
  const auto fetch = [&](const std::vector<std::string>& receivers, const std::string& field = smtp::kFetchedField) {
    const size_t failures = TimesTold("cannot be delivered to");
    const com::Ptr<IStream> mail = com::NewMemoryStream("Subject: x\r\n" + field + ": x\r\n\r\ntext\r\n");
    EXPECT_EQ(smtp::PutIntoPickupFolder({"ann@there", receivers}, mail.get()), S_OK);
    EXPECT_TRUE(Happens([&] { return TimesTold("cannot be delivered to") > failures; }, 1000)) << Journal();
  };
  const struct {
    std::vector<std::string> receivers;
    size_t reports;
  } cases[] = {{{"no1@here", "bob@here"}, 0},
               {{"no1@here", "taken@here"}, 0},
               {{"no1@here", "eve@there"}, 0},
               {{"no1@here"}, 1},
               {{"no1@here", "no2@here"}, 1}};
  size_t reports = 0;
  for (const auto& c : cases) {
    fetch(c.receivers);
    ASSERT_TRUE(IsQueueEmpty()) << Journal();
    EXPECT_EQ(TimesTold("gets the report"), reports += c.reports) << Journal();
  }
  fetch({"no1@here", "bob@here"}, "X-Other");
  ASSERT_TRUE(IsQueueEmpty());
  EXPECT_EQ(TimesTold("gets the report"), ++reports) << "not found in its header";

  for (const char* answer : {"250 OK", "550 5.1.1 Unknown"}) {
    fetch({"no1@here", "late@here"});
    service_.reset();
    mail_server_.Set("RCPT TO:<late", answer);
    Start();
    ASSERT_TRUE(IsQueueEmpty()) << Journal();
    mail_server_.Set("RCPT TO:<late", "450 4.2.2 Full");
  }
  EXPECT_EQ(TimesTold("gets the report"), reports + 1) << "for nobody has got the last one";
}

TEST_F(TransferTest, NoMailWaitsForTheNameServersOfAForgedSender) {
  sys::Event has_answer(true);
  vouches_ = [&](const smtp::Bringer&, std::string_view) { return sys::WaitFor(has_answer), smtp::Vouched::kNo; };
  mail_server_.Set("MAIL FROM:<eve", "550 Not from you");
  settings_.queue_workers = 2;
  Start();
  for (int i = 0; i < 5; ++i) Send("eve@there", {"bob@here"});
  ASSERT_TRUE(Happens([&] { return TimesTold("cannot be delivered to bob@here") == 5; })) << Journal();
  Send("ann@there", {"bob@here"});
  EXPECT_TRUE(IsTold(": delivered to bob@here"));
  has_answer.Set();
  EXPECT_TRUE(IsQueueEmpty());
}

TEST_F(TransferTest, ARefusedHelloOrLoginMeansALaterAttempt) {
  settings_.mail_server = "smtp://ann:secret@" + mail_server_.address();
  const struct {
    const char* hello;
    const char* told;
  } cases[] = {{"550 Not you", "550 Not you"}, {"250-test\r\n250 AUTH PLAIN", "535 5.7.8 Wrong"}};
  mail_server_.Set("HELO", "550 Not you");
  mail_server_.Set("AUTH", "535 5.7.8 Wrong");
  for (const auto& c : cases) {
    mail_server_.Set("EHLO", c.hello);
    Start();
    if (&c == cases) Send("ann@there", {"bob@here"});
    EXPECT_TRUE(IsTold(std::string("not yet delivered to bob@here: ") + c.told)) << Journal();
    service_.reset();
  }
  EXPECT_THAT(next_hop_.mails(), IsEmpty());
}

TEST_F(TransferTest, AnAddressThatTheServerCannotWriteComesBackAndTheOthersGetTheMail) {
  Start();
  Send("ann@there", {"jörg@here", "bob@here"});
  ASSERT_TRUE(IsQueueEmpty()) << Journal();
  EXPECT_THAT(mail_server_.mails(), ElementsAre(IsMail({"<bob@here>"}, EndsWith("text\r\n"))));
  EXPECT_THAT(
      next_hop_.mails(),
      ElementsAre(IsMail({"<ann@there>"}, HasSubstr("utf-8; j\\x{F6}rg@here\r\nAction: failed\r\nStatus: 5.6.7"))));
  next_hop_.Set("EHLO", "250-test\r\n250 SMTPUTF8");
  mail_server_.Set("MAIL", "550 No");
  Send("jörg@there", {"bob@here"});
  ASSERT_TRUE(IsQueueEmpty()) << Journal();
  EXPECT_THAT(next_hop_.mails(), testing::Contains(IsMail({"<jörg@there>"}, HasSubstr("Status: 5.6.7"))));
}

// A killed service would send it twice.
TEST_F(TransferTest, ATakenMailIsStoredBeforeTheConversationEnds) {
  const testing_support::LineSocket listener{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};
  const WORD port = testing_support::ListenOnLoopback(listener.descriptor());
  settings_.next_hop = "smtp://127.0.0.1:" + std::to_string(port);
  Start();
  Send("ann@here", {"eve@there"});
  testing_support::LineSocket client{accept(listener.descriptor(), nullptr, nullptr)};
  client.Write("220 test\r\n");
  bool is_in_text = false;
  for (std::optional<std::string> line; (line = client.ReadLine()) != "QUIT";) {
    ASSERT_TRUE(line);
    if (is_in_text && *line != ".") continue;
    is_in_text = *line == "DATA";
    client.Write(is_in_text ? "354 Go on\r\n" : "250 OK\r\n");
  }
  EXPECT_THAT(testing_support::FilesIn(QueueFolder()), SizeIs(1)) << "there is more than the lock";
}

// What a mail gets from a next hop, which is greeted as mx.example.com.
std::string AnswerTo(const std::string& address) {
  smtp::RemoteServer hop(
      "next hop", address, [](const auto&) {}, "mx.example.com");
  return hop.Transfer({"id", "ann@here", {"eve@there"}, com::NewMemoryStream("text\r\n")}).answers.at(0).text;
}

TEST(NextHopTest, GreetsWithTheWholeNameOfTheMachineOrTheOneInItsAddress) {
  const struct {
    const char* path;
    const char* name;
  } cases[] = {{"", "mx.example.com"}, {"/", "mx.example.com"}, {"/out.example.com", "out.example.com"}};
  for (const auto& c : cases) {
    MailServer server;
    for (const std::string verb : {"EHLO ", "HELO "}) server.Set(verb + c.name, "421 I know you");
    EXPECT_EQ(AnswerTo("smtp://" + server.address() + c.path), "421 I know you") << c.path;
  }
}

TEST(NextHopTest, LogsInWithTheAccountInItsAddress) {
  MailServer server;
  server.Set("EHLO", "250-test\r\n250 AUTH PLAIN");
  server.Set("AUTH PLAIN", "334 ");
  server.Set("AGFubkBleGFtcGxlLmNvbQBwQHNzLw==", "421 I know you");  // "ann@example.com" and "p@ss/"
  EXPECT_EQ(AnswerTo("smtp://ann@example.com:p@ss%2F@" + server.address()), "421 I know you");

  // There is nothing to log in with by Kerberos.
  server.Set("EHLO", "250-test\r\n250 AUTH GSSAPI PLAIN LOGIN");
  EXPECT_EQ(AnswerTo("smtp://ann@example.com:p@ss%2F@" + server.address()), "421 I know you");

  // Where the server offers it, encryption comes first.
  server.Set("EHLO", "250-test\r\n250-STARTTLS\r\n250 AUTH PLAIN");
  server.Set("STARTTLS", "");
  EXPECT_NE(AnswerTo("smtp://ann@example.com:p@ss%2F@" + server.address()), "421 I know you");
}

TEST(NextHopTest, EncryptsWhereverThatIsOffered) {
  const testing_support::ServerProcess files;
  files.MakeCertificate("IP:127.0.0.1");
  const std::string certificate = files.folder() + "/certificate.pem";
  const struct {
    const char* account;
    std::string folder;  // of the certificate
    std::string authority;
    bool is_taken;
    bool is_encrypted;
  } cases[] = {
      {"", files.folder(), "", true, true},
      {"", "/none", "", true, false},
      {"ann:secret@", files.folder(), "", false, false},
      {"ann:secret@", files.folder(), certificate, true, true},
      {"ann:secret@", "/none", certificate, false, false},
  };
  for (const auto& c : cases) {
    MailServer server;
    server.OfferTls(c.folder);
    server.Set("AUTH PLAIN", "334 ");
    server.Set("AGFubgBzZWNyZXQ=", "235 Welcome");  // "ann" and "secret"
    if (!c.authority.empty()) setenv("SSL_CERT_FILE", c.authority.c_str(), true);
    const std::string answer = AnswerTo("smtp://" + std::string(c.account) + server.address());
    unsetenv("SSL_CERT_FILE");
    EXPECT_EQ(answer, c.is_taken ? "250 OK" : answer) << c.account << c.folder;
    ASSERT_THAT(server.mails(), SizeIs(c.is_taken)) << answer;
    EXPECT_EQ(c.is_taken && server.mails()[0].is_encrypted, c.is_encrypted) << c.folder;
  }
}

TEST(NextHopTest, APasswordLeavesThisMachineOnlyEncrypted) {
  MailServer server;
  server.Set("EHLO", "250-test\r\n250 AUTH PLAIN");
  server.Set("AUTH PLAIN", "334 ");
  server.Set("AGFubgBzZWNyZXQ=", "235 Welcome");  // "ann" and "secret"
  const struct {
    const char* account;
    const char* address;  // of the server
    bool is_open;
  } cases[] = {{"ann:secret@", "127.0.0.9", true}, {"ann:secret@", "192.0.2.1", false}, {"", "192.0.2.1", true}};
  for (const auto& c : cases) {
    smtp::Dialogue dialogue("smtp://" + std::string(c.account) + server.address(), std::chrono::seconds(60),
                            [](DWORD) { return true; });
    curl_sockaddr address = {AF_INET, SOCK_STREAM, 0, sizeof(sockaddr_in), {}};
    address.addr.sa_family = AF_INET;
    inet_pton(AF_INET, c.address, &reinterpret_cast<sockaddr_in&>(address.addr).sin_addr);
    close(dialogue.OpenSocket(address));
    EXPECT_EQ(dialogue.Open().kind == smtp::Answer::kTaken, c.is_open) << c.account << c.address;
  }
}

TEST(NextHopTest, SaysSoWhenAnAddressHasOtherLetters) {
  MailServer server;
  server.Set("EHLO", "250-test\r\n250 SMTPUTF8");
  server.Set("MAIL FROM:<jörg@xn--mnchen-3ya.example> SMTPUTF8", "421 I know you");
  smtp::RemoteServer hop("next hop", "smtp://" + server.address(), [](const auto&) {});
  const auto answer = [&](const std::string& sender, const std::string& recipient = "eve@there") {
    return hop.Transfer({"id", sender, {recipient}, com::NewMemoryStream("text\r\n")}).answers.at(0).text;
  };
  EXPECT_EQ(answer("jörg@münchen.example"), "421 I know you");
  server.Set("MAIL FROM:<> SMTPUTF8", "421 I know you too");
  EXPECT_EQ(answer("<>", "jörg@there"), "421 I know you too");
  server.Set("EHLO", "250 test");
  EXPECT_THAT(answer("jörg@münchen.example"), StartsWith("553 5.6.7"));
  EXPECT_EQ(answer("ann@münchen.example"), "250 OK");  // a domain has a form in plain letters too
}

TEST(NextHopTest, AnyAnswerOfSuccessTakesTheMail) {
  MailServer server;
  server.Set(".", "251 Taken");
  smtp::RemoteServer hop("next hop", "smtp://" + server.address(), [](const auto&) {});
  EXPECT_EQ(hop.Transfer({"id", "ann@here", {"eve@there"}, com::NewMemoryStream("text\r\n")}).answers.at(0).kind,
            smtp::Answer::kTaken);
  server.Set("DATA", "250 OK");
  EXPECT_NE(hop.Transfer({"id", "ann@here", {"eve@there"}, com::NewMemoryStream("text\r\n")}).answers.at(0).kind,
            smtp::Answer::kTaken);
}

TEST(NextHopTest, TellsThatTheServerHasHungUp) {
  MailServer server;
  server.Set("MAIL", "");
  EXPECT_EQ(AnswerTo("smtp://" + server.address()), "the server has ended the connection");
}

TEST(NextHopTest, RefusesAnAddressThatIsNone) {
  for (const char* address : {"mail.example.com:25", "http://mail.example.com", "smtps://ann:p/ss@mail.example.com"}) {
    EXPECT_THROW(smtp::RemoteServer("next hop", address, [](const auto&) {}), std::runtime_error) << address;
  }
}

TEST_F(TransferTest, TheOutboundEventTouchesOnlyTheCopyThatLeaves) {
  handlers_.outbound = com::Make<Handler>([](IMailMsgProperties* mail) {
    char sender[100] = "";
    mail->GetStringA(smtp::kSender, sizeof sender, sender);
    Append(mail, "disclaimer\r\n", true);
    return sender[0] == 'd' ? mail->PutDWORD(smtp::kMessageStatus, smtp::kRemoveFromQueue) : S_OK;
  });
  mail_server_.Set("", "421 Not now");
  Start();
  for (const char* sender : {"changed@here", "deleted@here"}) Send(sender, {"eve@there", "bob@here"});
  ASSERT_TRUE(IsTold("delivered to eve@there") && IsTold("a filter has seen to it"));
  service_.reset();
  mail_server_.Set("", "220 Welcome");
  Start();
  ASSERT_TRUE(IsQueueEmpty()) << Journal();
  EXPECT_THAT(next_hop_.mails(), ElementsAre(IsMail({"<eve@there>"}, EndsWith("text\r\ndisclaimer\r\n"))));
  EXPECT_THAT(mail_server_.mails(), AllOf(SizeIs(2), testing::Each(IsMail({"<bob@here>"}, EndsWith("\r\ntext\r\n")))));
}

// Of the next hop, or else of the mail server.
class SilenceTest : public TransferTest, public testing::WithParamInterface<bool> {};

TEST_P(SilenceTest, HoldsUpNeitherOtherMailNorAStop) {
  MailServer &silent = GetParam() ? next_hop_ : mail_server_, &other = GetParam() ? mail_server_ : next_hop_;
  silent.Set(".", MailServer::kSilence);
  settings_.queue_workers = 2;
  Start();
  for (int i = 0; i < 5; ++i) Send("ann@here", {"eve@there", "bob@here"});
  ASSERT_TRUE(Happens([&] { return other.mails().size() == 5; })) << Journal();
  EXPECT_TRUE(IsTold(GetParam() ? "waits for the next hop" : "waits for the mail server", kMinute));
  clock_.Sleep(3 * 24 * 60 * kMinute);  // the attempt that the stop cuts off is not the last one
  service_.reset();                     // would take ten minutes

  silent.Set(".", "250 OK");
  Start();
  ASSERT_TRUE(IsQueueEmpty()) << Journal();
  EXPECT_THAT(silent.mails(), SizeIs(5));
  EXPECT_THAT(other.mails(), SizeIs(5));
}
INSTANTIATE_TEST_SUITE_P(TransferTest, SilenceTest, testing::Bool());

TEST_F(TransferTest, ACircleEndsWithAReport) {
  Start();
  settings_.listen = service_->address();
  settings_.mail_server = "smtp://" + service_->address();
  service_.reset();
  Start();
  std::string header;
  for (int i = 0; i < 95; ++i) header += "Received: x\r\n";
  Send("ann@there", {"bob@here"}, header);
  ASSERT_TRUE(IsTold("delivered to ann@there")) << Journal();
  EXPECT_THAT(next_hop_.mails(), ElementsAre(IsMail({"<ann@there>"}, HasSubstr("Status: 5.4.6"))));
  EXPECT_TRUE(IsQueueEmpty());
}

}  // namespace
