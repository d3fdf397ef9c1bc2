// What the message engine itself costs, with modules that do nothing: beside reading the mail, and as modules,
// recipients, engines and messages become more. Debug logging is off.
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <fstream>
#include <thread>

#include "mime/mimeobj/mimeobj.h"
#include "mta/testing/engine.h"
#include "platform/ado/open_file.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/path.h"
#include "platform/testing/measure.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

using testing_support::Median;

using namespace mta_testing;

// A work leaves Measure with one sample for each round, so a work of 20 runs is run 2,000 times
// but has 100 samples.
constexpr int kRounds = 100;

// By default a figure must not go above its target; with `at_least` it must not fall below it. The
// comparison uses the unrounded value, so 2.004 against a target of 2 is printed as 2.00 and still
// counts as missed.
void Print(const char* figure, double value, double target, bool at_least = false) {
  const bool is_met = at_least ? value >= target : value <= target;
  std::printf("%-60s %5.2f, target %.1f: %s\n", figure, value, target, is_met ? "met" : "MISSED");
}

// A sample is the mean of `runs` calls made in one go, which keeps the cost of reading the clock
// small beside a short work.
struct Work {
  int runs;
  std::function<void()> run;
  std::vector<double> microseconds = {};  // for each run, in each round

  double Time() const { return Median(microseconds); }
};

// The works take turns in short rounds: what else the machine does disturbs all of them alike.
void Measure(std::initializer_list<Work*> works) {
  for (int round = 0; round < kRounds; ++round) {
    for (Work* work : works) {
      const auto start = std::chrono::steady_clock::now();
      for (int i = 0; i < work->runs; ++i) work->run();
      const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
      // Dividing by `runs` makes works with different run counts comparable. The samples stay in
      // step across the works: index i is round i in each of them, which Ratio relies on.
      work->microseconds.push_back(time.count() / work->runs);
    }
  }
}

// Divides sample by sample before it takes the median, so a round in which the whole machine was
// slow still gives a fair ratio: 10 to 5 and 40 to 20 are both 2. Both works must come from the
// same call of Measure.
double Ratio(const Work& work, const Work& beside) {
  std::vector<double> ratios;
  for (size_t i = 0; i < work.microseconds.size(); ++i) ratios.push_back(work.microseconds[i] / beside.microseconds[i]);
  return Median(ratios);
}

std::vector<TestModule> Modules(int count) {
  std::vector<TestModule> modules;
  for (int i = 0; i < count; ++i) modules.push_back({.name = text::Format("module%d", i)});
  return modules;
}

// A mail of 50 KB with a text, its HTML form and an attachment. Each has an id of its own, as mails do.
std::string NextMail() {
  // Built once, at the first call; later calls pay for the new id and for copying the text.
  static const std::string rest = [] {
    std::string mail =
        "From: Ann <ann@example.com>\r\nTo: Bob <bob@localhost>\r\nSubject: =?utf-8?q?Gr=C3=BC=C3=9Fe?=\r\n"
        "Received: from mx.example.com ([192.0.2.1]) by localhost; Sat, 26 Dec 2026 09:05:00 +0000\r\n"
        "MIME-Version: 1.0\r\nContent-Type: multipart/mixed; boundary=outer\r\n\r\n"
        "--outer\r\nContent-Type: multipart/alternative; boundary=inner\r\n\r\n"
        "--inner\r\nContent-Type: text/plain; charset=utf-8\r\n\r\n";
    for (int i = 0; i < 100; ++i) mail += "Some words that people write to each other.\r\n";
    mail += "--inner\r\nContent-Type: text/html; charset=utf-8\r\nContent-Transfer-Encoding: quoted-printable\r\n\r\n";
    for (int i = 0; i < 100; ++i) mail += "<p class=3D\"text\">Some words that people write.</p>\r\n";
    mail +=
        "--inner--\r\n--outer\r\nContent-Type: application/pdf; name=a.pdf\r\n"
        "Content-Transfer-Encoding: base64\r\n\r\n";
    while (mail.size() < 50'000) mail += std::string(76, 'Q') + "\r\n";
    // The filling stops at most 77 bytes past 50,000, and the closing boundary follows. A line of
    // 76 characters is a multiple of four, so it is complete base64 by itself.
    return mail + "--outer--\r\n";
  }();
  // Atomic because MeasureSources makes mails on two threads at once.
  static std::atomic<int> number = 0;
  return text::Format("Message-ID: <%d@example.com>\r\n", ++number) + rest;
}

// Replaces the text but leaves the recipients alone, so a caller with a long list builds it once
// and not in every timed run.
void Send(const TestEngine& engine, Mail* mail) {
  engine.script().keeps_calls = false;
  mail->text = NextMail();
  TestMessage message(engine, *mail);
  com::Check(message.Process());
}
void Send(const TestEngine& engine) {
  Mail mail = {.text = "", .recipients = {"a@localhost", "b@localhost", "c@localhost"}};
  Send(engine, &mail);
}

void MeasureOwnCost() {
  DWORD context = 0;
  com::Check(InitW(nullptr, &context));
  const TestEngine engine(Modules(10));
  // The baseline makes its mail with NextMail as well, so that cost is on both sides. A target of
  // 2 lets the engine with its ten modules take as long again as reading the mail.
  Work reading = {20, [&] {
                    const com::Ptr<IStream> stream = com::NewMemoryStream(NextMail());
                    com::Ptr<IMimeMessage> message;
                    com::Check(CreateMimeMessage(context, message.Out()));
                    com::Check(message->Load(stream.get()));
                  }};
  Work all = {20, [&] { Send(engine); }};
  Measure({&reading, &all});
  std::printf("A mail: %.0f microseconds to read it, %.0f through the engine\n", reading.Time(), all.Time());
  Print("A message through 10 modules, to reading its mail", Ratio(all, reading), 2);
}

void MeasureModules() {
  const TestEngine small(Modules(8), kSourceSubmission), large(Modules(64), kSourceOutbound);
  Work few = {20, [&] { Send(small); }}, many = {20, [&] { Send(large); }};
  Measure({&few, &many});
  std::printf("A mail: %.0f microseconds through 8 modules, %.0f through 64\n", few.Time(), many.Time());
  // There are eight times as many modules, so a cost that lies wholly in the modules gives 8 / 8 =
  // 1. A fixed cost for each message pulls the figure down: 800 microseconds and 4,800 give 6 / 8
  // = 0.75.
  Print("64 modules to 8, for each module", Ratio(many, few) / 8, 1);
}

void MeasureRecipients() {
  const TestEngine engine(Modules(1));
  const auto work = [&](size_t count) {
    Mail mail = {.text = "", .recipients = {}};
    for (size_t i = 0; i < count; ++i) {
      // The remainder keeps the domains within domain0 to domain999, the ones that AddLocalDomains
      // has put into the database.
      mail.recipients.push_back(text::Format("user%I64u@domain%I64u.example.com", i, i % 1000));
    }
    // Gives 2,000 runs for one recipient, 20 for 100, and for 10,000 the quotient 0 is raised to
    // 1. The lambda owns its copy of the mail and is mutable because Send writes the text into it.
    return Work{int(std::max<size_t>(2'000 / count, 1)), [&engine, mail]() mutable { Send(engine, &mail); }};
  };
  Work one = work(1), few = work(100), many = work(10'000);
  Measure({&one, &few, &many});
  // Taking away the mail with one recipient leaves the cost of the other 99: 248 microseconds less
  // 50 is 198, or 2 for each.
  const double of_few = (few.Time() - one.Time()) / 99;
  const double of_many = (many.Time() - one.Time()) / 9'999;
  std::printf("A recipient: %.2f microseconds of 100, %.2f of 10,000\n", of_few, of_many);
  Print("A recipient of 10,000 to one of 100", of_many / of_few, 1.5);
}

void MeasureSources() {
  const TestEngine first(Modules(10), kSourceSubmission), second(Modules(10), kSourceOutbound);
  const auto send = [](const TestEngine& engine) {
    for (int i = 0; i < 2'000; ++i) Send(engine);
  };
  Work one = {1, [&] { send(first); }};
  Work two = {1, [&] {
                // The second thread is joined inside the timed run, so the time is that of the
                // slower engine.
                std::thread other([&] { send(second); });
                send(first);
                other.join();
              }};
  Measure({&one, &two});
  // `two` handles 4,000 messages and `one` 2,000, hence the factor 2. If `one` takes 1 second and
  // `two` 1.25, the ratio is 0.8 and the throughput 1.6 times as high.
  Print("Messages through two engines to those through one", 2 * Ratio(one, two), 1.6, true);
}

size_t MemoryPages() {
  size_t all = 0, resident = 0;
  // The second number in statm is the resident memory in pages; the first is read just to get past
  // it. Both stay 0 if the file can't be read.
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident;
}

void MeasureMemory() {
  const TestEngine engine(Modules(10));
  size_t early = 0;
  for (int i = 1; i <= 100'000; ++i) {
    Send(engine);
    // The first 1,000 messages are a warm-up, so what is allocated once and kept doesn't count as
    // growth.
    if (i == 1'000) early = MemoryPages();
  }
  const long page = sysconf(_SC_PAGESIZE);
  // Converted before subtracting, because the memory may also have shrunk and an unsigned
  // difference would wrap around.
  const double grown = double(MemoryPages()) - double(early);
  std::printf("Memory: %.1f MB after 1,000 messages\n", double(early) * double(page) / 1e6);
  Print("MB more after 100,000", grown * double(page) / 1e6, 0.5);
}

// Adds the 1,000 names from domain0 to domain999, as the recursion stops once i is 999. main calls
// it before the first engine is built.
void AddLocalDomains(const std::string& folder) {
  const auto connection = ado::OpenFile(sys::JoinPath(folder, "config.mdb"));
  connection->Execute(
      u"WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 999) "
      u"INSERT INTO DOMAIN_LIST (entry) SELECT 'domain' || i || '.example.com' FROM n");
  connection->Close();
}

}  // namespace

// A missed target is printed and doesn't change the exit code.
int main() {
  const EngineInstallation installation;
  AddLocalDomains(installation.folder());
  MeasureOwnCost();
  MeasureModules();
  MeasureRecipients();
  MeasureSources();
  MeasureMemory();
}
