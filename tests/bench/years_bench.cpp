// What has piled up in years, and whether it holds up the mail of today: the quarantine is cleared while mail comes,
// and the service works and starts with many mails whose next server is away, then slow, and at last as fast as others.
//
//   years_bench [MAILS]   how many there are of each, 20,000 unless told
#include <time.h>

#include <cstdio>
#include <future>
#include <thread>

#include "platform/testing/mail_server.h"
#include "platform/testing/measure.h"
#include "platform/testing/occurrences.h"
#include "platform/testing/smtp_client.h"
#include "platform/text/format.h"
#include "tests/served_suite.h"

namespace {

using namespace std::chrono_literals;
using namespace suite_testing;
using testing_support::Milliseconds;

// Each sender holds one connection of its own, so this is also how many connections Fill opens at
// once.
constexpr int kSenders = 30;
// The length of one measurement in KeepMailWaiting. Its count() is used as a number of seconds, so
// a value in another unit, such as 20000ms, would make the printed rates wrong.
constexpr auto kTime = 20s;

// The processor time of all threads of a process since it began. Only the difference of two calls
// tells a load. When the clock cannot be had, time stays zero and so does the result.
double ProcessorSeconds(pid_t process) {
  clockid_t clock;
  timespec time = {};
  if (clock_getcpuclockid(process, &clock) == 0) clock_gettime(clock, &time);
  return double(time.tv_sec) + double(time.tv_nsec) / 1e9;
}

// Sends the mails one after another and gives the longest time in milliseconds, which the callers
// divide by 1,000 to print seconds.
double SlowestDelivery(const ServedSuite& suite, int mails = 10) {
  double slowest = 0;
  while (mails-- > 0) slowest = std::max(slowest, Milliseconds([&] { suite.Deliver({.client = "127.0.0.2"}); }));
  return slowest;
}

void ClearQuarantine(int mails) {
  ServedSuite suite;
  suite.Configure(u"UPDATE actions SET actionsflag = 2048 WHERE stringid = 'antispam2'");
  suite.Start();
  Letter spam = {.from = "ann..b@example.com", .body = {}};
  // 200 lines of 47 bytes make a body of 9,400 bytes.
  for (int i = 0; i < 200; ++i) spam.body += "This line stands for many others of the mail.\r\n";
  suite.Send(spam);
  constexpr char kQuarantined[] = "accepted: quarantined by";
  // The row of this mail must be there before the statement below, which copies the row with id 1.
  suite.WaitFor(kQuarantined);
  // Counts i from 2 to the number of mails and stores a copy of row 1 under each, so that 20,000
  // rows are there in all. The copies are dated 40 back, beyond the 30 that the clearing below is
  // told, while the spam sent meanwhile is new.
  suite.Connect("Quarantine/quarantine.edb")
      ->ExecuteNative(
          text::Format("WITH RECURSIVE n(i) AS (SELECT 2 UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
                       "INSERT INTO mails SELECT i, emailid, processtime - 40, pluginid, moduleid, blockreport,"
                       " messageid, sender, recipients, subject, content FROM n, mails WHERE id = 1",
                       mails));

  int sent = 0;
  double slowest = 0;
  const double time = Milliseconds([&] {
    const auto cleared = std::async([] {
      return suite_testing::SuiteDriver::Run({"quillon-quarantine", "clear", "30"});
    });
    // wait_for(0s) asks without waiting, so rounds of one spam mail and one good mail go on for as
    // long as the clearing runs.
    for (; cleared.wait_for(0s) != std::future_status::ready; ++sent) {
      suite.Send(spam);
      slowest = std::max(slowest, SlowestDelivery(suite, 1));
    }
  });
  // One more than were sent in the loop, because the first spam mail has been told in the output
  // too.
  suite.WaitFor(kQuarantined, size_t(sent) + 1);
  std::printf(
      "%d quarantined mails were cleared in %.1f s; meanwhile %d spam mails were quarantined, and a good mail "
      "took %.1f s at the most\n",
      mails, time / 1000, sent, slowest / 1000);
  suite.Stop();
}

// Returns when all mails are handed over, since the threads are joined as the vector goes. The
// vector is declared after the counter and so destroyed first, which keeps the counter alive for
// them.
void Fill(const std::string& server, int mails) {
  std::atomic<int> left = mails;
  std::vector<std::jthread> senders;
  for (int i = 0; i < kSenders; ++i) {
    senders.emplace_back([&] {
      // left-- hands each mail to one thread: with 3 mails, the threads that read 3, 2 and 1 send,
      // and those that read 0 or less end.
      testing_support::SmtpClient client(server);
      while (left-- > 0) client.SendMail("ann@localhost", {"eve@example.org"}, Letter{.from = "ann@localhost"}.Text());
    });
  }
}

void KeepMailWaiting(int mails) {
  testing_support::MailServer next_hop;
  next_hop.Set("", "");
  ServedSuite suite;
  Service::Set(u"NextHop", text::FromUtf8("smtp://" + next_hop.address()));
  const auto start = [&] { return Milliseconds([&] { suite.Start(); }) / 1000; };
  // Taken while no mail waits, as the measure for the start with a full queue; it has to come
  // before Fill.
  const double start_without = start();
  Fill(suite.service().address(), mails);
  // Measures for kTime, then prints. 2,000 mails gone in 20 s are 100 a second, and 5 processor
  // seconds are 25 % of a core. SlowestDelivery runs after both differences are taken, so its own
  // mails do not count. The process is asked for anew each time, as the service is restarted
  // between reports.
  const auto report = [&](const char* server) {
    const double before = ProcessorSeconds(suite.service().id());
    const size_t mails_before = next_hop.mails().size();
    std::this_thread::sleep_for(kTime);
    const double share = (ProcessorSeconds(suite.service().id()) - before) / double(kTime.count());
    const size_t gone = next_hop.mails().size() - mails_before;
    std::printf(
        "  their server is %s: %.0f a second leave, with %.0f %% of a core; somebody else's mail takes %.1f s "
        "at the most\n",
        server, double(gone) / double(kTime.count()), 100 * share, SlowestDelivery(suite) / 1000);
  };
  const auto tried = [&] { return testing_support::Occurrences(suite.service().Output(), "not yet delivered"); };
  while (tried() < size_t(mails)) std::this_thread::sleep_for(1s);
  std::printf("%d mails wait\n", mails);
  report("away");
  suite.Stop();
  std::printf("  the service starts in %.1f s, and without them in %.1f s\n", start(), start_without);
  report("still away after that");
  // The delay is set before the greeting of the next line, or the first mails would leave at full
  // speed.
  next_hop.Set(".", "250 OK", 500ms);
  next_hop.Set("", "220 here");
  while (next_hop.mails().empty()) std::this_thread::sleep_for(100ms);
  report("there, and takes half a second for each");
  next_hop.Set(".", "250 OK");
  // What left during the slow phase is taken off the rate: with 20,000 mails, 800 gone and 40,000
  // ms, 480 a second leave.
  const size_t gone = next_hop.mails().size();
  const double time = Milliseconds([&] {
    while (next_hop.mails().size() < size_t(mails)) std::this_thread::sleep_for(1s);
  });
  std::printf("  at last it is fast: %.0f a second leave; the service has used %ld MB of memory\n",
              double(size_t(mails) - gone) * 1000 / time, testing_support::PeakMemory(suite.service().id()) >> 10);
  suite.Stop();
}

}  // namespace

int main(int count, char** arguments) {
  const int mails = count > 1 ? std::atoi(arguments[1]) : 20'000;
  // With line buffering each result shows at once, also when the output goes to a file or a pipe.
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  ClearQuarantine(mails);
  KeepMailWaiting(mails);
}
