// Mail gets into the quarantine through ./quillon serve, and out of it with ./quillon quarantine.
#include "outside/scanfw/actions.h"
#include "platform/smtp/pickup.h"
#include "tests/serve_test.h"

namespace {

using suite_testing::Program;
using suite_testing::Service;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::SizeIs;
using testing::StartsWith;

// Sends a mail with a malformed sender address through the running server, which quarantines it,
// and then lists, shows, releases and clears it with the command-line tool. The mail is full of
// control characters, plain in the body and encoded in the subject, to show where the tool
// replaces them and where it keeps each byte. Server and tool are separate programs that meet in
// the quarantine and the pickup folder of one installation, so the tool also works while no server
// runs.
constexpr char kSpam[] =
    "From: ann..b@example.com\r\nMessage-ID: <1@example.com>\r\nSubject: =?utf-8?q?gr=C3=BC=1B[2J=E2=80=AEn?=\r\n\r\n"
    "a\x1B]0;title\x07 b\rc\xC2\x9B\r\n";

class QuarantineTest : public suite_testing::ServeTest {
 protected:
  QuarantineTest() { installation_.ChooseActions(QLS_ACTION_MOVE_TO_QUARANTINE); }

  // The exit code, a blank and the output.
  static std::string Quarantine(std::vector<std::string> arguments = {}) {
    arguments.insert(arguments.begin(), "quillon-quarantine");
    Program program(arguments);
    const int result = program.End(0);
    return std::to_string(result) + " " + program.Output();
  }
  void SendSpam(const Service& service, const std::string& sender, const std::vector<std::string>& recipients) const {
    // Only output behind this point counts, or the line about an earlier mail would end the wait
    // at once.
    const size_t known = service.Output().size();
    testing_support::SmtpClient(service.address()).SendMail(sender, recipients, kSpam);
    EXPECT_TRUE(installation_.Within([&] {
      return service.Output().find("accepted: quarantined by Header Checking (", known) != std::string::npos;
    })) << service.Output();
  }
};

TEST_F(QuarantineTest, AMailIsListedShownAndDeliveredOnce) {
  EXPECT_EQ(Quarantine(), "0 The quarantine is empty.\n");
  Service service;
  SendSpam(service, "ann@example.com", {"\"x, y\"@localhost", "bob@localhost"});
  EXPECT_THAT(Quarantine(),
              ContainsRegex("\n1\t20[-0-9]+ [0-9:]+\tann@example.com\t\"x, y\"@localhost, bob@localhost\t"
                            "antispam2\tThe sender's address is not a valid e-mail address\tgrü \\[2J\uFFFDn\n$"));
  EXPECT_THAT(Quarantine({"show", "1"}), testing::EndsWith(kSpam));  // as a file
  int ends[2];
  // O_CLOEXEC keeps both ends out of the started program, which gets just the copy that becomes
  // its standard output.
  ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
  // The program has ended before anything is read, so what it writes must fit into the pipe's
  // buffer, as this short mail does.
  EXPECT_EQ(Program({"quillon-quarantine", "show", "1"}, ends[1]).End(0), 0);
  std::string shown(10'000, '\0');
  shown.resize(read(ends[0], shown.data(), shown.size()));
  // Into a pipe, each control character comes out as a replacement character, while the file above
  // got the bytes unchanged.
  EXPECT_THAT(shown, HasSubstr("\n\na\uFFFD]0;title\uFFFD b\uFFFDc\uFFFD\n"));
  for (const int end : ends) close(end);

  // Both run at once and want the same mail. One must get it and end with 0, the other must find
  // nothing and end with 1, hence the sum of 1.
  Program first({"quillon-quarantine", "release", "1"}), second({"quillon-quarantine", "release", "1"});
  EXPECT_EQ(first.End(0) + second.End(0), 1);
  EXPECT_THAT(first.Output() + second.Output(), HasSubstr("there is no mail 1"));
  EXPECT_THAT(WaitForMail("bob@localhost"), HasSubstr("\r\na\x1B]0;title"));
  // The comma within the quoted name must not split the recipient in two.
  WaitForMail("\"x, y\"@localhost");
  EXPECT_EQ(Quarantine(), "0 The quarantine is empty.\n");

  SendSpam(service, "", {"bob@localhost"});
  // The new mail does not take over the number of the released one.
  EXPECT_EQ(Quarantine({"release", "1"}), "1 quillon quarantine: there is no mail 1\n");
  EXPECT_EQ(Quarantine({"clear", "1"}), "0 Deleted mails: 0\n");
  EXPECT_EQ(Quarantine({"clear", "0"}), "0 Deleted mails: 1\n");
  EXPECT_EQ(service.End(SIGINT), 0);
  // Just the released copy: it came once in spite of two attempts, and the cleared mail did not
  // come.
  EXPECT_THAT(MailOf("bob@localhost"), SizeIs(1));
}

TEST_F(QuarantineTest, AMailStaysUntilItIsInThePickupFolder) {
  {
    Service service;
    SendSpam(service, "", {"bob@localhost"});
    EXPECT_EQ(service.End(SIGINT), 0);
  }
  std::filesystem::remove_all(smtp::PickupFolder());
  // A plain file in place of the folder makes it impossible to store a mail there. The release has
  // to fail and keep the mail.
  sys::ReplaceFile(smtp::PickupFolder(), "");
  EXPECT_THAT(Quarantine({"release", "1"}), StartsWith("1 quillon quarantine: mail 1 stays: "));
  EXPECT_THAT(Quarantine({"release", "1", "x"}), StartsWith("2 usage"));

  sys::DeleteFile(smtp::PickupFolder());
  // The number that is not there makes the exit code 1, but mail 1 behind it is still released,
  // and the folder is made anew.
  EXPECT_EQ(
      Quarantine({"release", "7", "1"}),
      "1 quillon quarantine: there is no mail 7\nMail 1 is released, and is delivered when ./quillon serve runs.\n");
  const Service service;
  WaitForMail("bob@localhost");
}

}  // namespace
