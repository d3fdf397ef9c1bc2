// What was answered with 250, or lies in the pickup folder, arrives whole, whenever the service is killed.
#include <gmock/gmock.h>

#include <charconv>
#include <list>
#include <random>
#include <set>

#include "platform/com/stream.h"
#include "platform/smtp/mailbox.h"
#include "platform/smtp/pickup.h"
#include "platform/smtp/service.h"
#include "platform/system/installation.h"
#include "platform/system/threads.h"
#include "platform/testing/child.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/testing/smtp_client.h"

namespace {

constexpr int kRounds = 15;
constexpr int kClients = 4;
constexpr int kPickupFiles = 8;  // for each round; the service reads them as soon as it starts
constexpr char kSeen[] = "seen\r\n";

// Changes each mail once; a second time on the changed mail would show.
class Marker final : public com::Object<IMailTransportSubmission> {
 public:
  HRESULT OnMessageSubmission(IMailMsgProperties* message, IUnknown*, void*) override {
    DWORD size = 0, written = 0;
    message->GetContentSize(&size, nullptr);
    const HRESULT result =
        message->WriteContent(size, std::size(kSeen) - 1, &written, reinterpret_cast<const BYTE*>(kSeen), nullptr);
    return SUCCEEDED(result) ? message->Commit(nullptr) : result;
  }
};

std::string AddressFile() {
  return sys::InstallationFolder() + "/address";
}

// Runs until it is killed, or until the queue and the pickup folder are empty.
bool Serve(bool ends) {
  smtp::Service service({.listen = "127.0.0.1:0"}, {.data = {}, .submission = com::Make<Marker>(), .outbound = {}},
                        {.is_local = [](std::string_view) { return true; }, .journal = [](std::string_view) {}});
  sys::ReplaceFile(AddressFile(), service.address());
  const auto is_busy = [] {
    return !testing_support::FilesIn(smtp::PickupFolder()).empty() ||
           !testing_support::FilesIn(sys::InstallationFolder() + "/queue", "*.mail").empty();
  };
  while (!ends || is_busy()) usleep(10'000);
  return true;
}

std::string MailOf(int number) {
  return "Subject: " + std::to_string(number) + "\r\n\r\n" + std::string(size_t(number) * 7919 % 90'000, 'x') + "\r\n";
}

class KillTest : public testing::Test {
 protected:
  void Send(const std::string& address) {
    try {
      testing_support::SmtpClient client(address);
      for (int number = ++last_; client.SendMail("ann@x", {"bob@x"}, MailOf(number)).starts_with("250");) {
        Keep(number);
        number = ++last_;
      }
    } catch (const std::system_error&) {
      // It was killed before it could welcome anybody.
    }
  }
  void Submit() {
    const int number = ++last_;
    if (smtp::PutIntoPickupFolder({"ann@x", {"bob@x"}}, com::NewMemoryStream(MailOf(number)).get()) == S_OK) {
      Keep(number);
    }
  }
  void Keep(int number) {
    const std::lock_guard hold(lock_);
    accepted_.insert(number);
  }

  const testing_support::TestInstallation installation_;
  std::atomic<int> last_ = 0;
  std::mutex lock_;
  std::set<int> accepted_;
};

TEST_F(KillTest, NoAcceptedMailIsLost) {
  std::mt19937 random(std::random_device{}());
  for (int round = 0; round < kRounds; ++round) {
    for (int i = 0; i < kPickupFiles; ++i) Submit();
    testing_support::Child service([] { return Serve(false); });
    while (!sys::FileExists(AddressFile())) usleep(1000);
    const std::string address = *sys::ReadWholeFile(AddressFile());
    sys::DeleteFile(AddressFile());
    std::list<sys::Thread> clients;
    for (int i = 0; i < kClients; ++i) clients.emplace_back([&] { Send(address); });
    usleep(random() % 200'000);
    service.Kill();
  }
  ASSERT_GT(accepted_.size(), size_t(kRounds));
  ASSERT_TRUE(testing_support::Child([] { return Serve(true); }).Succeeds());

  std::set<int> missing = accepted_;
  for (const std::string& mail : testing_support::FilesIn(smtp::MailboxFolder("bob@x") + "/new")) {
    const size_t subject = mail.find("Subject: ");
    ASSERT_NE(subject, mail.npos);
    int number = 0;
    std::from_chars(mail.data() + subject + 9, mail.data() + mail.size(), number);
    EXPECT_TRUE(mail.substr(subject) == MailOf(number) + kSeen) << number;
    missing.erase(number);
  }
  EXPECT_THAT(missing, testing::IsEmpty()) << "of " << accepted_.size();
  EXPECT_EQ(testing_support::FilesIn(sys::InstallationFolder() + "/queue").size(), 1u);
}

}  // namespace
