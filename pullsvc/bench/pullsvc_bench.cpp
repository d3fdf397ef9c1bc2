// How fast mail leaves a provider's server: Dovecot with TLS, emptied by the service and by fetchmail, into the same
// running installation. Each time is from the start of the program until the mailbox is empty.
//
//   pullsvc_bench [real|count|size|parallel]
#include <cstdio>

#include "platform/smtp/mailbox.h"
#include "platform/testing/corpus.h"
#include "platform/testing/dovecot.h"
#include "platform/testing/measure.h"
#include "platform/testing/scripted_pop_server.h"
#include "platform/text/format.h"
#include "pullsvc/down_conf.h"
#include "tests/served_suite.h"

namespace {

using testing_support::Dovecot;
using testing_support::ScriptedPopServer;
using Mails = std::vector<std::string>;

constexpr char kRecipient[] = "bob@localhost";
// ByFetchmail fills the gaps in this order: port, password, local recipient, certificate file,
// SMTP host. A new gap needs its value at the same place there.
constexpr char kFetchmail[] =
    "poll localhost service %d protocol pop3 bad-header accept user ann password '%s' is %s here\n"
    "  fetchall no rewrite sslproto tls1.2+ sslcertck sslcertfile %s smtphost %s\n";

struct Figures {
  double milliseconds;
  long peak_kilobytes = 0;
};

// Tests the condition before the first sleep, so one that already holds costs no pause, which is
// in microseconds. After about 900 seconds without success it throws, and main ends the whole run
// with 1.
void WaitUntil(const std::function<bool()>& condition, useconds_t pause) {
  for (const time_t start = time(nullptr); !condition(); usleep(pause)) {
    if (time(nullptr) - start > 900) throw std::runtime_error("it takes too long");
  }
}

class Bench {
 public:
  Bench() {
    provider_.Trust();
    scheme_.Init();
    sys::DeleteService(scheme_.service_name());  // the benchmark starts it
    suite_.Start();
  }

  // The mails lie on the server before the program starts, so filling the mailbox is not measured.
  // Nor is the delivery: the time ends when the provider's mailbox is empty, and AwaitDelivery
  // comes after.
  Figures ByService(const Mails& mails) {
    for (const std::string& mail : mails) provider_.Put("ann", mail);
    const Figures figures =
        RunService({{Address(), "ann", Dovecot::kPassword, kRecipient}}, [&] { return provider_.IsEmpty("ann"); });
    AwaitDelivery(mails.size());
    return figures;
  }

  Figures ByFetchmail(const Mails& mails) {
    for (const std::string& mail : mails) provider_.Put("ann", mail);
    std::string smtp = suite_.service().address();
    smtp[smtp.find(':')] = '/';
    sys::ReplaceFile(
        sys::JoinPath(suite_.folder(), "fetchmailrc"),
        text::Format(kFetchmail, provider_.port(), Dovecot::kPassword, kRecipient, provider_.certificate_file(), smtp));
    const std::string command = "FETCHMAILHOME='" + suite_.folder() + "' fetchmail --silent --nosyslog";
    const double milliseconds = testing_support::Milliseconds([&] {
      if (std::system(command.c_str()) != 0) throw std::runtime_error("fetchmail has failed");
    });
    if (!provider_.IsEmpty("ann")) throw std::runtime_error("fetchmail has left mail on the server");
    AwaitDelivery(mails.size());
    return {milliseconds};
  }

  // The server takes 20 ms longer for an answer, so waiting outweighs work and the number of
  // visits at a time decides the result.
  Figures FromSlowServer(DWORD at_a_time) {
    constexpr int kMailboxes = 10, kMails = 5;
    ScriptedPopServer server([](const std::string&, testing_support::LineSocket&) {
      usleep(20'000);
      return ScriptedPopServer::kAnswerAsUsual;
    });
    std::vector<pullsvc::Mailbox> mailboxes;
    for (int i = 0; i < kMailboxes; ++i) {
      mailboxes.push_back({server.address(), "user" + std::to_string(i), "x", kRecipient});
      for (int k = 0; k < kMails; ++k) server.Put(mailboxes.back().login, suite_testing::Letter().Text());
    }
    scheme_.ServiceKey().SetNumber(u"SimDownloads", at_a_time);
    const Figures figures = RunService(mailboxes, [&] {
      return std::ranges::all_of(mailboxes, [&](const auto& mailbox) { return server.Mails(mailbox.login).empty(); });
    });
    AwaitDelivery(kMailboxes * kMails);
    return figures;
  }

 private:
  std::string Address() const { return "localhost:" + std::to_string(provider_.port()); }

  // Reads the stored configuration first, so that settings other than these two survive the
  // writing. The program starts inside the measured part, but its object is declared outside: it
  // has to outlive that part for its peak memory to be asked.
  Figures RunService(const std::vector<pullsvc::Mailbox>& mailboxes, const std::function<bool()>& is_done) {
    pullsvc::CDownConf configuration;
    configuration.ReadConfData(scheme_);
    configuration.pop_enabled = true;
    configuration.mailboxes = mailboxes;
    configuration.WriteConfData(scheme_);
    std::optional<suite_testing::Program> service;
    const double milliseconds = testing_support::Milliseconds([&] {
      service.emplace(std::vector<std::string>{"pullsvc"});
      WaitUntil(is_done, 5000);
    });
    return {milliseconds, testing_support::PeakMemory(service->id())};
  }

  // So that no measurement shares the machine with the rest of the one before.
  void AwaitDelivery(size_t count) const {
    const std::string inbox = sys::JoinPath(smtp::MailboxFolder(kRecipient), "new");
    // A folder that does not exist yet counts as empty.
    const auto arrived = [&] { return sys::FindFiles(inbox, "*").value_or(std::vector<sys::FoundFile>()).size(); };
    WaitUntil([&] { return arrived() >= count; }, 300'000);
    // Without this the next count would include these mails and end too early.
    std::filesystem::remove_all(smtp::MailboxFolder(kRecipient));
  }

  Dovecot provider_{{.certificate_name = "DNS:localhost"}};
  suite_testing::ServedSuite suite_;
  pullsvc::CScheme scheme_;
};

void RealMail(Bench& bench) {
  const Mails all = testing_support::AllCorpusMails();
  Mails mails;
  // Takes 2000 mails spread evenly over the corpus: of 6000 it is every third, of 1000 each one
  // twice. The corpus must not be empty.
  for (size_t i = 0; i < 2000; ++i) mails.push_back(all[i * all.size() / 2000]);
  const double service = bench.ByService(mails).milliseconds, peer = bench.ByFetchmail(mails).milliseconds;
  std::printf("2000 real mails: %.1f s, fetchmail %.1f s; ratio %.2f, at most 1\n", service / 1000, peer / 1000,
              service / peer);
}

void ManyMails(Bench& bench) {
  // Time per mail: 3 s for 1000 and 30 s for 10000 both give 3 ms, a ratio of 1. A cost that grows
  // with the number of mails in the mailbox raises it.
  const auto for_one = [&](size_t count) {
    return bench.ByService(Mails(count, suite_testing::Letter().Text())).milliseconds / double(count);
  };
  const double few = for_one(1000), many = for_one(10'000);
  std::printf("a small mail: %.2f ms of 1000, %.2f ms of 10000; ratio %.2f, at most 1.5\n", few, many, many / few);
}

void LargeMails(Bench& bench) {
  const auto for_a_megabyte = [&](size_t megabytes) {
    // An added line has 78 bytes, so 5 MB take about 64,100 of them; the mail exceeds the size by
    // less than one line.
    std::string mail = suite_testing::Letter().Text();
    while (mail.size() < megabytes * 1'000'000) mail.append(76, 'x').append("\r\n");
    const Figures figures = bench.ByService({mail});
    std::printf("%zu MB: %.0f ms, peak memory %ld MB\n", megabytes, figures.milliseconds,
                figures.peak_kilobytes / 1000);
    return figures.milliseconds / double(megabytes);
  };
  const double small = for_a_megabyte(5), large = for_a_megabyte(50);
  std::printf("a megabyte: %.1f ms of 5, %.1f ms of 50; ratio %.2f, at most 1.5\n", small, large, large / small);
}

void ManyMailboxes(Bench& bench) {
  // Five at a time, ten equal visits take two turns instead of ten, a ratio of 0.2; the start of
  // the program, which both times include, raises it.
  const double one = bench.FromSlowServer(1).milliseconds, five = bench.FromSlowServer(5).milliseconds;
  std::printf("ten slow mailboxes: %.0f ms one at a time, %.0f ms five; ratio %.2f, at most 0.33\n", one, five,
              five / one);
}

}  // namespace

// Without an argument all four run, otherwise the one of that name. The limits in the output are
// for the reader: a ratio above them does not change the exit code.
int main(int count, char** arguments) {
  const std::pair<std::string_view, void (*)(Bench&)> kMeasurements[] = {
      {"real", RealMail}, {"count", ManyMails}, {"size", LargeMails}, {"parallel", ManyMailboxes}};
  try {
    Bench bench;
    for (const auto& [name, measure] : kMeasurements) {
      if (count < 2 || name == arguments[1]) measure(bench);
      std::fflush(stdout);
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
