// What ./quillon serve has answered with 250 arrives, whenever it or the scan host is killed: as it was sent, or as a
// finished scan left it.
#include <gmock/gmock.h>

#include <charconv>
#include <list>
#include <random>
#include <set>

#include "platform/smtp/mailbox.h"
#include "platform/system/threads.h"
#include "platform/testing/files.h"
#include "platform/testing/smtp_client.h"
#include "scanhost/testing/host_installation.h"
#include "tests/programs.h"

namespace {

using suite_testing::Service;

constexpr int kRounds = 6;
constexpr int kClients = 6;

std::string BodyOf(int number) {
  return "\r\n\r\n" + std::string(size_t(number) * 7919 % 90'000, 'x') + "\r\nend\r\n";
}

class KillTest : public testing::Test {
 protected:
  // Every other mail is changed by the filter.
  void Send(const std::string& address) {
    try {
      testing_support::SmtpClient client(address);
      for (int number = ++last_;; number = ++last_) {
        const std::string sender = number % 2 ? "ann@example.com" : "change@example.com";
        const std::string mail = "Message-ID: <" + std::to_string(number) + "@x>\r\nSubject: x" + BodyOf(number);
        if (!client.SendMail(sender, {"bob@localhost"}, mail).starts_with("250")) return;
        const std::lock_guard hold(lock_);
        accepted_.insert(number);
      }
    } catch (const std::system_error&) {
      // It was killed before it could welcome anybody.
    }
  }

  size_t CountAccepted() {
    const std::lock_guard hold(lock_);
    return accepted_.size();
  }

  bool IsQueueEmpty() const {
    return testing_support::FilesIn(sys::JoinPath(installation_.folder(), "queue"), "*.mail").empty();
  }

  const scanhost_testing::HostInstallation installation_;
  std::atomic<int> last_ = 0;
  std::mutex lock_;
  std::set<int> accepted_;
};

TEST_F(KillTest, NoAcceptedMailIsLost) {
  Service::Set(u"Listen", u"127.0.0.1:0");
  std::mt19937 random(std::random_device{}());
  for (int round = 0; round < kRounds; ++round) {
    Service service;
    std::list<sys::Thread> clients;
    for (int i = 0; i < kClients; ++i) clients.emplace_back([&] { Send(service.address()); });
    // Every other round lets mail flow first, however slow the machine is; the rest are hit while they start.
    if (round % 2)
      installation_.Within([this, before = CountAccepted()] { return CountAccepted() > before + kClients; });
    for (int i = 0; i < 4; ++i) {
      usleep(random() % 400'000);
      for (const pid_t host : installation_.Hosts()) {
        if (host != service.id()) kill(host, SIGKILL);
      }
    }
    usleep(random() % 200'000);
    service.End(SIGKILL);
  }
  ASSERT_GT(accepted_.size(), size_t(kRounds));

  Service service;
  ASSERT_TRUE(installation_.Within([this] { return IsQueueEmpty(); })) << service.Output();
  std::set<int> missing = accepted_;
  for (const std::string& mail : testing_support::FilesIn(smtp::MailboxFolder("bob@localhost") + "/new")) {
    const size_t id = mail.find("Message-ID: <");
    ASSERT_NE(id, mail.npos);
    int number = 0;
    std::from_chars(mail.data() + id + 13, mail.data() + mail.size(), number);
    EXPECT_TRUE(mail.substr(mail.find("\r\n\r\n")) == BodyOf(number)) << number;
    missing.erase(number);
  }
  EXPECT_THAT(missing, testing::IsEmpty()) << "of " << accepted_.size();
}

}  // namespace
