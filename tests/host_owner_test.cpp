// A scan host runs under the account of whoever has started it, so ./quillon serve gives its mail only to its own.
#include "mta/mta.h"
#include "platform/system/named_mutex.h"
#include "scanhost/registration.h"
#include "tests/serve_test.h"

namespace {

using suite_testing::Program;
using suite_testing::Service;

constexpr char kMail[] = "From: ann@example.com\r\nTo: bob@localhost\r\n\r\ntext\r\n";

class HostOwnerTest : public suite_testing::ServeTest {
 protected:
  HostOwnerTest() { sys::ReplaceFile(file_, kMail); }

  static pid_t HostNamedIn(const std::string& mail) {
    constexpr std::string_view kField = "X-Process: ";
    const size_t at = mail.find(kField);
    if (at == mail.npos) throw std::runtime_error("not scanned: " + mail);
    return std::atoi(mail.c_str() + at + kField.size());
  }
  pid_t HostOf(const Service& service) {
    // A new recipient for each mail, so that WaitForMail cannot find an earlier one.
    const std::string recipient = text::Format("user%d@localhost", ++mails_);
    testing_support::SmtpClient(service.address()).SendMail("process@example.com", {recipient}, kMail);
    return HostNamedIn(WaitForMail(recipient));
  }
  pid_t HostOfCommand() const {
    const std::string saved = file_ + ".saved";
    Program scan({"quillon-scan", file_, "--from", "process@example.com", "--save", saved});
    EXPECT_EQ(scan.End(0), 0) << scan.Output();
    // A file that was not saved reads as empty, and HostNamedIn then throws.
    return HostNamedIn(sys::ReadWholeFile(saved).value_or(""));
  }

  // As a command does while it scans.
  static com::Ptr<IScanEngine> HoldHost() { return scanhost_testing::CreateRemote<IScanEngine>(CLSID_ScanEngine); }
  bool Ends(pid_t host) const {
    return installation_.Within([&] { return std::ranges::count(installation_.Hosts(), host) == 0; });
  }

  const std::string file_ = sys::JoinPath(installation_.folder(), "mail.eml");
  int mails_ = 0;
};

TEST_F(HostOwnerTest, OneThatRunsAtTheStartIsLeftToItsClient) {
  // Keeps the host alive between the commands, so that it still runs when the service starts.
  com::Ptr<IScanEngine> held = HoldHost();
  const pid_t stranger = HostOfCommand();
  const Service service;
  const pid_t own = HostOf(service);
  EXPECT_NE(own, stranger);
  EXPECT_EQ(HostOfCommand(), own);

  // The stranger has to go on working for its client and may end only when that lets go.
  DWORD context = 0;
  EXPECT_EQ(held->Init(scanhost_testing::Source(kSourceSubmission).get(), &context), S_OK);
  held.Reset();
  EXPECT_TRUE(Ends(stranger));
  EXPECT_EQ(HostOf(service), own);
}

TEST_F(HostOwnerTest, OneThatACommandStartsAfterADeathGetsNoMail) {
  const Service service;
  const pid_t first = HostOf(service);
  kill(first, SIGKILL);
  // While the old host still ran, HoldHost could get that one instead of starting another.
  ASSERT_TRUE(Ends(first));
  const com::Ptr<IScanEngine> held = HoldHost();
  const pid_t stranger = HostOfCommand();
  EXPECT_NE(HostOf(service), stranger);
}

TEST_F(HostOwnerTest, ACommandThatIsSuspendedWhileItStartsOneHoldsUpNoMail) {
  const com::Ptr<IScanEngine> held = HoldHost();
  const pid_t stranger = HostOfCommand();
  sys::NamedMutex starter(u"start of " + sys::GuidText(kScanHostApplication));
  // Stands for the suspended command: the lock is taken before the service starts and outlives it.
  const std::lock_guard suspended(starter);
  const Service service;
  EXPECT_NE(HostOf(service), stranger);
}

TEST_F(HostOwnerTest, OneThatACommandHasStartedAsAServiceIsStopped) {
  ASSERT_EQ(Program({"scanhost", "-Service"}).End(0), 0);
  const pid_t stranger = HostOfCommand();
  const Service service;
  EXPECT_NE(HostOf(service), stranger);
  EXPECT_TRUE(Ends(stranger));
}

}  // namespace
