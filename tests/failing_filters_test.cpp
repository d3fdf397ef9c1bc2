// Good mail while the filters fail, through no fault of its own: none is lost, and none counts as spam. Nor does spam
// get past them.
#include <gmock/gmock.h>

#include <csignal>

#include "platform/smtp/mailbox.h"
#include "platform/system/clock.h"
#include "platform/system/file.h"
#include "platform/system/threads.h"
#include "platform/testing/files.h"
#include "platform/testing/repeat.h"
#include "platform/text/format.h"
#include "tests/served_suite.h"

namespace {

using namespace suite_testing;

// Sends mail through a running service while its scan hosts are killed or a mail cannot be parsed,
// and checks the verdicts. The constructor blocks *@example.net before the start and delivers one
// mail, so a test begins with a service at work. SendMails sends pairs of a good and a blocked
// mail, and ExpectVerdicts waits until both mailboxes hold kMails before it looks at the tags,
// since a 250 does not mean that a mail has arrived.
class FailingFiltersTest : public testing::Test {
 protected:
  FailingFiltersTest() {
    suite_.Configure(u"INSERT INTO antispam2_blacklist (entry, type) VALUES ('*@example.net', 5)");
    suite_.Start();
    suite_.Deliver({});
  }
  void KillHosts() const {
    for (const pid_t process : suite_.Hosts()) {
      // The comm file ends the name with a line break, hence the one in the comparison. A process
      // that has ended meanwhile reads as an empty name and is passed over.
      const std::string name = sys::ReadWholeFile(text::Format("/proc/%d/comm", process)).value_or("");
      if (name == "scanhost\n") kill(process, SIGKILL);
    }
  }
  void SendMails() const {
    for (size_t i = 0; i < kMails; ++i) {
      EXPECT_THAT(suite_.Send({.to = "cy@localhost"}), testing::StartsWith("250"));
      EXPECT_THAT(suite_.Send({.from = "eve@example.net", .to = "eve@localhost"}), testing::StartsWith("250"));
    }
  }
  void ExpectVerdicts() const {
    const std::string good = smtp::MailboxFolder("cy@localhost"), spam = smtp::MailboxFolder("eve@localhost");
    const auto count = [](const std::string& folder) { return testing_support::FilesIn(folder + "/new").size(); };
    EXPECT_TRUE(suite_.Within([&] { return count(good) == kMails && count(spam) == kMails; }))
        << count(good) << " good mails and " << count(spam) << " others\n"
        << suite_.service().Output();
    for (const std::string& mail : testing_support::FilesIn(good + "/new")) EXPECT_FALSE(IsTagged(mail));
    for (const std::string& mail : testing_support::FilesIn(spam + "/new")) EXPECT_TRUE(IsTagged(mail));
  }

  static constexpr size_t kMails = 10;
  ServedSuite suite_;
};

TEST_F(FailingFiltersTest, MailOutlastsSettingsThatAreLockedAsAHostStarts) {
  {
    const com::Ptr<_Connection> holder = suite_.Connect();
    holder->Execute(u"BEGIN EXCLUSIVE");
    KillHosts();
    // Leaving the block destroys the sender before the holder, so the settings stay locked for as
    // long as the thread object lives.
    const sys::Thread sender([&] { SendMails(); });
    sys::Sleep(15'000);
  }
  ExpectVerdicts();
}

TEST_F(FailingFiltersTest, MailOutlastsTheEndOfAllHosts) {
  std::atomic<bool> has_ended = false;
  const sys::Thread killer([&] {
    for (; !has_ended; sys::Sleep(200)) KillHosts();
  });
  SendMails();
  // Without this the killer would never leave its loop. The flag is declared before the thread, so
  // it outlives it.
  has_ended = true;
  ExpectVerdicts();
}

TEST_F(FailingFiltersTest, AMailThatNobodyCanReadIsTaggedJunk) {
  const std::string junk = smtp::MailboxFolder("cy@localhost") + "/.Junk/new";
  suite_.Send({.to = "cy@localhost",
               .fields = "Subject: Again\r\nContent-Type: multipart/alternative; boundary=b\r\n",
               .body = testing_support::Repeat("--b\r\n\r\n", 5'001)});
  EXPECT_TRUE(suite_.Within([&] { return !testing_support::FilesIn(junk).empty(); }));
  // The letter's own subject and the one among its fields make two Subject lines, and both have to
  // get the tag.
  EXPECT_THAT(testing_support::FilesIn(junk),
              testing::ElementsAre(testing::AllOf(testing::HasSubstr("\r\nSubject: [SPAM] - Our meeting\r\n"),
                                                  testing::HasSubstr("\r\nSubject: [SPAM] - Again\r\n"))));
}

}  // namespace
