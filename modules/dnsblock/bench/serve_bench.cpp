// How many real mails ./quillon serve delivers in a second, and how long a mail that asks nothing waits behind others
// while the name server is silent. Each run begins with empty caches.
#include <cstdio>
#include <thread>

#include "modules/dnsblock/bench/reputation_bench.h"
#include "platform/smtp/mailbox.h"
#include "platform/testing/corpus.h"
#include "platform/testing/dns_server.h"
#include "platform/testing/measure.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/convert.h"
#include "tests/served_suite.h"

namespace {

constexpr size_t kClients = 4;
constexpr size_t kEvery = 10;  // of the corpus

std::string SenderOf(const std::string& mail) {
  constexpr std::string_view kField = "Return-Path: <";
  if (!mail.starts_with(kField)) return "ann@example.com";
  return mail.substr(kField.size(), mail.find_first_of(">\r") - kField.size());
}

// The name server and the perimeter are set in both cases, so runs with the modules on and off
// differ only in the statements of kAllOn.
void Configure(const suite_testing::ServedSuite& suite, const testing_support::DnsServer& names, bool is_on) {
  suite.Configure(u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(names.address()) + u"'");
  suite.Configure(
      u"UPDATE edt SET notperimetersmtp = 1");  // so that the servers of the mails' own Received lines count
  suite.Configure(u"INSERT INTO perimetersmtpservers (ip) VALUES ('127.0.0.1')");
  for (const char* statement : kAllOn) {
    if (is_on) suite.Configure(text::FromUtf8(statement));
  }
}

void Serve(const std::vector<std::string>& mails, bool is_on, DWORD delay) {
  testing_support::DnsServer names;
  names.SetNegativeTime(900);
  names.SetDelay(delay);
  suite_testing::ServedSuite suite;
  Configure(suite, names, is_on);
  suite.Start();
  // One mail goes through before the clock starts, which keeps the start of the service out of the
  // figure.
  suite.Deliver({});

  std::atomic<size_t> accepted = 0;
  const auto send = [&](size_t first) {
    testing_support::SmtpClient client(suite.service().address());
    // The clients share out every tenth mail without overlap: the first takes 0, 40, 80, the
    // second 10, 50, 90.
    for (size_t i = first * kEvery; i < mails.size(); i += kClients * kEvery) {
      accepted += client.SendMail(SenderOf(mails[i]), {"bob@localhost"}, mails[i]).starts_with("250");
    }
  };
  const std::string inbox = sys::JoinPath(smtp::MailboxFolder("bob@localhost"), "new");
  const auto delivered = [&] { return size_t(std::distance(std::filesystem::directory_iterator(inbox), {})); };
  const double time = testing_support::Milliseconds([&] {
    std::vector<std::jthread> clients;
    for (size_t i = 0; i < kClients; ++i) clients.emplace_back(send, i);
    // Clearing the vector joins the threads, so the number of accepted mails is final before the
    // wait for their delivery begins.
    clients.clear();
    // Stops as soon as every accepted mail has arrived, or after ten rounds of waiting; the
    // printed counts then show what is lacking.
    for (int i = 0; i < 10 && !suite.Within([&] { return delivered() >= accepted; });) ++i;
  });
  std::printf("serve, modules %s, name server at %u ms: %.0f mails a second (%zu of %zu delivered, %d questions)\n",
              is_on ? "on" : "off", delay, double(delivered()) * 1000 / time, delivered(), accepted.load(),
              names.questions());
  suite.Stop();
}

void WaitBehind(int others) {
  testing_support::DnsServer names;
  names.SetBelow("", {{.is_silent = true}});
  suite_testing::ServedSuite suite;
  Configure(suite, names, true);
  suite.Configure(u"UPDATE antispam2 SET checkwhitelist = 1");
  suite.Configure(u"INSERT INTO antispam2_whitelist (entry, type) VALUES ('friend@example.com', 5)");
  suite.Start();
  const suite_testing::Letter friendly = {.from = "friend@example.com"};
  // Goes ahead while the service is idle. The wait below needs the mailbox folder to exist, since
  // std::filesystem::is_empty throws for a missing path.
  suite.Deliver(friendly);
  for (int i = 0; i < others; ++i) {
    const std::string number = std::to_string(i);
    suite.Send({.from = "ann@sender" + number + ".com",
                .to = "cy@localhost",
                .fields = "Received: from x ([192.0.2." + number + "]) by y\r\n"});
  }
  const std::string inbox = sys::JoinPath(smtp::MailboxFolder(friendly.to), "new");
  const double time = testing_support::Milliseconds([&] {
    suite.Send(friendly);
    for (int i = 0; i < 10 && !suite.Within([&] { return !std::filesystem::is_empty(inbox); });) ++i;
  });
  std::printf("serve, name server silent: a mail behind %d others arrives after %.1f seconds\n", others, time / 1000);
  suite.Stop();
}

}  // namespace

void MeasureServing() {
  // Two lengths of queue show whether the delay of the friendly mail grows with the number of
  // mails that wait ahead of it.
  for (const int others : {5, 20}) WaitBehind(others);
  const std::vector<std::string> mails = testing_support::AllCorpusMails();
  for (const bool is_on : {false, true}) {
    for (const DWORD delay : {0, 20}) Serve(mails, is_on, delay);
  }
}
