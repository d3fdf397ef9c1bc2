// Mail of the SMTP service on its way through the event handlers of a new installation and the scan host, a program of
// its own.
#include <gmock/gmock.h>

#include "platform/smtp/service/fire_events.h"
#include "platform/smtp/service/new_mail.h"
#include "platform/text/convert.h"
#include "scanhost/testing/host_installation.h"
#include "sinks/sinks.h"

namespace {

using testing::HasSubstr;

class MailEventsTest : public testing::Test {
 protected:
  // Fires the submission event on a finished mail and hands the same mail back, so a test sees on
  // it what the scan host did. The sender's address picks the treatment.
  com::Ptr<smtp::Mail> Submit(const std::string& sender) const {
    smtp::NewMail arriving(sys::TempFolder());
    arriving.Write(kText);
    const com::Ptr<smtp::Mail> mail = arriving.Finish(
        {.sender = sender, .recipients = {"bob@localhost"}, .client_address = "192.0.2.7", .helo_name = "x"});
    smtp::FireSubmissionEvent(handlers_, mail.get(), journal_);
    return mail;
  }
  static std::string ContentOf(const com::Ptr<smtp::Mail>& mail) {
    return sys::ReadWholeFile(mail->ContentPath()).value_or("");
  }

  const std::string kBody = "\r\n" + std::string(300'000, 'x') + "\r\n";
  const std::string kText =
      "From: ann@example.com\r\nSubject: hello\r\nMessage-ID: <1@example.com>\r\n"
      "Date: Sat, 26 Dec 2026 09:00:00 +0000\r\n" +
      kBody;

  // Members are built in this order: the handlers are loaded from the settings of an installation
  // that is already there, with a journal that exists.
  const scanhost_testing::HostInstallation installation_;
  // Any line in the journal fails the test, also when the scan host crashes.
  const smtp::Journal journal_ = [](std::string_view line) { ADD_FAILURE() << line; };
  const smtp::EventHandlers handlers_ =
      smtp::LoadEventHandlers(std::u16string(u"SOFTWARE\\Orvel\\QL15") + kEventBindings, journal_);
};

TEST_F(MailEventsTest, TheVerdictComesBackToTheMail) {
  ASSERT_TRUE(handlers_.submission);
  const com::Ptr<smtp::Mail> changed = Submit("change@example.com");
  const std::string content = ContentOf(changed);
  EXPECT_THAT(content.substr(0, content.find("\r\n\r\n")), HasSubstr("\r\nX-Changed: yes"));
  EXPECT_TRUE(content.ends_with(kBody));
  EXPECT_TRUE(Submit("delete@example.com")->IsRemoved());
  const com::Ptr<smtp::Mail> passed = Submit("ann@example.com");
  // Compared with == because EXPECT_EQ would print texts of over 300,000 characters on a failure.
  EXPECT_TRUE(ContentOf(passed) == kText);
  EXPECT_FALSE(passed->IsRemoved());
}

// The crash must leave the mail unchanged and not removed; the second mail shows that a scan host
// judges again afterwards.
TEST_F(MailEventsTest, AScanHostThatEndsCostsNoMail) {
  const com::Ptr<smtp::Mail> mail = Submit("crash@example.com");
  EXPECT_TRUE(ContentOf(mail) == kText);
  EXPECT_FALSE(mail->IsRemoved());
  EXPECT_TRUE(Submit("delete@example.com")->IsRemoved());
}

}  // namespace
