// The whole service, with clients on this machine.
#include "platform/smtp/service/service_test.h"

#include <sched.h>
#include <sys/stat.h>

#include <filesystem>
#include <list>
#include <thread>

#include "platform/com/stream.h"
#include "platform/smtp/pickup.h"
#include "platform/smtp/service/mail.h"
#include "platform/smtp/service/mail_files.h"
#include "platform/system/long_wait.h"
#include "platform/system/machine.h"
#include "platform/system/path.h"
#include "platform/system/threads.h"
#include "platform/system/uptime.h"
#include "platform/testing/as_root.h"
#include "platform/testing/roomy_disk.h"
#include "platform/text/format.h"

namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using testing::StartsWith;
using testing::UnorderedElementsAre;
using testing_support::FilesIn;
using testing_support::SmtpClient;
using namespace smtp_testing;

TEST_F(ServiceTest, TakesMailFromEachSide) {
  // A socket for both kinds of addresses, where the machine has them.
  if (sys::FileExists("/proc/net/if_inet6")) settings_.listen = "[::]:0";
  Start();
  const std::string address = "127.0.0.1" + service_->address().substr(service_->address().rfind(':'));
  const std::string text = "Subject: x\r\n\r\n.text\r\n", date = text::MailDate(clock_.Now());
  EXPECT_THAT(SmtpClient(address, "127.0.0.2").SendMail("ann@there", {"bob@here", "cy@here"}, text), StartsWith("250"));
  EXPECT_THAT(SmtpClient(sys::RunFolder() + "/submit.sock").SendMail("", {"bob@here", "Postmaster"}, text),
              StartsWith("250"));
  const smtp::Envelope envelope = {.sender = "ann@there", .receivers = {"bob@here"}, .earlier_id = "EARLIER"};
  ASSERT_EQ(smtp::PutIntoPickupFolder(envelope, com::NewMemoryStream("one\ntwo").get()), S_OK);
  clock_.Sleep(1000);
  ASSERT_TRUE(Happens([] { return MailsOf("bob@here").size() == 3; })) << Journal();
  ASSERT_TRUE(IsQueueEmpty());

  const std::string host = sys::HostName();
  EXPECT_THAT(
      MailsOf("cy@here"),
      ElementsAre(AllOf(StartsWith("Return-Path: <ann@there>\r\nReceived: from client.example ([127.0.0.2]) by " +
                                   host + " with ESMTP id "),
                        EndsWith("\t" + date + "\r\n" + text))));
  EXPECT_THAT(MailsOf("postmaster"),
              ElementsAre(AllOf(StartsWith("Return-Path: <>\r\nReceived: by " + host), EndsWith(text))));
  EXPECT_THAT(MailsOf("bob@here"), testing::Contains("Return-Path: <ann@there>\r\none\r\ntwo"));
  EXPECT_THAT(FilesIn(smtp::PickupFolder()), IsEmpty());
  EXPECT_THAT(Journal(), HasSubstr("EARLIER: goes on as "));
}

TEST_F(ServiceTest, HandlersDecideWhatBecomesOfMail) {
  const auto put = [](IMailMsgProperties* message, const GUID& range, DWORD value) {
    DWORD id = 0;
    const com::Ptr<IMailMsgPropertyManagement> ids = com::Ptr(message).As<IMailMsgPropertyManagement>();
    EXPECT_EQ(ids->AllocPropIDRange(range, 100, &id), S_OK);
    EXPECT_EQ(message->PutDWORD(id, value), S_OK);
    return S_OK;
  };
  const auto level = [&](DWORD value) { return [=](IMailMsgProperties* mail) { return put(mail, SclRange, value); }; };
  const struct {
    Handle handle;
    std::string folder;  // of the recipient; "-" when nothing arrives
    std::string end;
  } cases[] = {
      {[](IMailMsgProperties*) { return S_OK; }, "", "text\r\n"},
      {level(4), "", "text\r\n"},
      {level(5), "/.Junk", "text\r\n"},
      {level(14), "/.Junk", "text\r\n"},
      {level(0xFFFFFFFF), "", "text\r\n"},
      {[](IMailMsgProperties* mail) { return Append(mail, "added\r\n", true), E_FAIL; }, "", "text\r\nadded\r\n"},
      {[](IMailMsgProperties* mail) { return Append(mail, "added\r\n", false), S_OK; }, "", "text\r\n"},
      {[](IMailMsgProperties* mail) { return mail->PutDWORD(0x1014, 2), E_FAIL; }, "-", ""},
      {[](IMailMsgProperties*) -> HRESULT { throw 1; }, "", "text\r\n"},
      {[](IMailMsgProperties* mail) {
         const com::Ptr<IMailMsgRecipients> recipients = com::Ptr(mail).As<IMailMsgRecipients>();
         com::Ptr<IMailMsgRecipientsAdd> list;
         recipients->AllocNewList(list.Out());
         return recipients->WriteList(list.get());
       },
       "-", ""},
  };
  std::atomic<size_t> current = 0;
  handlers_.submission =
      com::Make<Handler>([&](IMailMsgProperties* message) { return cases[current].handle(message); });
  Start();
  SmtpClient client(service_->address());
  for (; current < std::size(cases); ++current) {
    const std::string bob = "bob" + std::to_string(current) + "@here";
    ASSERT_THAT(client.SendMail("ann@there", {bob}, "text\r\n"), StartsWith("250"));
    ASSERT_TRUE(IsQueueEmpty()) << Journal();
    if (cases[current].folder == "-") {
      EXPECT_FALSE(sys::FileExists(smtp::MailboxFolder(bob)));
    } else {
      EXPECT_THAT(MailsOf(bob, cases[current].folder), ElementsAre(EndsWith(cases[current].end))) << current;
    }
  }
  service_.reset();
}

TEST_F(ServiceTest, AMailThatNoFilterCanJudgeNowWaitsForThem) {
  settings_.next_hop = "smtp://" + next_hop_.address();
  const auto pends_thrice = [](DWORD mark) {
    return com::Make<Handler>([mark](IMailMsgProperties* mail) {
      DWORD times = 0;
      mail->GetDWORD(mark, &times);
      mail->PutDWORD(mark, times + 1);
      return times < 3 ? E_PENDING : S_OK;
    });
  };
  handlers_.submission = pends_thrice(1);
  handlers_.outbound = pends_thrice(2);
  Start();
  Send("ann@here", {"eve@there", "bob@here"});
  for (const char* const pause : {"is in 4 seconds", "is in 6 seconds", "is in 9 seconds"}) {
    ASSERT_TRUE(IsTold(pause, 100)) << pause;
    EXPECT_THAT(MailsOf("bob@here"), IsEmpty());
    EXPECT_THAT(next_hop_.mails(), IsEmpty());
  }
  ASSERT_TRUE(IsQueueEmpty(1000)) << Journal();
  EXPECT_THAT(next_hop_.mails(), SizeIs(1));
  EXPECT_THAT(MailsOf("bob@here"), SizeIs(1));
  EXPECT_EQ(TimesTold("the filters cannot judge it now"), 1);
}

TEST_F(ServiceTest, MailThatWaitsForOtherMachinesHoldsUpNoOther) {
  sys::Event has_answer(true);
  std::atomic<int> at_work = 0, most_at_work = 0;
  handlers_.submission = com::Make<Handler>([&](IMailMsgProperties* mail) {
    most_at_work = std::max<int>(most_at_work, ++at_work);
    char sender[20] = {};
    EXPECT_EQ(mail->GetStringA(smtp::kSender, sizeof sender, sender), S_OK);
    usleep(1000);
    --at_work;
    if (std::string_view(sender) != "slow@there") return S_OK;
    const sys::LongWait wait;
    sys::WaitFor(has_answer);
    return S_OK;
  });
  settings_.queue_workers = 2;
  Start();
  for (int i = 0; i < 30; ++i) Send("slow@there", {"bob@here"});
  for (int i = 0; i < 30; ++i) Send("ann@there", {"cy@here"});
  EXPECT_TRUE(Happens([] { return MailsOf("cy@here").size() == 30; }));
  EXPECT_THAT(MailsOf("bob@here"), IsEmpty());
  has_answer.Set();
  EXPECT_TRUE(IsQueueEmpty());
  EXPECT_THAT(MailsOf("bob@here"), SizeIs(30));
  EXPECT_LE(most_at_work, 2);
}

TEST_F(ServiceTest, MailThatTakesLongHoldsUpOnlyItsKind) {
  sys::Event may_end(true);
  const auto takes_long = [&](IMailMsgProperties* mail) {
    DWORD may_take_long = 2;
    EXPECT_EQ(mail->GetDWORD(smtp::kMayTakeLong, &may_take_long), S_OK);
    char sender[20] = {};
    EXPECT_EQ(mail->GetStringA(smtp::kSender, sizeof sender, sender), S_OK);
    if (std::string_view(sender) != "slow@there") return S_OK;
    if (may_take_long == 0) return mail->PutDWORD(smtp::kMayTakeLong, 1), E_PENDING;
    sys::WaitFor(may_end);
    return S_OK;
  };
  handlers_.submission = com::Make<Handler>(takes_long);
  handlers_.outbound = com::Make<Handler>(takes_long);
  settings_.next_hop = "smtp://" + next_hop_.address();
  settings_.queue_workers = 2;
  Start();
  for (int i = 0; i < 10; ++i) Send("slow@there", {"bob@here", "eve@there"});
  for (int i = 0; i < 10; ++i) Send("ann@there", {"cy@here"});
  EXPECT_TRUE(Happens([] { return MailsOf("cy@here").size() == 10; }));
  EXPECT_THAT(MailsOf("bob@here"), IsEmpty());
  may_end.Set();
  EXPECT_TRUE(IsQueueEmpty());
  EXPECT_THAT(MailsOf("bob@here"), SizeIs(10));
  EXPECT_THAT(next_hop_.mails(), SizeIs(10));
  EXPECT_EQ(TimesTold("cannot judge"), 0);
}

TEST_F(ServiceTest, ClientsTakeTurnsAndNoneFillsTheQueue) {
  settings_.relay_networks = {"127.0.0.1"};
  settings_.queue_workers = 1;
  sys::Event may_go_on(true);
  std::string turns;
  handlers_.submission = com::Make<Handler>([&](IMailMsgProperties* mail) {
    sys::WaitFor(may_go_on);
    char client[20] = {};
    EXPECT_EQ(mail->GetStringA(smtp::kConnectionAddress, sizeof client, client), S_OK);
    const std::lock_guard hold(lock_);
    turns += client[8];
    return mail->PutDWORD(smtp::kMessageStatus, smtp::kRemoveFromQueue);
  });
  Start();
  const auto send = [&](const char* from, int mails = 1) {
    SmtpClient client(service_->address(), from);
    int taken = 0;
    while (taken < mails && client.SendMail("ann@there", {"bob@here"}, "text\r\n").starts_with("250")) ++taken;
    return taken;
  };
  std::atomic<int> taken = 0;
  {
    std::list<sys::Thread> greedy;
    while (greedy.size() < 20) greedy.emplace_back([&] { taken += send("127.0.0.2", 2000); });
  }
  EXPECT_NEAR(taken, 1010, 10);
  for (const char* from : {"127.0.0.1", "127.0.0.3", "127.0.0.3", "127.0.0.4"}) EXPECT_EQ(send(from), 1) << from;
  may_go_on.Set();
  ASSERT_TRUE(IsQueueEmpty());
  {
    const std::lock_guard hold(lock_);
    EXPECT_THAT(turns, StartsWith("23142322"));
  }
  EXPECT_EQ(send("127.0.0.2"), 1);
  service_.reset();
}

TEST_F(ServiceTest, NobodyGetsAMailAgainBecauseTheQueueCouldNotBeWritten) {
  std::string obstacle;
  handlers_.submission = com::Make<Handler>([&](IMailMsgProperties*) {
    for (const auto& file : std::filesystem::directory_iterator(QueueFolder())) {
      if (file.path().extension() != smtp::kMailExtension || !obstacle.empty()) continue;
      obstacle = std::filesystem::path(file).replace_extension(smtp::kRecordExtension);
      std::filesystem::create_directory(obstacle);
    }
    return S_OK;
  });
  Start();
  std::filesystem::create_directories(sys::FolderOf(smtp::MailboxFolder("cy@here")));
  sys::ReplaceFile(smtp::MailboxFolder("cy@here"), "in the way");
  Send("ann@there", {"bob@here", "cy@here"});
  ASSERT_TRUE(IsTold("waits, for there is a problem"));
  EXPECT_THAT(MailsOf("bob@here"), SizeIs(1));

  std::filesystem::remove_all(smtp::MailboxFolder("bob@here") + "/new");  // he has read it
  std::filesystem::remove(obstacle);
  sys::DeleteFile(smtp::MailboxFolder("cy@here"));
  ASSERT_TRUE(IsQueueEmpty(kMinute)) << Journal();
  EXPECT_THAT(MailsOf("cy@here"), SizeIs(1));
  EXPECT_THAT(MailsOf("bob@here"), IsEmpty());
}

TEST_F(ServiceTest, ChangesForOutsidersReachNobodyHere) {
  handlers_.outbound = com::Make<Handler>([](IMailMsgProperties* message) {
    DWORD count = 0;
    EXPECT_EQ(com::Ptr(message).As<IMailMsgRecipients>()->Count(&count), S_OK);
    EXPECT_EQ(count, 3u);
    Append(message, ".disclaimer\r\n", true);
    return S_OK;
  });
  settings_.next_hop = "smtp://" + next_hop_.address();
  Start();
  const std::string text = ".\r\n..\r\n" + std::string(100'000, '.') + "\r\n.\r\n";
  EXPECT_THAT(SmtpClient(service_->address()).SendMail("ann@here", {"eve@there", "bob@here", "joe@there"}, text),
              StartsWith("250"));
  ASSERT_TRUE(IsQueueEmpty()) << Journal();
  EXPECT_THAT(MailsOf("bob@here"), ElementsAre(EndsWith("\r\n" + text)));
  ASSERT_THAT(next_hop_.mails(), SizeIs(1));
  const testing_support::TakenMail mail = next_hop_.mails()[0];
  EXPECT_EQ(mail.sender, "<ann@here>");
  EXPECT_THAT(mail.recipients, ElementsAre("<eve@there>", "<joe@there>"));
  EXPECT_TRUE(mail.text.ends_with("\r\n" + text + ".disclaimer\r\n"));
}

TEST_F(ServiceTest, MailWaitsForTheNextHopAlsoAcrossARestart) {
  settings_.next_hop = "smtp://" + next_hop_.address();
  next_hop_.Set("", "421 Not now");
  std::atomic<int> submissions = 0;
  handlers_.submission = com::Make<Handler>([&](IMailMsgProperties*) { return ++submissions, S_OK; });
  Start();
  EXPECT_THAT(SmtpClient(service_->address()).SendMail("ann@here", {"eve@there", "bob@here"}, "text\r\n"),
              StartsWith("250"));
  ASSERT_TRUE(IsTold("not yet delivered to eve@there"));
  service_.reset();
  EXPECT_THAT(next_hop_.mails(), IsEmpty());
  next_hop_.Set("", "220 Welcome");
  Start();
  ASSERT_TRUE(IsQueueEmpty()) << Journal();
  EXPECT_THAT(next_hop_.mails(), SizeIs(1));
  EXPECT_THAT(MailsOf("bob@here"), SizeIs(1));
  service_.reset();
  EXPECT_EQ(submissions, 1);
}

TEST_F(ServiceTest, EachStartBeginsAnewWithTheAttempts) {
  settings_.next_hop = "smtp://" + next_hop_.address();
  next_hop_.Set("MAIL", "451 Not now");
  for (size_t starts = 1; starts <= 3; ++starts) {
    Start();
    if (starts == 1) Send("ann@here", {"eve@there"});
    EXPECT_TRUE(Happens([&] { return TimesTold("the next attempt is in 15 seconds") == starts; })) << Journal();
    service_.reset();
    clock_.Sleep(2 * 24 * 60 * kMinute);
  }
  next_hop_.Set("MAIL", "250 OK");
  Start();
  EXPECT_TRUE(IsQueueEmpty()) << Journal();
  EXPECT_THAT(next_hop_.mails(), SizeIs(1));
}

TEST_F(ServiceTest, AClockThatIsSetBackHoldsUpNoMail) {
  settings_.next_hop = "smtp://" + next_hop_.address();
  next_hop_.Set("MAIL", "451 Not now");
  Start();
  Send("ann@here", {"eve@there"});
  ASSERT_TRUE(IsTold("the next attempt is in 15 seconds"));
  clock_.SetBack(kDay);
  next_hop_.Set("MAIL", "250 OK");
  EXPECT_TRUE(IsQueueEmpty(1000)) << Journal();  // which takes less than a day
}

// Nor is a mail returned that hardly anybody has tried to deliver, also when the service starts anew in between.
TEST_F(ServiceTest, OnlyTheTimeOfTrialsMakesAMailTooOld) {
  settings_.next_hop = "smtp://" + next_hop_.address();
  next_hop_.Set("MAIL", "450 Not now");
  Start();
  Send("ann@here", {"eve@there"});
  ASSERT_TRUE(IsTold("the next attempt is in 10 minutes", 10 * kMinute));
  clock_.SetBack(0 - 3 * kDay);  // ahead, as after the machine has slept
  const size_t attempts = TimesTold("the next attempt");
  ASSERT_TRUE(Happens([&] { return TimesTold("the next attempt") > attempts; }, 10 * kMinute)) << Journal();
  service_.reset();
  Start();
  ASSERT_TRUE(Happens([&] { return TimesTold("the next attempt") > attempts + 1; }, kMinute)) << Journal();
  EXPECT_THAT(MailsOf("ann@here"), IsEmpty());
  EXPECT_TRUE(IsQueueEmpty(10 * kMinute)) << Journal();
  EXPECT_THAT(MailsOf("ann@here"), SizeIs(1));
}

TEST_F(ServiceTest, FailuresAreReportedOnce) {
  settings_.next_hop = "smtp://" + next_hop_.address();
  const struct {
    std::string command;  // that the next hop answers so
    std::string answer;
    std::string sender;
    DWORD flags;           // of all recipients
    std::string reported;  // in the report to the sender; empty when there is none
    size_t bad_mails;      // that nobody is told of
    size_t taken;          // by the next hop
    bool waits;            // for two days
  } cases[] = {
      {"RCPT TO:<eve@there>", "550 5.1.1 No Eve", "ann@here", 0, "Status: 5.1.1\r\nDiagnostic-Code: smtp; 550", 0, 1,
       false},
      {"MAIL", "501 5.1.7 No Ann", "ann@here", 0, "Final-Recipient: rfc822; joe@there", 0, 0, false},
      {".", "554 Spam", "ann@here", 0x04000000, "Diagnostic-Code: smtp; 554 Spam", 0, 0, false},
      {".", "554 Spam", "ann@here", 0x08000000, "", 1, 0, false},
      {".", "554 Spam", "", 0, "", 1, 0, false},
      {"RCPT TO:<eve@there>", "450 Greylisted", "ann@here", 0, "smtp; 450 Greylisted", 0, 1, true},
      {"", "", "ann@here", 0, "Status: 5.0.0", 0, 0, true},
      {"", "554 Go away", "ann@here", 0, "smtp; 554 Go away", 0, 0, true},
      {"MAIL", "530 5.7.0 Must issue STARTTLS", "ann@here", 0, "smtp; 530 5.7.0", 0, 0, true},
  };
  std::atomic<DWORD> flags = 0;
  handlers_.outbound = com::Make<Handler>([&](IMailMsgProperties* message) {
    const com::Ptr<IMailMsgRecipients> recipients = com::Ptr(message).As<IMailMsgRecipients>();
    for (DWORD i = 0; i < 2; ++i) recipients->PutDWORD(i, 0x200D, flags);
    return S_OK;
  });
  size_t taken = 0, reports = 0, bad_mails = 0;
  for (const auto& c : cases) {
    flags = c.flags;
    next_hop_.Set(c.command, c.answer);
    Start();
    const std::string text = "Subject: for " + std::to_string(&c - cases) + "\r\n\r\n";
    EXPECT_THAT(SmtpClient(service_->address()).SendMail(c.sender, {"eve@there", "joe@there"}, text),
                StartsWith("250"));
    if (c.waits) {
      ASSERT_TRUE(IsTold(c.command.empty() ? "Mail waits for the next hop, 1 in all" : "is in 10 minutes", kMinute))
          << Journal();
      EXPECT_EQ(MailsOf("ann@here").size(), reports);
    }
    const text::FileTime start = clock_.Now();
    ASSERT_TRUE(IsQueueEmpty(c.waits ? 240 * kMinute : 0)) << Journal();
    EXPECT_EQ(clock_.Now() - start > kDay, c.waits);
    service_.reset();
    next_hop_.Set(c.command, c.command.empty() ? "220 Hello" : "250 OK");
    EXPECT_EQ(next_hop_.mails().size(), taken += c.taken) << text;
    EXPECT_EQ(FilesIn(sys::InstallationFolder() + "/badmail").size(), bad_mails += c.bad_mails) << text;
    EXPECT_EQ(MailsOf("ann@here").size(), reports += !c.reported.empty()) << text;
    if (!c.reported.empty()) {
      EXPECT_THAT(MailsOf("ann@here"),
                  testing::Contains(AllOf(StartsWith("Return-Path: <>\r\n"), HasSubstr(text), HasSubstr(c.reported))));
    }
    journal_.clear();
  }
  EXPECT_THAT(FilesIn(sys::InstallationFolder() + "/badmail"),
              testing::Contains(StartsWith("x-sender:<>\r\nx-receiver:eve@there\r\nx-receiver:joe@there\r\n"
                                           "x-orvel-smtp: end\r\nReceived: ")));
}

TEST_F(ServiceTest, MailThatIsKeptAsideCanBeSentAgainAsItWas) {
  settings_.next_hop = "smtp://" + next_hop_.address();
  next_hop_.Set("RCPT TO", "550 5.1.1 No such user");
  Start();
  const smtp::Envelope envelope = {"<>", {"eve@there"}, "Spam/Old", true};
  ASSERT_EQ(smtp::PutIntoPickupFolder(envelope, com::NewMemoryStream("text\r\n").get()), S_OK);
  ASSERT_TRUE(IsTold("kept as ", 1000)) << Journal();
  EXPECT_THAT(FilesIn(smtp::BadMailFolder()), ElementsAre(smtp::EnvelopeText(envelope) + "text\r\n"));
}

TEST_F(ServiceTest, PickupFilesAreSentOrPutAside) {
  settings_.next_hop = "smtp://" + next_hop_.address();
  std::string circle;
  for (int i = 0; i < 101; ++i) circle += "Received: x\r\n";
  const struct {
    std::string name;
    std::string content;
    std::string sender;  // "-" when it is rejected
    std::string text;
  } cases[] = {
      {"a", "X-Sender: \"ann\"@here\nx-receiver:eve@there.\n.\n..\ntext", "<ann@here>", ".\r\n..\r\ntext\r\n"},
      {"b", "x-receiver:eve@there\r\nx-orvel-smtp: end\r\nx-receiver:joe@there\r\n\r\n", "<>",
       "x-receiver:joe@there\r\n\r\n"},
      {"c", "x-sender:ann@here\r\nSubject: x\r\n\r\n", "-", ""},
      {"d", "", "-", ""},
      {"e", "x-receiver:eve@there\r\nx-receiver:\r\n\r\n", "-", ""},
      {"f", "x-sender:a\x01@here\r\nx-receiver:eve@there\r\n\r\n", "-", ""},
      {"g", "x-receiver:eve@there\r\n" + circle, "-", ""},
      {"h", "x-receiver:eve@there\r\n" + std::string(200'000, 'x'), "<>", std::string(200'000, 'x') + "\r\n"},
  };
  Start();
  const std::string pipe = smtp::PickupFolder() + "/0.eml";
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  size_t sent = 0, rejected = 0;
  for (const auto& c : cases) {
    ASSERT_TRUE(sys::ReplaceFile(sys::JoinPath(smtp::PickupFolder(), c.name), c.content));
    clock_.Sleep(1000);
    ASSERT_TRUE(Happens([&] { return !sys::FileExists(sys::JoinPath(smtp::PickupFolder(), c.name)); })) << Journal();
    ASSERT_TRUE(IsQueueEmpty());
    ASSERT_EQ(next_hop_.mails().size(), sent += c.sender != "-") << c.name;
    EXPECT_EQ(FilesIn(smtp::PickupFolder() + "/rejected").size(), rejected += c.sender == "-") << c.name;
    if (c.sender == "-") continue;
    EXPECT_EQ(next_hop_.mails().back().sender, c.sender);
    EXPECT_THAT(next_hop_.mails().back().recipients, ElementsAre("<eve@there>"));
    EXPECT_TRUE(next_hop_.mails().back().text == c.text) << c.name;
  }
  EXPECT_THAT(Journal(), HasSubstr("0.eml of the pickup folder is left alone"));
  sys::ReplaceFile(sys::JoinPath(smtp::PickupFolder(), ".hidden"), "x-receiver:eve@there\r\n\r\n");
  clock_.Sleep(5000);
  EXPECT_TRUE(sys::FileExists(sys::JoinPath(smtp::PickupFolder(), ".hidden")));
}

TEST_F(ServiceTest, FewReportsOfFiltersGoToStrangers) {
  settings_.next_hop = "smtp://" + next_hop_.address();
  for (int i = 0; i < 25; ++i) {
    const smtp::Envelope envelope = {.sender = "", .receivers = {i < 2 ? "ann@here" : "eve@there"}, .is_report = true};
    ASSERT_EQ(smtp::PutIntoPickupFolder(envelope, com::NewMemoryStream("text").get()), S_OK);
  }
  Start();
  ASSERT_TRUE(Happens([] { return FilesIn(smtp::PickupFolder()).empty(); }, 1000));
  ASSERT_TRUE(IsQueueEmpty());
  EXPECT_THAT(next_hop_.mails(), SizeIs(20));
  EXPECT_THAT(MailsOf("ann@here"), SizeIs(2));
}

TEST_F(ServiceTest, StartsWithWhatAKilledServiceLeft) {
  settings_.next_hop = "smtp://" + next_hop_.address();
  next_hop_.Set("", "421 Not now");
  Start();
  for (int i = 0; i < 2; ++i) SmtpClient(service_->address()).SendMail("ann@here", {"eve@there"}, "text\r\n");
  ASSERT_TRUE(IsTold("not yet delivered to eve@there"));
  service_.reset();
  const std::string damaged = sys::FindFiles(QueueFolder(), "*.mail")->front().name;
  sys::ReplaceFile(sys::JoinPath(QueueFolder(), damaged), "text that was cut before its record");
  sys::ReplaceFile(sys::JoinPath(QueueFolder(), "0C.record"), "of a mail that has left");
  sys::ReplaceFile(sys::JoinPath(QueueFolder(), "0A.1.eml"), "half a ma");
  sys::ReplaceFile(sys::JoinPath(QueueFolder(), ".{0B}"), "half a rec");
  sys::ReplaceFile(sys::JoinPath(QueueFolder(), "notes.txt"), "not ours");

  next_hop_.Set("", "220 Welcome");
  Start();
  ASSERT_TRUE(Happens([&] { return next_hop_.mails().size() == 1; })) << Journal();
  ASSERT_TRUE(Happens([] { return FilesIn(QueueFolder()).size() == 2; }));
  EXPECT_THAT(FilesIn(QueueFolder() + "/damaged"), UnorderedElementsAre(HasSubstr("text"), HasSubstr("quillon")));
  EXPECT_THAT(Journal(), HasSubstr(damaged.substr(0, 36) + ": cannot be read"));

  try {
    smtp::Service second(settings_, {}, {.is_local = {}, .journal = [](std::string_view) {}});
    ADD_FAILURE() << "two services with one queue";
  } catch (const std::runtime_error& error) {
    EXPECT_THAT(error.what(), HasSubstr("Process " + std::to_string(getpid())));
  }
}

TEST_F(ServiceTest, DeliversWhatAnOlderVersionLeftInTheQueue) {
  ASSERT_TRUE(sys::MakeFolder(QueueFolder()));
  sys::ReplaceFile(sys::JoinPath(QueueFolder(), "0A.2.eml"), "Subject: old\r\n\r\ntext\r\n");
  const std::string arrival(reinterpret_cast<const char*>(&smtp_testing::kNow), sizeof smtp_testing::kNow);
  std::string record = "quillon mail 1\ncontent 0A.2.eml\nattempts 1\nproperty 1002 ann@here%00\nproperty 1019 ";
  for (const char c : arrival) record += text::Format("%%%02X", BYTE(c));
  sys::ReplaceFile(sys::JoinPath(QueueFolder(), "0A.mail"), record +
                                                                "\n"
                                                                "recipient done\nproperty 2009 cy@here%00\n"
                                                                "recipient waiting\nproperty 2009 bob@here%00\n"
                                                                "recipient waiting\nproperty 2009 eve@there%00\nend\n");
  const std::string text = "Subject: newer\r\n\r\n";
  sys::ReplaceFile(sys::JoinPath(QueueFolder(), "0B.mail"),
                   text + "quillon mail 1\ncontent 0B.mail\nproperty 1002 ann@here%00\n" +
                       "recipient waiting\nproperty 2009 dan@here%00\nend\n" +
                       text::Format("%020I64u 00C0FFEE\n", ULONGLONG(text.size())));
  Start();
  ASSERT_TRUE(IsTold("next attempt")) << Journal();
  service_.reset();

  settings_.next_hop = "smtp://" + next_hop_.address();
  Start();
  ASSERT_TRUE(IsQueueEmpty()) << Journal();
  EXPECT_THAT(MailsOf("bob@here"), ElementsAre("Return-Path: <ann@here>\r\nSubject: old\r\n\r\ntext\r\n"));
  EXPECT_THAT(MailsOf("dan@here"), ElementsAre("Return-Path: <ann@here>\r\n" + text));
  EXPECT_THAT(MailsOf("cy@here"), IsEmpty());
  ASSERT_EQ(next_hop_.mails().size(), 1u);
  EXPECT_EQ(next_hop_.mails()[0].text, "Subject: old\r\n\r\ntext\r\n");
}

TEST_F(ServiceTest, ClientsThatMisbehaveDisturbNobody) {
  settings_.connections = 3;
  Start();
  SmtpClient silent(service_->address());
  SmtpClient half(service_->address());
  half.Ask("HELO x");
  half.Ask("MAIL FROM:<>");
  half.Ask("RCPT TO:<bob@here>");
  half.Ask("DATA");
  half.Write(std::string(1'000'000, 'x'));
  {
    SmtpClient third(service_->address());
    EXPECT_THAT(third.greeting(), StartsWith("220"));
    EXPECT_THAT(SmtpClient(service_->address()).greeting(), StartsWith("421"));
    EXPECT_THAT(third.SendMail("", {"bob@here"}, ""), StartsWith("250"));
    third.Write("x");
  }
  ASSERT_TRUE(Happens([&] { return SmtpClient(service_->address()).greeting().starts_with("220"); }));
  ASSERT_TRUE(Happens([] { return MailsOf("bob@here").size() == 1; }));
  {
    // The minutes pass while the service may still be reading.
    std::atomic<bool> is_over = false;
    const sys::Thread time([&] {
      for (; !is_over; usleep(1000)) clock_.Sleep(60'000);
    });
    EXPECT_THAT(silent.ReadAnswer(), StartsWith("421"));
    EXPECT_THAT(half.ReadAnswer(), StartsWith("421"));
    is_over = true;
  }
  EXPECT_TRUE(IsQueueEmpty());

  SmtpClient last(service_->address());
  service_->Stop();
  EXPECT_THAT(last.ReadAnswer(), testing::AnyOf("", StartsWith("421")));
  EXPECT_FALSE(sys::FileExists(sys::RunFolder() + "/submit.sock"));
}

// Its sender would bring it again. The text takes two reads, so that the stop can come between them.
TEST_F(ServiceTest, AStopAcceptsNoMailWithoutSayingSo) {
  const std::string text = "\r\n" + std::string(40'000, 'x') + "\r\n.\r\n";
  size_t confirmed = 0;
  for (int round = 0; round < 10; ++round) {
    Start();
    std::list<SmtpClient> clients;
    while (clients.size() < 16) {
      SmtpClient& client = clients.emplace_back(service_->address());
      for (const char* command : {"HELO client", "MAIL FROM:<ann@there>", "RCPT TO:<bob@here>"}) client.Ask(command);
      ASSERT_THAT(client.Ask("DATA"), StartsWith("354"));
    }
    for (SmtpClient& client : clients) client.Write(text);
    service_.reset();
    for (SmtpClient& client : clients) confirmed += client.ReadAnswer().starts_with("250");
  }
  EXPECT_EQ(TimesTold(": from ann@there"), confirmed);
}

TEST_F(ServiceTest, NoClientTakesAllPlaces) {
  settings_.relay_networks = {"127.0.0.1"};
  settings_.connections = 6;
  settings_.connections_per_client = 2;
  Start();
  std::list<SmtpClient> clients;
  const auto greeting = [&](const char* from) { return clients.emplace_back(service_->address(), from).greeting(); };
  for (int i = 0; i < 100; ++i) EXPECT_THAT(greeting("127.0.0.2"), StartsWith(i < 2 ? "220" : "421")) << i;
  EXPECT_THAT(greeting("127.0.0.3"), StartsWith("220"));
  for (int i = 0; i < 3; ++i) EXPECT_THAT(greeting("127.0.0.1"), StartsWith("220")) << i;
  EXPECT_THAT(greeting("127.0.0.3"), StartsWith("421"));
  EXPECT_THAT(SmtpClient(sys::RunFolder() + "/submit.sock").SendMail("", {"bob@here"}, ""), StartsWith("250"));

  SmtpClient& stranger = clients.front();
  stranger.Ask("HELO x");
  stranger.Ask("MAIL FROM:<ann@there>");
  for (int i = 0; i < 30; ++i) stranger.Ask("RCPT TO:<eve@there>");
  EXPECT_EQ(TimesTold("from 127.0.0.2 is refused: there are 2 from 127.0.0.2 already"), 20u);
  EXPECT_EQ(TimesTold("A mail from ann@there (127.0.0.2) to eve@there is turned away: 550 5.7.1"), 20u);
  clock_.Sleep(kMinute);
  EXPECT_TRUE(IsTold("79 more connections were refused"));
  EXPECT_TRUE(IsTold("10 more recipients"));

  clients.clear();
  EXPECT_TRUE(Happens([&] { return SmtpClient(service_->address(), "127.0.0.2").greeting().starts_with("220"); }));
}

// Others may send their mail from the same address.
TEST_F(ServiceTest, WhoeverGuessesNamesHoldsUpOnlyHimself) {
  settings_.relay_networks = {"127.0.0.1"};
  has_user_ = [](std::string_view address) { return !address.starts_with("no"); };
  Start();
  const auto answer = [&](const char* from, const std::string& name) {
    return SmtpClient(service_->address(), from).SendMail("ann@there", {name + "@here"}, "text\r\n");
  };
  for (int i = 0; i < 10; ++i) EXPECT_THAT(answer("127.0.0.2", "no" + std::to_string(i)), StartsWith("550"));
  std::atomic<bool> has_heard = false;
  const std::jthread guesser([&] {
    EXPECT_THAT(answer("127.0.0.2", "nobody"), StartsWith("550"));
    has_heard = true;
  });
  EXPECT_THAT(answer("127.0.0.2", "bob"), StartsWith("250"));
  EXPECT_THAT(answer("127.0.0.3", "nobody"), StartsWith("550"));
  EXPECT_FALSE(has_heard);
  EXPECT_TRUE(Happens([&] { return clock_.Sleep(1000), has_heard.load(); }));

  SmtpClient last(service_->address(), "127.0.0.2");
  for (const char* command : {"HELO x", "MAIL FROM:<>"}) last.Ask(command);
  last.Write("RCPT TO:<nobody@here>\r\n");
  ASSERT_TRUE(Happens([&] { return TimesTold("is turned away") == 13; }));
  service_.reset();  // no pause holds it up
}

TEST_F(ServiceTest, ClientsHaveToKeepAPace) {
  Start();
  const struct {
    bool is_in_text;
    size_t bytes;  // of each minute
    std::string answer;
  } cases[] = {{false, 1, "421"}, {true, 1000, "421"}, {true, 60'000, "250"}};
  for (const auto& c : cases) {
    SmtpClient client(service_->address());
    for (const char* command : {"HELO x", "MAIL FROM:<>", "RCPT TO:<bob@here>"}) client.Ask(command);
    if (c.is_in_text) client.Ask("DATA");
    for (int minute = 0; minute < 12; ++minute) {
      client.Write(std::string(c.bytes, 'x'));
      SmtpClient(service_->address()).Ask("NOOP");  // by then the service has had its turn at the other
      clock_.Sleep(kMinute);
    }
    if (c.answer == "250") client.Write("\r\n.\r\n");
    if (c.answer == "421") {
      ASSERT_TRUE(Happens([&] { return TimesTold("is too slow") > size_t(&c - cases); }));
    }
    // What was written to a closed connection may destroy its last answer.
    EXPECT_THAT(client.ReadAnswer(), testing::AnyOf(StartsWith(c.answer), c.answer == "421" ? "" : "-"));
  }
}

TEST_F(ServiceTest, MailThatAMailboxCannotTakeNowWaits) {
  ASSERT_TRUE(sys::ReplaceFile(smtp::AllMailboxesFolder(), "no folder"));
  Start();
  Send("ann@there", {"bob@here"});
  ASSERT_TRUE(IsTold("not yet delivered to bob@here: "));
  ASSERT_TRUE(IsTold("the next attempt is in 15 seconds"));
  sys::DeleteFile(smtp::AllMailboxesFolder());
  ASSERT_TRUE(IsQueueEmpty(kMinute)) << Journal();
  EXPECT_THAT(MailsOf("bob@here"), ElementsAre(EndsWith("\r\ntext\r\n")));
}

TEST_F(ServiceTest, AListHasNoMailboxButItsMailWaitsForTheHandler) {
  std::vector<std::string> events;  // the recipients of each
  handlers_.submission = com::Make<Handler>([&](IMailMsgProperties* mail) {
    const com::Ptr<IMailMsgRecipients> recipients = com::Ptr(mail).As<IMailMsgRecipients>();
    DWORD count = 0;
    char address[20];
    recipients->Count(&count);
    events.emplace_back();
    for (DWORD i = 0; i < count && SUCCEEDED(recipients->GetStringA(i, 0x2009, 20, address)); ++i)
      events.back().append(address).append(" ");
    return events.size() == 3 ? mail->PutDWORD(0x1014, 2) : S_OK;
  });
  Start();
  Send("ann@there", {"list@here", "bob@here"});
  ASSERT_TRUE(IsTold("not yet delivered to list@here: "));
  ASSERT_TRUE(IsTold("the next attempt is in 15 seconds"));  // a new list becomes known by then
  ASSERT_TRUE(IsQueueEmpty(kMinute)) << Journal();
  service_.reset();
  EXPECT_THAT(events, ElementsAre("list@here bob@here ", "list@here ", "list@here "));
  EXPECT_THAT(MailsOf("bob@here"), SizeIs(1));
  EXPECT_FALSE(sys::FileExists(smtp::MailboxFolder("list@here")));
}

TEST_F(ServiceTest, SlowClientsGiveWayWhenAllPlacesAreTaken) {
  settings_.connections = 2;
  Start();
  SmtpClient slow(service_->address()), quick(service_->address());
  clock_.Sleep(9'000);
  EXPECT_THAT(SmtpClient(service_->address()).greeting(), StartsWith("421"));
  clock_.Sleep(9'000);
  EXPECT_THAT(quick.SendMail("ann@there", {"bob@here"}, "text\r\n"), StartsWith("250"));
  EXPECT_THAT(slow.Ask("HELO x"), StartsWith("250"));
  EXPECT_THAT(slow.Ask("NOOP"), StartsWith("250"));
  SmtpClient next(service_->address());
  EXPECT_THAT(next.greeting(), StartsWith("220"));
  EXPECT_THAT(slow.ReadAnswer(), StartsWith("421"));
  EXPECT_THAT(SmtpClient(service_->address()).greeting(), StartsWith("421"));
  EXPECT_THAT(quick.Ask("NOOP"), StartsWith("250"));
}

TEST_F(ServiceTest, WhoeverComesAgainBeforeHeIsSlowGainsNothing) {
  settings_.connections = 1;
  Start();
  const auto gets_in = [&](const char* from, std::optional<SmtpClient>* client) {
    return client->emplace(service_->address(), from).greeting().starts_with("220");
  };
  std::optional<SmtpClient> idle, other;
  for (const char* late : {"127.0.0.3", "127.0.0.4"}) {
    ASSERT_TRUE(Happens([&] { return gets_in("127.0.0.2", &idle); }));  // once its end is noticed
    EXPECT_FALSE(gets_in(late, &other)) << late;
    clock_.Sleep(9'000);
  }
  EXPECT_TRUE(gets_in("127.0.0.5", &other));
  EXPECT_FALSE(gets_in("127.0.0.2", &idle));
}

TEST_F(ServiceTest, WhoeverHasManyConnectionsGivesWayToOneWithFewer) {
  settings_.relay_networks = {"127.0.0.9"};
  settings_.connections = 6;
  Start();
  for (const char* harmless : {"127.0.0.2", "127.0.0.3"})  // which buys no places
    SmtpClient(service_->address(), harmless).SendMail("ann@there", {"bob@here"}, "text\r\n");
  ASSERT_TRUE(IsQueueEmpty());
  std::list<SmtpClient> clients;
  const auto greeting = [&](const char* from) { return clients.emplace_back(service_->address(), from).greeting(); };
  for (const char* from : {"127.0.0.9", "127.0.0.9", "127.0.0.2", "127.0.0.2", "127.0.0.3", "127.0.0.3"})
    greeting(from);
  const struct {
    const char* from;
    const char* answer;
  } cases[] = {{"127.0.0.2", "421"}, {"127.0.0.4", "220"}, {"127.0.0.2", "421"},
               {"127.0.0.5", "220"}, {"127.0.0.6", "421"}, {"127.0.0.9", "220"}};
  for (const auto& c : cases) EXPECT_THAT(greeting(c.from), StartsWith(c.answer)) << &c - cases;
  EXPECT_EQ(TimesTold("is ended: others come first"), 3u);
}

// In mailboxes, or in the quarantine where another server has these.
TEST_F(ServiceTest, WhatAStrangerBringsInADayLeavesRoomForOthers) {
  settings_.relay_networks = {};
  const testing_support::RoomyDisk disk(60'000'000);
  const auto answer = [&](const char* from, const std::string& sender) {
    return SmtpClient(service_->address(), from).SendMail(sender, {"bob@here"}, std::string(5'000'000, 'x') + "\r\n");
  };
  Start();
  EXPECT_THAT(answer("127.0.0.2", "ann@there"), StartsWith("250"));
  ASSERT_TRUE(IsQueueEmpty());
  EXPECT_THAT(answer("127.0.0.2", "ann@there"), StartsWith("452 4.3.1"));
  EXPECT_THAT(answer("127.0.0.3", "ann@there"), StartsWith("250"));
  service_.reset();

  settings_.mail_server = "smtp://" + mail_server_.address();
  handlers_.submission = com::Make<Handler>([](IMailMsgProperties* mail) {
    char sender[20] = {};
    mail->GetStringA(smtp::kSender, sizeof sender, sender);
    return *sender == 'e' ? mail->PutDWORD(smtp::kMessageStatus, smtp::kRemoveFromQueue) : S_OK;
  });
  Start();
  for (const char* sender : {"ann@there", "ann@there", "eve@there"}) {
    EXPECT_THAT(answer("127.0.0.2", sender), StartsWith("250")) << sender;
    ASSERT_TRUE(IsQueueEmpty());
  }
  EXPECT_THAT(answer("127.0.0.2", "ann@there"), StartsWith("452 4.3.1"));
}

TEST_F(ServiceTest, SmallMailsLeaveFilesForOthers) {
  constexpr int kMost = 20;
  settings_.relay_networks = {};
  Start();
  const testing_support::RoomyDisk disk(3ull << 30, 1030);
  SmtpClient stranger(service_->address(), "127.0.0.2");
  int taken = 0;
  while (taken < kMost && stranger.SendMail("ann@there", {"bob@here"}, "text\r\n").starts_with("250")) ++taken;
  EXPECT_GT(taken, 1);
  EXPECT_LT(taken, kMost);
  EXPECT_THAT(SmtpClient(service_->address(), "127.0.0.3").SendMail("ann@there", {"bob@here"}, "text\r\n"),
              StartsWith("250"));
}

TEST_F(ServiceTest, ATextThatTricklesInGivesWayToo) {
  settings_.connections = 3;
  Start();
  SmtpClient slow(service_->address()), quick(service_->address());
  for (const char* command : {"HELO x", "MAIL FROM:<>", "RCPT TO:<bob@here>", "DATA"})
    slow.Ask(command), quick.Ask(command);
  constexpr size_t kInMemory = 100'000;  // at the most, before it is in a file
  const auto has_file_of = [](size_t size) {
    return std::ranges::any_of(testing_support::FilesIn(QueueFolder()),
                               [&](const std::string& content) { return content.size() >= size; });
  };
  for (int i = 1; i <= 3; ++i) {
    clock_.Sleep(9'000);
    slow.Write(std::string(100'000, 'x'));
    quick.Write(std::string(1'000'000, 'x'));
    ASSERT_TRUE(Happens([&] { return has_file_of(i * 1'000'000 - kInMemory); }));
  }
  SmtpClient other(service_->address()), next(service_->address());
  EXPECT_THAT(next.greeting(), StartsWith("220"));
  quick.Write("\r\n.\r\n");
  EXPECT_THAT(quick.ReadAnswer(), StartsWith("250"));
  EXPECT_THAT(slow.ReadAnswer(), StartsWith("421"));
}

TEST_F(ServiceTest, OnANearlyFullDiskOnlyTextsThatTakeLongGiveWay) {
  Start();
  SmtpClient slow(service_->address()), late(service_->address());
  const auto begin_text = [](SmtpClient& client) {
    for (const char* command : {"HELO x", "MAIL FROM:<>", "RCPT TO:<bob@here>", "DATA"}) client.Ask(command);
  };
  begin_text(slow);
  late.Ask("NOOP");  // by then the slow one's time has begun
  clock_.Sleep(11'000);
  begin_text(late);
  const testing_support::RoomyDisk disk(100'000'000);
  EXPECT_THAT(slow.ReadAnswer(), StartsWith("421"));
  late.Write(".\r\n");
  EXPECT_THAT(late.ReadAnswer(), StartsWith("250"));
}

TEST_F(ServiceTest, AClientWithoutAPlaceOfItsOwnDrivesNobodyOut) {
  settings_.relay_networks = {"127.0.0.1"};
  settings_.connections = 2;
  settings_.connections_per_client = 1;
  Start();
  SmtpClient waiting(service_->address(), "127.0.0.3");
  clock_.Sleep(11'000);
  const SmtpClient greedy(service_->address(), "127.0.0.2");
  EXPECT_THAT(SmtpClient(service_->address(), "127.0.0.2").greeting(), StartsWith("421"));
  EXPECT_THAT(waiting.Ask("NOOP"), StartsWith("250"));
}

// A provider gives a /64 to each of its customers' machines, so a /48 has many owners.
TEST_F(ServiceTest, AClientOfIPv6KeepsNoNeighbourOut) {
  if (testing_support::HasRunAsRoot()) return;
  settings_.listen = "[::]:0";
  settings_.connections_per_client = 3;
  const auto siege = [&] {
    constexpr char kNetwork[] = "ip link set lo up && ip -6 route add local 2001:db8::/32 dev lo";
    ASSERT_TRUE(unshare(CLONE_NEWNET) == 0 && std::system(kNetwork) == 0);  // for this thread and those that it starts
    Start();
    std::list<SmtpClient> clients;
    const auto greeting = [&](const char* from) { return clients.emplace_back(service_->address(), from).greeting(); };
    for (int i = 0; i < 4; ++i) EXPECT_THAT(greeting("2001:db8:1:1::1"), StartsWith(i < 3 ? "220" : "421")) << i;
    EXPECT_THAT(greeting("2001:db8:1:2::1"), StartsWith("220"));
    EXPECT_THAT(greeting("2001:db8:1:3::1"), StartsWith("220"));
    EXPECT_THAT(greeting("2001:db8:1:4::1"), StartsWith("421")) << "whoever has all of a /48 is one client";
  };
  std::jthread(siege).join();
}

TEST_F(ServiceTest, ASplitThatFailsHalfWaySendsNothingTwice) {
  settings_.next_hop = "smtp://" + next_hop_.address();
  settings_.mail_server = "smtp://" + mail_server_.address();
  std::string obstacle;
  handlers_.submission = com::Make<Handler>([&](IMailMsgProperties*) {
    if (!obstacle.empty()) return S_OK;
    const std::string mail = sys::FindFiles(QueueFolder(), "*.mail")->at(0).name;
    obstacle = QueueFolder() + "/" + mail.substr(0, mail.rfind('.')) + smtp::kRecordExtension;
    return sys::MakeFolder(obstacle) ? S_OK : E_FAIL;
  });
  Start();
  Send("ann@there", {"bob@here", "eve@there"});
  ASSERT_TRUE(IsTold("waits, for there is a problem"));
  ASSERT_TRUE(std::filesystem::remove(obstacle));
  ASSERT_TRUE(IsQueueEmpty(kMinute)) << Journal();
  EXPECT_THAT(next_hop_.mails(), SizeIs(1));
  EXPECT_THAT(mail_server_.mails(), SizeIs(1));
}

TEST_F(ServiceTest, TheCopiesOfAMailAreOneFile) {
  Start();
  Send("ann@there", {"bob@here", "cy@here", "Bob@here", "di@here", "bob@here"});
  ASSERT_TRUE(IsQueueEmpty());
  // Who is named twice is one recipient, however he is spelt.
  EXPECT_THAT(Journal(), HasSubstr("delivered to bob@here, cy@here, di@here: its mailbox\n"));
  for (const char* address : {"bob@here", "cy@here", "di@here"}) {
    EXPECT_THAT(MailsOf(address), ElementsAre(EndsWith("\r\ntext\r\n")));
    EXPECT_EQ(std::filesystem::directory_iterator(smtp::MailboxFolder(address) + "/new")->hard_link_count(), 3u);
  }
}

// And nothing of his waits here, which would keep out others who write from his address.
TEST_F(ServiceTest, AStrangerMakesAHundredMailboxesADay) {
  settings_.relay_networks = {"127.0.0.1"};
  Start();
  SmtpClient stranger(service_->address(), "127.0.0.2");
  stranger.Ask("HELO x");
  const auto count_taken = [&] {
    stranger.Ask("MAIL FROM:<ann@there>");
    int taken = 0;
    for (int i = 0; i < 110; ++i) taken += stranger.Ask("RCPT TO:<" + std::to_string(i) + "@here>").starts_with("250");
    return taken;
  };
  const auto send = [&] {
    stranger.Ask("DATA");
    EXPECT_THAT(stranger.Ask("text\r\n."), StartsWith("250"));
    EXPECT_TRUE(IsQueueEmpty()) << Journal();
  };
  EXPECT_EQ(count_taken(), 100);
  stranger.Ask("RSET");
  EXPECT_EQ(count_taken(), 100) << "the same ones";
  send();
  EXPECT_THAT(smtp::MailboxOwners(), SizeIs(100));
  EXPECT_TRUE(IsTold("switch the recipient check on"));
  EXPECT_TRUE(sys::FileExists(smtp::RefusedMailboxesFile()));
  const auto answer = [&](const char* client, const std::string& name) {
    return SmtpClient(service_->address(), client).SendMail("ann@there", {name + "@here"}, "text\r\n");
  };
  EXPECT_THAT(answer("127.0.0.2", "new"), StartsWith("451 4.2.1"));
  EXPECT_THAT(answer("127.0.0.2", "7"), StartsWith("250"));
  for (const char* client : {"127.0.0.1", "127.0.0.3"}) EXPECT_THAT(answer(client, client), StartsWith("250"));
  clock_.Sleep(24 * 60 * kMinute);
  EXPECT_EQ(count_taken(), 110);
  send();
}

TEST_F(ServiceTest, RemovesWhatKilledWritersLeftADayAgo) {
  const std::string bob = smtp::MailboxFolder("bob@here"), other = sys::InstallationFolder() + "/other";
  settings_.swept_folders = {other};
  const struct {
    std::string path;
    int hours;  // of its age
    bool stays;
  } cases[] = {
      {smtp::PickupFolder() + "/.{A}", 25, false},
      {smtp::PickupFolder() + "/.{B}", 23, true},
      {smtp::PickupFolder() + "/.notes", 25, true},
      {other + "/.{A}", 25, false},
      {other + "/mail.emx", 25, true},
      {sys::TempFolder() + "/{A}", 25, false},
      {sys::TempFolder() + "/{B}", 23, true},
      {sys::TempFolder() + "/scan-{C}/mail", 25, false},
      {sys::TempFolder() + "/plug-in/mail", 25, true},
      {bob + "/tmp/.{A}", 25, false},
      {bob + "/cur/.{A}", 25, true},
      {bob + "/.Junk/tmp/.{A}", 25, false},
      {smtp::MailboxFolder(std::string(256, 'z')) + "/tmp/.{A}", 25, false},
  };
  for (const auto& c : cases) {
    std::filesystem::create_directories(sys::FolderOf(c.path));
    ASSERT_TRUE(sys::ReplaceFile(c.path, "half a ma"));
    std::filesystem::last_write_time(c.path, std::chrono::file_clock::now() - std::chrono::hours(c.hours));
  }
  for (const char* folder : {"/scan-{C}", "/plug-in"}) {
    std::filesystem::last_write_time(sys::TempFolder() + folder,
                                     std::chrono::file_clock::now() - std::chrono::hours(25));
  }
  Start();
  ASSERT_TRUE(Happens([&] { return !sys::FileExists(std::end(cases)[-1].path); }));
  service_.reset();
  for (const auto& c : cases) EXPECT_EQ(sys::FileExists(c.path), c.stays) << c.path;
}

TEST_F(ServiceTest, BadMailDoesNotFillTheDisk) {
  const struct {
    std::string name;
    int days;  // of its age
    ULONGLONG size;
    bool stays;
  } cases[] = {{"a.0.eml", 1, 600'000'000, true},
               {"b.0.eml", 2, 400'000'000, true},
               {"c.0.eml", 3, 600'000'000, false},
               {"notes", 50, 1, true},
               {"d.0.eml", 31, 1, false}};
  std::filesystem::create_directories(smtp::BadMailFolder());
  for (const auto& c : cases) {
    const std::string path = sys::JoinPath(smtp::BadMailFolder(), c.name);
    ASSERT_TRUE(sys::ReplaceFile(path, ""));
    std::filesystem::resize_file(path, c.size);
    std::filesystem::last_write_time(path, std::chrono::file_clock::now() - std::chrono::hours(24 * c.days));
  }
  Start();
  ASSERT_TRUE(Happens([&] { return !sys::FileExists(sys::JoinPath(smtp::BadMailFolder(), "d.0.eml")); }));
  service_.reset();
  for (const auto& c : cases)
    EXPECT_EQ(sys::FileExists(sys::JoinPath(smtp::BadMailFolder(), c.name)), c.stays) << c.name;
}

TEST_F(ServiceTest, SaysWhyItCannotStart) {
  const struct {
    std::string listen;
    std::string network;
    std::string next_hop;
    const char* text;
    DWORD workers = 1;
  } cases[] = {
      {next_hop_.address(), "::1", "", "Address already in use"},
      {"mail.example.org:25", "::1", "", "no address to listen at"},
      {"127.0.0.1", "::1", "", "no address to listen at"},
      {"127.0.0.1:0", "10.0.0.0/33", "", "no network"},
      {"127.0.0.1:0", "", "", "no network"},
      {"127.0.0.1:0", "::1", "mail.example.org:25", "smtp://host:port"},
      {"127.0.0.1:0", "::1", "", "QueueWorkers cannot be 0", 0},
  };
  for (const auto& c : cases) {
    settings_.queue_workers = c.workers;
    settings_.listen = c.listen;
    settings_.relay_networks = {c.network};
    settings_.next_hop = c.next_hop;
    try {
      Start();
      ADD_FAILURE() << c.text;
    } catch (const std::runtime_error& error) {
      EXPECT_THAT(error.what(), HasSubstr(c.text));
    }
  }
}

}  // namespace
