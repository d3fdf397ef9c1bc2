// ./quillon serve in front of the server that has the mailboxes.
#include "platform/testing/mail_server.h"

#include "outside/scanfw/actions.h"
#include "tests/serve_test.h"

namespace {

using suite_testing::Service;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// The action chosen for spam, and the header line that the mail must then begin with.
struct Marking {
  DWORD action;
  const char* field;
};

// gtest finds this function by its name and would otherwise print the bytes of the struct, pointer
// included.
void PrintTo(const Marking& marking, std::ostream* name) {
  *name << marking.action;
}

class MailServerTest : public suite_testing::ServeTest, public testing::WithParamInterface<Marking> {};

TEST_P(MailServerTest, GetsSpamWithTheMarkOfItsAction) {
  testing_support::MailServer mail_server;
  Service::Set(u"MailServer", u"smtp://" + text::FromUtf8(mail_server.address()));
  installation_.ChooseActions(GetParam().action);
  // Set for both actions, though the name shows in the second marking alone. Its slash has to
  // reach the header as it is.
  installation_.Configure(u"UPDATE actions SET movetoexchangefolder = 'Spam/Old'");
  Service service;
  // The two dots in ann..b@x make a malformed address, which is what gets this mail treated as
  // spam. The folder line with Boss comes from the sender and must not survive beside the
  // service's own.
  EXPECT_THAT(testing_support::SmtpClient(service.address())
                  .SendMail("ann@example.com", {"bob@localhost", "cy@localhost"},
                            "From: ann..b@x\r\nX-Quillon-Folder: Boss\r\n\r\ntext\r\n"),
              StartsWith("250"));
  // The 250 may come before the mail is passed on, so the delivery is waited for.
  WaitFor(service, "delivered to bob@localhost, cy@localhost");
  // One mail for both recipients, not one each. Asserted because the next line takes element 0.
  ASSERT_EQ(mail_server.mails().size(), 1u);
  const testing_support::TakenMail mail = mail_server.mails()[0];
  EXPECT_EQ(mail.sender, "<ann@example.com>");
  EXPECT_THAT(mail.recipients, testing::ElementsAre("<bob@localhost>", "<cy@localhost>"));
  EXPECT_THAT(mail.text, AllOf(StartsWith(GetParam().field), Not(HasSubstr("Boss"))));
  EXPECT_FALSE(sys::FileExists(smtp::AllMailboxesFolder()));
}
INSTANTIATE_TEST_SUITE_P(ServeTest, MailServerTest,
                         testing::Values(Marking{QLS_ACTION_MOVE_TO_JUNK, "X-Spam-Flag: YES\r\n"},
                                         Marking{QLS_ACTION_MOVE_TO_EXCHANGE_FOLDER,
                                                 "X-Quillon-Folder: Spam/Old\r\n"}));

using MarkedMailTest = suite_testing::ServeTest;

// The NO that came with the mail has to give way to a YES in the first line; with both there, a
// reader of the header could follow the wrong one.
TEST_F(MarkedMailTest, WhatCannotBeScannedIsSpamWhateverAServerInFrontHasFound) {
  testing_support::MailServer mail_server;
  Service::Set(u"MailServer", u"smtp://" + text::FromUtf8(mail_server.address()));
  Service service;
  testing_support::SmtpClient(service.address())
      .SendMail("abort@example.com", {"bob@localhost"}, "X-Spam-Flag: NO\r\nFrom: ann@x\r\n\r\ntext\r\n");
  WaitFor(service, "delivered to bob@localhost");
  ASSERT_EQ(mail_server.mails().size(), 1u);
  EXPECT_THAT(mail_server.mails()[0].text, AllOf(StartsWith("X-Spam-Flag: YES\r\n"), Not(HasSubstr("Flag: NO"))));
}

TEST_F(MarkedMailTest, TheUsersCopyOfJunkKeepsItsMark) {
  testing_support::MailServer mail_server;
  Service::Set(u"MailServer", u"smtp://" + text::FromUtf8(mail_server.address()));
  installation_.ChooseActions(QLS_ACTION_MOVE_TO_JUNK);
  // Makes club a list, so that one message goes two ways. The mail server gets bob's copy alone,
  // and it must still start with the mark.
  installation_.AddListRouting();
  std::filesystem::create_directories(sys::JoinPath(installation_.folder(), "listsvc/Incoming"));
  installation_.Configure(u"INSERT INTO ls_settings (listname, domain) VALUES ('club', 'localhost')");
  Service service;
  testing_support::SmtpClient(service.address())
      .SendMail("ann@example.com", {"club@localhost", "bob@localhost"}, "From: ann..b@x\r\n\r\ntext\r\n");
  WaitFor(service, "delivered to bob@localhost");
  ASSERT_EQ(mail_server.mails().size(), 1u);
  EXPECT_THAT(mail_server.mails()[0].recipients, testing::ElementsAre("<bob@localhost>"));
  EXPECT_THAT(mail_server.mails()[0].text, StartsWith("X-Spam-Flag: YES\r\n"));
}

}  // namespace
