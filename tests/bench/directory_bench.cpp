// ./quillon serve of a new installation whose recipient check asks a directory that is far away: how many mails a
// second 24 senders get through, and how long a good mail takes while 200 connections guess addresses.
//
//   directory_bench [MILLISECONDS]   of the way to the directory and back; 50 without it
#include <cstdio>
#include <filesystem>
#include <thread>

#include "platform/ado/open_file.h"
#include "platform/smtp/mailbox.h"
#include "platform/testing/directory_server.h"
#include "platform/testing/distant_server.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/format.h"
#include "tests/programs.h"

namespace {

using testing_support::DirectoryServer;
using testing_support::SmtpClient;

constexpr int kSenders = 24, kGuessers = 200;
constexpr auto kTime = std::chrono::seconds(20);
constexpr char kMail[] = "From: ann@example.org\r\nSubject: hello\r\n\r\nHello.\r\n";

// Counts the files in the folder for new mail. While that folder doesn't exist yet, the error code
// keeps the iterator from throwing and leaves it at its end, so the count is 0.
size_t Mails(const std::string& mailbox) {
  std::error_code missing;
  return std::ranges::distance(std::filesystem::directory_iterator(smtp::MailboxFolder(mailbox) + "/new", missing));
}

// Each client has an address of its own, and sends one mail after the other. How many were accepted, and how many not.
class Clients {
 public:
  Clients(const std::string& server, int count, const char* recipient) {
    for (int i = 0; i < count; ++i) {
      const std::string own_address = text::Format("127.0.%d.%d", 1 + i / 200, 1 + i % 200);
      threads_.emplace_back([=, this](const std::stop_token& stop) {
        // The stop request is looked at between two mails, so a mail under way is still finished
        // and counted.
        for (SmtpClient client(server, own_address); !stop.stop_requested();) {
          const bool is_accepted = client.SendMail("ann@example.org", {recipient}, kMail).starts_with("250");
          ++(is_accepted ? accepted : refused);
        }
      });
    }
  }

  // Declared before the threads and so destroyed after them: a thread that ends its last mail
  // still finds its counter.
  std::atomic<int> accepted = 0, refused = 0;

 private:
  // Destroying a jthread asks it to stop and joins it, so the end of a Clients object waits for
  // the mails under way.
  std::vector<std::jthread> threads_;
};

void MeasureThroughput(const std::string& server) {
  int accepted = 0;
  // The clock covers the sending, the end of the senders and the wait until the mailbox holds as
  // many mails as were accepted.
  const double milliseconds = testing_support::Milliseconds([&] {
    {
      const Clients senders(server, kSenders, "bob@localhost");
      std::this_thread::sleep_for(kTime);
      accepted = senders.accepted;
    }
    while (Mails("bob@localhost") < size_t(accepted)) std::this_thread::sleep_for(std::chrono::milliseconds(5));
  });
  // With 2000 mails accepted in 20 s it prints 100 a second; if the last wait ends after 25 s, 80
  // of them were delivered a second.
  std::printf("%d senders: %.0f mails a second accepted, %.0f delivered\n", kSenders,
              double(accepted) / double(kTime.count()), accepted * 1000 / milliseconds);
}

void MeasureGuessing(const std::string& server) {
  const Clients guessers(server, kGuessers, "nobody@localhost");
  std::this_thread::sleep_for(std::chrono::seconds(3));
  double longest_answer = 0, longest = 0;
  for (int i = 0; i < 10; ++i) {
    // The guessers write to another mailbox and these mails go one at a time, so a changed count
    // means that this one has arrived.
    const size_t before = Mails("eve@localhost");
    double answer = 0;
    const double whole = testing_support::Milliseconds([&] {
      answer = testing_support::Milliseconds(
          [&] { SmtpClient(server).SendMail("ann@example.org", {"eve@localhost"}, kMail); });
      while (Mails("eve@localhost") == before) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    });
    longest_answer = std::max(longest_answer, answer);
    longest = std::max(longest, whole);
  }
  std::printf(
      "behind %d connections that guess: the slowest of 10 good mails was accepted after %.1f s and delivered "
      "after %.1f s; of the others %d were accepted and %d refused\n",
      kGuessers, longest_answer / 1000, longest / 1000, int(guessers.accepted), int(guessers.refused));
}

}  // namespace

int main(int count, char** arguments) {
  const testing_support::TestInstallation installation;
  const DirectoryServer directory({.entries = DirectoryServer::User("bob", "mail: bob@localhost\n") +
                                              DirectoryServer::User("eve", "mail: eve@localhost\n")});
  const testing_support::DistantServer distant(directory.port(),
                                               std::chrono::milliseconds(count > 1 ? std::atoi(arguments[1]) : 50));
  const auto configuration = ado::OpenConfiguration();
  configuration->Execute(directory.SettingsStatement() + u", enabled = 1");
  // The service is to ask the distant server, which stands before the directory, so its port
  // replaces the directory's own. These settings are written before the service starts.
  configuration->Execute(text::Format(u"UPDATE ldap_settings SET port = %d", distant.port()));
  configuration->Execute(u"UPDATE recipcheck SET enabled = 1");
  suite_testing::Service::Set(u"Listen", u"127.0.0.1:0");
  const suite_testing::Service service;
  MeasureThroughput(service.address());
  MeasureGuessing(service.address());
}
