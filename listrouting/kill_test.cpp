// A mail whose original may go has reached the list server's folder and the pickup folder, whenever the process is
// killed, and the list server never meets half a file.
#include <gmock/gmock.h>

#include <charconv>
#include <filesystem>
#include <fstream>
#include <random>
#include <set>

#include "mta/testing/engine.h"
#include "platform/ado/open_file.h"
#include "platform/smtp/pickup.h"
#include "platform/testing/child.h"
#include "platform/testing/files.h"

namespace {

using mta_testing::TestEngine;

constexpr int kRounds = 15;
constexpr char kSubject[] = "Subject: ";

// The number alone decides the whole text, so Check can rebuild a mail and compare every byte.
// Lengths vary: number 1 has 7919 x's, number 12 has 95,028 - 90,000 = 5028. Without size_t the
// product would overflow an int in later rounds, which start as high as 14,000,000.
std::string MailOf(int number) {
  return "Message-ID: <1@example.com>\r\n" + (kSubject + std::to_string(number)) + "\r\n\r\n" +
         std::string(size_t(number) * 7919 % 90'000, 'x') + "\r\n";
}

class KillTest : public testing::Test {
 protected:
  KillTest() {
    std::filesystem::create_directories(incoming_);
    ado::OpenFile(installation_.folder() + "/config.mdb")
        ->Execute(u"INSERT INTO ls_settings (listname, domain) VALUES ('news', 'example.org')");
  }

  // Until it is killed.
  bool RouteMails(int number) const {
    const TestEngine engine({}, kSourceSubmission, {"listroute"});
    std::ofstream routed(routed_, std::ios::app);
    for (;; ++number) {
      mta_testing::TestMessage message(engine,
                                       {.text = MailOf(number), .recipients = {"news@example.org", "bob@localhost"}});
      message.Process();
      // The number is noted only once the engine may delete the original. std::endl flushes it
      // before the next mail starts, so a kill does not lose it in the stream's buffer; append
      // mode keeps the notes of earlier rounds.
      if (message.flags() & kEngineDelete) routed << number << std::endl;
    }
  }

  // As the list server does: what it sees, it takes.
  void TakeListMail() {
    for (const std::string& mail : testing_support::TakeFiles(incoming_, "*.emx")) {
      Check(mail, "x-sender:ann@example.com\r\nx-receiver:news@example.org\r\n", &listed_);
    }
  }
  static void Check(const std::string& mail, const std::string& head, std::set<int>* found) {
    const size_t subject = mail.find(kSubject);
    ASSERT_NE(subject, mail.npos) << mail.substr(0, 200);
    int number = 0;
    // Parsing stops at the "\r" after the digits. std::size counts the closing null of kSubject,
    // hence the - 1.
    std::from_chars(mail.data() + subject + std::size(kSubject) - 1, mail.data() + mail.size(), number);
    EXPECT_TRUE(mail == head + MailOf(number)) << number;
    // A set, so a mail that arrives twice is no failure.
    found->insert(number);
  }

  const mta_testing::EngineInstallation installation_;
  const std::string incoming_ = installation_.folder() + "/listsvc/Incoming";
  const std::string routed_ = installation_.folder() + "/routed";
  std::set<int> listed_;
};

TEST_F(KillTest, LosesNoMail) {
  std::mt19937 random(std::random_device{}());
  for (int round = 0; round < kRounds; ++round) {
    // Each round starts a million higher, which keeps its numbers apart from those of the rounds
    // before.
    testing_support::Child router([&] { return RouteMails(round * 1'000'000); });
    // Waits for at least one more mail, which may be one that the round before left behind. The
    // random number of further looks, 0 to 49, then moves the kill to a different moment each
    // time.
    for (const size_t before = listed_.size(); listed_.size() == before;) TakeListMail();
    for (size_t looks = random() % 50; looks > 0; --looks) TakeListMail();
    router.Kill();
  }
  // Takes what the last child handed over before it was killed.
  TakeListMail();
  std::set<int> copied;
  for (const std::string& mail : testing_support::FilesIn(smtp::PickupFolder(), "*.eml")) {
    Check(mail, "x-sender:ann@example.com\r\nx-receiver:bob@localhost\r\nx-orvel-smtp: end\r\n", &copied);
  }

  std::ifstream routed(routed_);
  size_t count = 0;
  for (int number; routed >> number; ++count) {
    // Checked in one direction only: a kill between the handing over and the note leaves a mail
    // that arrived without being noted, which is allowed.
    EXPECT_TRUE(listed_.contains(number)) << number;
    EXPECT_TRUE(copied.contains(number)) << number;
  }
  // Without a noted mail the loop above would have checked nothing.
  EXPECT_GT(count, 0u);
}

}  // namespace
