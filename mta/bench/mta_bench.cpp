// What the message engine itself costs, with modules that do nothing: beside reading the mail, and as modules,
// recipients, engines and messages become more. Debug logging is off.
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <fstream>
#include <thread>

#include "mime/mimeobj/mimeobj.h"
#include "mta/testing/engine.h"
#include "platform/ado/ado.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

using namespace mta_testing;

constexpr int kRounds = 7;

void Print(const char* figure, double value, double target, bool at_least = false) {
  const bool is_met = at_least ? value >= target : value <= target;
  std::printf("%-60s %5.2f, target %.1f: %s\n", figure, value, target, is_met ? "met" : "MISSED");
}

// Microseconds for each run of the work, the best of several rounds.
template <class Work>
double Measure(int runs, const Work& work) {
  double best = 1e12;
  for (int round = 0; round < kRounds; ++round) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < runs; ++i) work();
    best = std::min(best, std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count());
  }
  return best / runs;
}

std::vector<TestModule> Modules(int count) {
  std::vector<TestModule> modules;
  for (int i = 0; i < count; ++i) modules.push_back({.name = text::Format("module%d", i)});
  return modules;
}

// A mail of 50 KB with a text, its HTML form and an attachment. Each has an id of its own, as mails do.
std::string NextMail() {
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
    return mail + "--outer--\r\n";
  }();
  static std::atomic<int> number = 0;
  return text::Format("Message-ID: <%d@example.com>\r\n", ++number) + rest;
}

void Send(const TestEngine& engine,
          const std::vector<std::string>& recipients = {"a@localhost", "b@localhost", "c@localhost"}) {
  TestMessage message(engine, {.text = NextMail(), .recipients = recipients});
  com::Check(message.Process());
  engine.script().calls.clear();
}

void MeasureOwnCost() {
  DWORD context = 0;
  com::Check(InitW(nullptr, &context));
  const double reading = Measure(500, [&] {
    const com::Ptr<IStream> stream = com::NewMemoryStream(NextMail());
    com::Ptr<IMimeMessage> message;
    com::Check(CreateMimeMessage(context, message.Out()));
    com::Check(message->Load(stream.get()));
  });
  const TestEngine engine(Modules(10));
  const double all = Measure(500, [&] { Send(engine); });
  std::printf("A mail: %.0f microseconds to read it, %.0f through the engine\n", reading, all);
  Print("A message through 10 modules, to reading its mail", all / reading, 2);
}

void MeasureModules() {
  double few = 0;
  for (const int count : {0, 8, 16, 32, 64}) {
    const TestEngine engine(Modules(std::max(count, 1)));
    const double cost = Measure(300, [&] { Send(engine); });
    std::printf("%d modules: %.0f microseconds\n", std::max(count, 1), cost);
    if (count == 8) few = cost;
    if (count == 64) Print("64 modules to 8, for each module", cost / few / 8, 1);
  }
}

void MeasureRecipients() {
  const TestEngine engine(Modules(1));
  const auto cost = [&](size_t count) {
    std::vector<std::string> recipients;
    for (size_t i = 0; i < count; ++i) {
      recipients.push_back(text::Format("user%I64u@domain%I64u.example.com", i, i % 1000));
    }
    return Measure(int(50'000 / count), [&] { Send(engine, recipients); });
  };
  const double none = cost(1);
  const double few = (cost(100) - none) / 100, many = (cost(10'000) - none) / 10'000;
  std::printf("A recipient: %.2f microseconds of 100, %.2f of 10,000\n", few, many);
  Print("A recipient of 10,000 to one of 100", many / few, 1.5);
}

void MeasureSources() {
  const TestEngine first(Modules(10), kSourceSubmission), second(Modules(10), kSourceOutbound);
  constexpr int kMessages = 2'000;
  const double one = Measure(1, [&] {
    for (int i = 0; i < kMessages; ++i) Send(first);
  });
  const double two = Measure(1, [&] {
    std::thread other([&] {
      for (int i = 0; i < kMessages; ++i) Send(second);
    });
    for (int i = 0; i < kMessages; ++i) Send(first);
    other.join();
  });
  Print("Messages through two engines to those through one", 2 * one / two, 1.6, true);
}

size_t MemoryPages() {
  size_t all = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> all >> resident;
  return resident;
}

void MeasureMemory() {
  const TestEngine engine(Modules(10));
  size_t early = 0;
  for (int i = 1; i <= 100'000; ++i) {
    Send(engine);
    if (i == 1'000) early = MemoryPages();
  }
  const long page = sysconf(_SC_PAGESIZE);
  const double grown = double(MemoryPages()) - double(early);
  std::printf("Memory: %.1f MB after 1,000 messages\n", double(early) * double(page) / 1e6);
  Print("MB more after 100,000", grown * double(page) / 1e6, 0.5);
}

void AddLocalDomains(const std::string& folder) {
  const auto connection = ado::NewConnection();
  connection->Open(u"Data Source=" + text::FromUtf8(sys::JoinPath(folder, "config.mdb")));
  connection->Execute(
      u"WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 999) "
      u"INSERT INTO DOMAIN_LIST (entry) SELECT 'domain' || i || '.example.com' FROM n");
  connection->Close();
}

}  // namespace

int main() {
  const EngineInstallation installation;
  AddLocalDomains(installation.folder());
  MeasureOwnCost();
  MeasureModules();
  MeasureRecipients();
  MeasureSources();
  MeasureMemory();
}
