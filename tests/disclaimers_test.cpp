// Disclaimers in a new installation, on mail that comes by SMTP and leaves for a next hop.
#include <gmock/gmock.h>

#include "msgobjects/tnefconv/testing/read_mail.h"
#include "platform/testing/mail_server.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/convert.h"
#include "tests/served_suite.h"

namespace {

using suite_testing::Letter;
using suite_testing::Service;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;
using tnefconv_testing::DescribeMail;

// Sends a mail with text, HTML and an attachment through a server that has a disclaimer rule for
// example.org, and checks what the local mailbox and the next hop receive. The fixture writes the
// next hop and the rule before a test starts the service. Further tests cover changed rules,
// repeated delivery attempts and signed mail.
const Letter kLetter = {
    .from = "Ann <ann@example.org>",
    .to = "eve@example.com",
    .fields = "MIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=a\r\n",
    .body =
        "--a\r\nContent-Type: multipart/alternative; boundary=b\r\n\r\n"
        "--b\r\nContent-Type: text/plain; charset=us-ascii\r\n\r\nHello\r\n"
        "--b\r\nContent-Type: text/html; charset=us-ascii\r\n\r\n<body>Hello</body>\r\n--b--\r\n"
        "--a\r\nContent-Type: application/pdf; name=a.pdf\r\nContent-Transfer-Encoding: base64\r\n\r\nJVBERv8=\r\n"
        "--a--\r\n",
    .sender = "ann@example.org"};
// The placeholder becomes Ann, the name in the From header. The disclaimer follows the text in the
// plain part, stands inside the body element in the HTML part, and leaves the attachment as it
// was.
constexpr char kStamped[] =
    "mixed[alternative[plain \"Hello\r\n\r\n© Ann\r\n\r\n\", html \"<body>Hello<i>© Ann</i>"
    "<A title=\"orveldisc.example.org\" href=\"#\">  </A></body>\"], pdf a.pdf \"%PDF\xFF\"]";

class ServedDisclaimersTest : public testing::Test {
 protected:
  ServedDisclaimersTest() {
    Service::Set(u"NextHop", u"smtp://" + text::FromUtf8(next_hop_.address()));
    suite_.Configure(
        u"INSERT INTO disclaimers (object_id, text_disclaimer, html_disclaimer) "
        u"VALUES ('example.org', '© [SenderName]', '<i>© [SenderName]</i>')");
  }

  // One SMTP transaction carries both recipients, so the server must keep the stamped copy apart
  // from the plain one.
  void SendToBoth() const {
    EXPECT_THAT(testing_support::SmtpClient(suite_.service().address())
                    .SendMail("ann@example.org", {"bob@localhost", "eve@example.com"}, kLetter.Text()),
                StartsWith("250"));
  }

  // Waits for it.
  static std::string MailAt(const testing_support::MailServer& server, size_t index) {
    // A timeout is not fatal here; at() then throws instead of reading past the end.
    EXPECT_TRUE(suite_testing::ServedSuite::Within([&] { return server.mails().size() > index; }));
    return server.mails().at(index).text;
  }
  std::string Relay(const Letter& letter) const {
    // Taken before sending, so that the wait is for this mail: with one mail already there, index
    // is 1 and a second must arrive.
    const size_t index = next_hop_.mails().size();
    EXPECT_THAT(suite_.Send(letter), StartsWith("250"));
    return MailAt(next_hop_, index);
  }

  // Declared before suite_, so it is destroyed after it and outlives the service that delivers to
  // it.
  testing_support::MailServer next_hop_;
  suite_testing::ServedSuite suite_;
};

TEST_F(ServedDisclaimersTest, OnlyTheCopyThatLeavesCarriesThemAsLongAsTheRuleHolds) {
  suite_.Start();
  SendToBoth();
  EXPECT_EQ(DescribeMail(MailAt(next_hop_, 0)), kStamped);
  EXPECT_THAT(suite_.Receive("bob@localhost"), EndsWith(kLetter.body));

  Letter other = kLetter;
  // The From header still names example.org, so this shows that the rule goes by the envelope
  // sender.
  other.sender = "ann@example.net";
  EXPECT_THAT(Relay(other), EndsWith(kLetter.body));

  suite_.Configure(u"UPDATE disclaimers SET text_disclaimer = 'Changed'");
  // The running service is made to take up the changed table before the next mail is sent.
  suite_.Refresh();
  EXPECT_THAT(Relay(kLetter), HasSubstr("Hello\r\n\r\nChanged\r\n"));
  suite_.Configure(u"UPDATE disclaimers SET enabled = 0");
  suite_.Refresh();
  EXPECT_THAT(Relay(kLetter), EndsWith(kLetter.body));
}

TEST_F(ServedDisclaimersTest, ALaterAttemptChangesNothing) {
  testing_support::MailServer mail_server;
  Service::Set(u"MailServer", u"smtp://" + text::FromUtf8(mail_server.address()));
  // A 451 is a temporary failure, so both copies stay queued for another attempt.
  for (auto* server : {&next_hop_, &mail_server}) server->Set("DATA", "451 4.3.0 Later");
  suite_.Start();
  SendToBoth();
  suite_.WaitFor("not yet delivered to eve@example.com");
  suite_.WaitFor("not yet delivered to bob@localhost");
  suite_.Stop();

  for (auto* server : {&next_hop_, &mail_server}) server->Set("DATA", "354 Go on");
  suite_.Start();
  // An exact match shows that the mail was stamped once, not again at the second attempt.
  EXPECT_EQ(DescribeMail(MailAt(next_hop_, 0)), kStamped);
  EXPECT_THAT(MailAt(mail_server, 0), EndsWith(kLetter.body));
  // Ends the service before the local mail_server goes out of scope; suite_ lives on until the
  // fixture is destroyed.
  suite_.Stop();
}

TEST_F(ServedDisclaimersTest, ASignedMailStillVerifies) {
  const auto run = [&](const std::string& command) {
    return std::system(("cd '" + suite_.folder() + "' && (" + command + ") 2>/dev/null").c_str()) == 0;
  };
  // The certificate is self-signed, so it also serves as the CA file in the verification below.
  ASSERT_TRUE(
      run("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=ann -keyout key -out cert &&"
          "echo Hello | openssl smime -sign -text -crlfeol -signer cert -inkey key -out signed"));
  const std::string mail = sys::ReadWholeFile(sys::JoinPath(suite_.folder(), "signed")).value();
  suite_.Start();
  // The sender falls under the rule, yet the signature must hold, so the signed part has to leave
  // unchanged.
  EXPECT_THAT(testing_support::SmtpClient(suite_.service().address())
                  .SendMail("ann@example.org", {"eve@example.com"}, "From: ann@example.org\r\n" + mail),
              StartsWith("250"));
  ASSERT_TRUE(sys::ReplaceFile(sys::JoinPath(suite_.folder(), "arrived"), MailAt(next_hop_, 0)));
  EXPECT_TRUE(run("openssl smime -verify -CAfile cert -in arrived -out verified"));
}

}  // namespace
