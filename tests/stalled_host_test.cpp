// A scan host that doesn't answer holds up neither the mail nor the end of ./quillon serve.
#include "platform/system/threads.h"
#include "tests/serve_test.h"

namespace {

using suite_testing::Service;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testing_support::SmtpClient;

// Brings the scan host to a halt in several ways while mail comes in, and checks that the server
// replaces it, delivers the other mails scanned and can still end. All mails have the same text;
// the sender's address decides what the scan does with one, such as changing it, waiting or
// crashing. A test freezes the host with a signal, lets its time run out by lowering the limit for
// a moment, and then looks into the mailboxes and the server's output.
constexpr char kMail[] = "From: ann@example.com\r\nMessage-ID: <1@example.com>\r\n\r\ntext\r\n";
// Begins with a line break, so it matches only a whole header line, the mark that a mail went
// through the scan.
constexpr char kScanned[] = "\r\nX-Changed: yes\r\n";

class StalledHostTest : public suite_testing::ServeTest {
 protected:
  // A process can vanish between the listing and the look at its link. With an error code this
  // gives an empty name, which drops it from the list, where the other overload would throw.
  // Returns 0 if no host is left.
  pid_t HostOf(const Service& service) const {
    std::vector<pid_t> hosts = installation_.Hosts();
    std::erase_if(hosts, [&](pid_t process) {
      std::error_code gone;
      return process == service.id() ||
             std::filesystem::read_symlink(text::Format("/proc/%d/exe", process), gone).filename() != "scanhost";
    });
    return hosts.empty() ? 0 : hosts[0];
  }
  static size_t JunkOf(const std::string& address) {
    return testing_support::FilesIn(sys::JoinPath(smtp::MailboxFolder(address), ".Junk/new")).size();
  }
  void Freeze(const Service& service) const {
    const pid_t host = HostOf(service);
    // Needed before kill(): a process number of 0 would stop the whole process group of the test.
    ASSERT_NE(host, 0);
    kill(host, SIGSTOP);
    // In this file the state follows the name in parentheses, and T means stopped. A thread that
    // cannot be read counts as not stopped.
    const auto is_stopped = [](const std::filesystem::path& thread) {
      return sys::ReadWholeFile(thread / "stat").value_or("").find(") T ") != std::string::npos;
    };
    // kill() returns before the signal has reached all threads, and one still running could finish
    // a scan.
    EXPECT_TRUE(installation_.Within([&] {
      return std::all_of(std::filesystem::directory_iterator(text::Format("/proc/%d/task", host)), {}, is_stopped);
    }));
  }

  // The limit is short only for the host that stalls: on a busy machine a healthy one may be slow.
  void LetTimeRunOut(const Service& service) const {
    sys::RegKey config;
    config.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
    // Only output after this point counts. A test may call this twice, and the second call must
    // not be content with the message about the first host.
    const size_t known = service.Output().size();
    config.SetNumber(u"ScanTimeLimit", 1);
    EXPECT_TRUE(installation_.Within([&] {
      return service.Output().find("has finished no scan for 1 s and is ended", known) != std::string::npos;
    })) << service.Output();
    config.SetNumber(u"ScanTimeLimit", 180);
  }
};

TEST_F(StalledHostTest, AFrozenHostIsReplaced) {
  Service service;
  Freeze(service);
  // Sent from a thread of its own, since the reply may not come before the host has been replaced,
  // and that is brought about below.
  const sys::Thread client([&] {
    EXPECT_THAT(SmtpClient(service.address()).SendMail("change@example.com", {"bob@localhost"}, kMail),
                StartsWith("250"));
  });
  LetTimeRunOut(service);
  EXPECT_THAT(WaitForMail("bob@localhost"), HasSubstr(kScanned));
  EXPECT_THAT(service.Output(), Not(HasSubstr("not scanned")));
}

TEST_F(StalledHostTest, OnlyThePoisonousMailWaits) {
  constexpr const char* kOthers[] = {"a@localhost", "b@localhost", "c@localhost", "d@localhost", "e@localhost"};
  sys::RegKey events;
  events.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Smtp\\Events");
  // Taken away before the server starts. The mails below are then sent on the test's own thread
  // while the first scan is still held up.
  events.DeleteValue(u"smtpinbounddata");
  Service service;
  SmtpClient client(service.address());
  client.SendMail("wait@example.com", {"bob@localhost"}, kMail);
  // The waiting mail has to be in the host before the others follow, or it would not be the one at
  // work when the host is frozen.
  installation_.WaitForScan();
  for (const char* other : kOthers) client.SendMail("change@example.com", {other}, kMail);

  // The scan's file tells when the mail is in the second host.
  Freeze(service);
  // Clears the sign left by the first host, which is frozen and cannot use it. The next
  // WaitForScan() thus sees the second host at work on the same mail.
  installation_.LetScanEnd();
  LetTimeRunOut(service);
  installation_.WaitForScan();
  // The mail costs a second host its life, and only then do the filters give up on it for now.
  LetTimeRunOut(service);

  for (const char* other : kOthers) EXPECT_THAT(WaitForMail(other), HasSubstr(kScanned)) << other;
  WaitFor(service, "the filters cannot judge it now: the scan host ended while it was at work");
  installation_.LetScanEnd();  // the file is still that of the ended host
  // A third scan of the same mail begins. This one is allowed to finish, and the mail is delivered
  // at last.
  installation_.WaitForScan();
  installation_.LetScanEnd();
  WaitForMail("bob@localhost");
}

// While one is being accepted, others have been.
TEST_F(StalledHostTest, MailsThatEndEveryHostTakeNoOtherAlong) {
  constexpr size_t kMails = 12;
  Service service;
  // A new client for each mail, so each comes over its own connection.
  const auto send = [&](const char* sender, const char* recipient, size_t count) {
    for (size_t i = 0; i < count; ++i) {
      EXPECT_THAT(SmtpClient(service.address()).SendMail(sender, {recipient}, kMail), StartsWith("250"));
    }
  };
  {
    const sys::Thread first([&] { send("crash@example.com", "eve@localhost", 2); });
    const sys::Thread second([&] { send("abort@example.com", "eve@localhost", 2); });
    const sys::Thread good([&] { send("change@example.com", "bob@localhost", kMails / 2); });
    send("change@example.com", "bob@localhost", kMails / 2);
  }
  // The 12 mails come from two senders at once, 6 from each, and all have to arrive although hosts
  // keep dying around them.
  EXPECT_TRUE(installation_.Within([&] { return MailOf("bob@localhost").size() == kMails; }));
  EXPECT_THAT(MailOf("bob@localhost"), testing::Each(HasSubstr(kScanned)));
  // Whoever has ended his host without a crash may have been killed with it, and comes again.
  EXPECT_TRUE(installation_.Within([&] { return JunkOf("eve@localhost") == 2; }));
  EXPECT_THAT(testing_support::FilesIn(smtp::MailboxFolder("eve@localhost") + "/.Junk/new"),
              testing::Each(HasSubstr("Subject: [SPAM] - ")));
  // None of the four mails that bring a host down may reach the inbox.
  EXPECT_THAT(MailOf("eve@localhost"), testing::IsEmpty());
}

TEST_F(StalledHostTest, AMailThatTakesTooMuchTimeIsScannedApart) {
  Service service;
  SmtpClient client(service.address());
  client.SendMail("costly@example.com", {"eve@localhost"}, kMail);
  // These follow while the costly mail is still being scanned, and must not wait for it to finish.
  for (int i = 0; i < 5; ++i) client.SendMail("change@example.com", {"bob@localhost"}, kMail);
  EXPECT_TRUE(installation_.Within([&] { return MailOf("bob@localhost").size() == 5; }));
  EXPECT_THAT(MailOf("bob@localhost"), testing::Each(HasSubstr(kScanned)));
  WaitForMail("eve@localhost");
  EXPECT_THAT(service.Output(), Not(HasSubstr("not scanned after")));
}

TEST_F(StalledHostTest, CtrlCEndsTheServiceAndTheHost) {
  Service service;
  // A frozen host cannot react to a request to end, so the server has to do without its help.
  Freeze(service);
  EXPECT_EQ(service.End(SIGINT), 0);
  EXPECT_THAT(service.Output(), HasSubstr("The scan host is ended."));
}

}  // namespace
