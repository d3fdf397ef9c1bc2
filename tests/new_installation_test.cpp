// An installation as it comes, with all modules of all chains: it has nothing to complain of, and harms no mail.
#include <gmock/gmock.h>

#include <sstream>

#include "platform/smtp/mailbox.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/testing/mail_server.h"
#include "platform/testing/processes.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/convert.h"
#include "scanhost/testing/host_installation.h"
#include "tests/programs.h"

namespace {

using scanhost_testing::HostInstallation;
using suite_testing::Service;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;
using testing_support::SmtpClient;

class NewInstallationTest : public testing::Test {
 protected:
  // Port 0 lets the system choose a free port; the client asks the service for the address it got.
  NewInstallationTest() { Service::Set(u"Listen", u"127.0.0.1:0"); }
  // Runs before installation_ is destroyed, so the wait ends the use of its folder by programs
  // first.
  ~NewInstallationTest() override { WaitForLastProgram(); }

  void WaitForLastProgram() const {
    EXPECT_TRUE(HostInstallation::Within([&] { return testing_support::ProcessesOf(installation_.folder()).empty(); }));
  }

  // The mail as it arrives.
  static std::string Deliver(const Service& service, const std::string& sender, const std::string& mail) {
    // Accepted mail reaches the mailbox later, so the folder is polled. If nothing comes, the
    // result is an empty string and the caller's check fails, instead of an index out of range.
    EXPECT_THAT(SmtpClient(service.address()).SendMail(sender, {"bob@localhost"}, mail), StartsWith("250"));
    const std::string folder = sys::JoinPath(smtp::MailboxFolder("bob@localhost"), "new");
    EXPECT_TRUE(HostInstallation::Within([&] { return !testing_support::FilesIn(folder).empty(); }));
    const std::vector<std::string> mails = testing_support::TakeFiles(folder);
    return mails.empty() ? "" : mails[0];
  }

  static std::vector<std::string> LoggedErrors() {
    std::vector<std::string> errors;
    for (const std::string& log : testing_support::FilesIn(sys::LogFolder())) {
      std::istringstream lines(log);
      for (std::string line; std::getline(lines, line);) {
        if (line.find(",\"error") != line.npos) errors.push_back(line);
      }
    }
    return errors;
  }

  // The commands run in the installation's folder, so names such as key and cert mean files there.
  // Their error output is dropped, and true means exit status 0.
  bool Run(const std::string& command) const {
    return std::system(("cd '" + installation_.folder() + "' && " + command + " 2>/dev/null").c_str()) == 0;
  }
  std::string Path(const char* name) const { return sys::JoinPath(installation_.folder(), name); }

  const testing_support::TestInstallation installation_;
};

// Each module has to bring its name in m_mta.strings, and every setting that it reads.
TEST_F(NewInstallationTest, LogsNoErrors) {
  sys::RegKey config;
  config.Open(sys::RegRoot::kLocalMachine, u"SOFTWARE\\Orvel\\QL15\\Config");
  config.SetNumber(u"Debug", 1);
  testing_support::MailServer next_hop;
  Service::Set(u"NextHop", text::FromUtf8("smtp://" + next_hop.address()));
  const std::string mail =
      "Received: from pc (192.0.2.7/pc.example.org) by mx.example.org\r\n"
      "From: ann@localhost (Ann)\r\nTo: bob@localhost\r\nSubject: Lunch\r\n\r\nAt noon?\r\n";
  Service service;
  for (const char* sender : {"ann@localhost", ""}) {
    EXPECT_THAT(Deliver(service, sender, mail), HasSubstr("Subject: Lunch\r\n"));
  }
  EXPECT_THAT(SmtpClient(service.address()).SendMail("ann@localhost", {"cy@example.com"}, mail), StartsWith("250"));
  EXPECT_TRUE(HostInstallation::Within([&] { return !next_hop.mails().empty(); }));
  EXPECT_EQ(service.End(SIGINT), 0);
  // Programs still running could add lines to the logs, so these are read after the last one has
  // ended.
  WaitForLastProgram();
  // Without an info line, the check for errors would also pass on logs that hold nothing.
  EXPECT_THAT(testing_support::FilesIn(sys::LogFolder(), "mta.*"), testing::Contains(HasSubstr(",\"info")));
  EXPECT_THAT(LoggedErrors(), IsEmpty());
}

TEST_F(NewInstallationTest, BreaksNoSignature) {
  // The signature covers these bytes, not their meaning. =41 is "A" and the "=" at the line's end
  // joins "no" and "on?", so the text reads "At noon?"; a module that decoded and encoded it anew
  // would change the bytes. The folded header with its comment is as easily altered.
  ASSERT_TRUE(sys::ReplaceFile(Path("text"),
                               "Content-Type: text/plain;\r\n\tcharset=utf-8 (folded)\r\n"
                               "Content-Transfer-Encoding: quoted-printable\r\n\r\n=41t no=\r\non?\r\n"));
  // The certificate is signed with its own key, which is why the same file can serve as -CAfile
  // below.
  ASSERT_TRUE(
      Run("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=ann -keyout key -out cert &&"
          "openssl smime -sign -crlfeol -in text -signer cert -inkey key -out signed"));
  const std::string signed_part = sys::ReadWholeFile(Path("signed")).value_or("");
  const Service service;
  for (const bool is_tagged : {false, true}) {
    // "From: Ann" has no address and gets the mail tagged, which changes the subject; the signed
    // part must verify in both cases.
    const std::string from = is_tagged ? "From: Ann\r\n" : "From: ann@localhost\r\n";
    const std::string mail = Deliver(service, "ann@localhost", from + "Subject: Lunch\r\n" + signed_part);
    EXPECT_THAT(mail, HasSubstr("x-orvel-ql-message-id: "));
    EXPECT_EQ(mail.find("Subject: Lunch") == mail.npos, is_tagged) << mail;
    ASSERT_TRUE(sys::ReplaceFile(Path("arrived"), mail));
    EXPECT_TRUE(Run("openssl smime -verify -CAfile cert -in arrived -out verified")) << mail;
  }
}

}  // namespace
