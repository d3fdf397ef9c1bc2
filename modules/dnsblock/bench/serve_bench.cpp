// How many real mails ./quillon serve delivers in a second. Each run begins with empty caches.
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

void Serve(const std::vector<std::string>& mails, bool is_on, DWORD delay) {
  testing_support::DnsServer names;
  names.SetNegativeTime(900);
  names.SetDelay(delay);
  suite_testing::ServedSuite suite;
  suite.Configure(u"UPDATE dns_server SET use_default = 0, name = '" + text::FromUtf8(names.address()) + u"'");
  suite.Configure(
      u"UPDATE edt SET notperimetersmtp = 1");  // so that the servers of the mails' own Received lines count
  suite.Configure(u"INSERT INTO perimetersmtpservers (ip) VALUES ('127.0.0.1')");
  for (const char* statement : kAllOn) {
    if (is_on) suite.Configure(text::FromUtf8(statement));
  }
  suite.Start();
  suite.Deliver({});

  std::atomic<size_t> accepted = 0;
  const auto send = [&](size_t first) {
    testing_support::SmtpClient client(suite.service().address());
    for (size_t i = first * kEvery; i < mails.size(); i += kClients * kEvery) {
      accepted += client.SendMail(SenderOf(mails[i]), {"bob@localhost"}, mails[i]).starts_with("250");
    }
  };
  const std::string inbox = sys::JoinPath(smtp::MailboxFolder("bob@localhost"), "new");
  const auto delivered = [&] { return size_t(std::distance(std::filesystem::directory_iterator(inbox), {})); };
  const double time = testing_support::Milliseconds([&] {
    std::vector<std::jthread> clients;
    for (size_t i = 0; i < kClients; ++i) clients.emplace_back(send, i);
    clients.clear();
    for (int i = 0; i < 10 && !suite.Within([&] { return delivered() >= accepted; });) ++i;
  });
  std::printf("serve, modules %s, name server at %u ms: %.0f mails a second (%zu of %zu delivered, %d questions)\n",
              is_on ? "on" : "off", delay, double(delivered()) * 1000 / time, delivered(), accepted.load(),
              names.questions());
  suite.Stop();
}

}  // namespace

void MeasureServing() {
  const std::vector<std::string> mails = testing_support::AllCorpusMails();
  for (const bool is_on : {false, true}) {
    for (const DWORD delay : {0, 20}) Serve(mails, is_on, delay);
  }
}
