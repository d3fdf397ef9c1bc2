// The whole suite, with everything switched on, over a longer time. It ends with 0 when all was well.
//
//   day_bench [SECONDS [MAILS_A_SECOND]]   600 and 20: steady load, refreshes, updates, and in the end kill -9
//   day_bench corpus                       each mail of the corpus once, for the builds with a sanitizer
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/prctl.h>

#include <random>
#include <sstream>
#include <thread>

#include "common/blocklist/testing/records.h"
#include "outside/spamcore/testing/training.h"
#include "platform/smtp/pickup.h"
#include "platform/testing/corpus.h"
#include "platform/testing/files.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "tasks/testing/training_folders.h"
#include "tests/bench/day_mail.h"
#include "tests/bench/day_records.h"
#include "tests/bench/fickle_provider.h"
#include "tests/bench/process_watch.h"

namespace {

using namespace std::chrono_literals;
using namespace suite_testing;
using Clock = std::chrono::steady_clock;

constexpr int kClients = 4;
constexpr char kServe[] = "quillon-serve";
constexpr size_t kRealMails = 101;  // of the corpus, in the steady load
constexpr size_t kBigMail = 5'000'000;
constexpr int kShortestWatch = 45;  // seconds. What a burst has needed, such as connections, is kept for ten of them.

// Services have no output. In a build with a sanitizer, those started from now on report into files.
void CatchSanitizerReports() {
  for (const char* name : {"ASAN_OPTIONS", "UBSAN_OPTIONS", "TSAN_OPTIONS"}) {
    const char* const given = std::getenv(name);
    setenv(name, text::Format("%s:log_path=%s/sanitizer", given ? given : "", sys::LogFolder()).c_str(), 1);
  }
}

bool HasNoSanitizerReport() {
  const std::vector<std::string> reports = testing_support::FilesIn(sys::LogFolder(), "sanitizer.*");
  for (const std::string& report : reports) std::puts(report.c_str());
  return reports.empty();
}

class Day : public WholeSuite {
 public:
  Day();

  bool SendCorpus();
  bool Live(int seconds, int rate);

 private:
  enum Victims { kNone, kAllButServe, kAll };

  void StartServe();
  void SendBurst(const std::vector<std::string>& mails);
  void Pass(int seconds, Victims victims, ProcessWatch* watch = nullptr);
  void DoChores();
  void KillOne(Victims victims);
  void ReleaseQuarantine();
  bool Drain();
  bool IsHealthy() const;
  bool End();

  // Its exit code does not matter: the service that it asks may just have been killed.
  static void Try(std::vector<std::string> command) { Program(std::move(command)).End(0); }

  const testing_support::ReservedPort port_;
  const std::string address_ = "127.0.0.1:" + std::to_string(port_.number());
  DayMail mail_{this, address_};
  FickleProvider fickle_provider_;
  DayRecords records_{*this};
  std::optional<Program> serve_;  // unlike a Service, it leaves the other services running when it goes
  std::string output_;            // of its forerunners
  int second_ = 0;
  DWORD revision_ = 100;
  std::map<std::string, int> kills_;
  std::mt19937 random_{std::random_device{}()};
};

// The name server knows no real sender, so the header checks would spare the filters behind them all real mail.
Day::Day() {
  Key(u"Engines\\Inbound").SetText(u"hdrcheck", u"800;hdrcheck.dll");
  Key(u"Engines\\ENGCFG").SetNumber(u"RefreshPeriod", 500);
  Key(u"Greylisting").SetNumber(u"BlockPeriod", 1);
  Service::Set(u"Listen", text::FromUtf8(address_));
  for (const char* user : FickleProvider::kUsers) FetchFrom(fickle_provider_.address(), user);
  CatchSanitizerReports();
  StartServe();
  WaitForServices();
}

void Day::StartServe() {
  if (serve_) {
    serve_->End(SIGKILL);
    output_ += serve_->Output();
  }
  serve_.emplace(std::vector<std::string>{kServe});
  EXPECT_TRUE(ServedSuite::Within([&] { return serve_->Output().find("Ctrl-C ends") != std::string::npos; }))
      << serve_->Output();
}

bool Day::SendCorpus() {
  const std::vector<std::string> corpus = testing_support::AllCorpusMails();
  std::atomic<size_t> next = 0;
  std::vector<std::jthread> clients;
  for (int i = 0; i < kClients; ++i) {
    clients.emplace_back([&] {
      for (size_t at; (at = next++) < corpus.size();) {
        mail_.SendInbound(corpus[at]);
        if (at % 10 == 0) mail_.SendOutbound(corpus[at]);
      }
    });
  }
  clients.clear();
  const bool is_drained = Drain();
  const bool has_ended = End();
  return IsHealthy() && has_ended && is_drained && mail_.WasAllAccepted();
}

// A process that is killed cannot show a leak, so the kills come last; and at first they spare the SMTP service, which
// must not grow by them.
bool Day::Live(int seconds, int rate) {
  const std::vector<std::string> corpus = testing_support::AllCorpusMails();
  std::vector<std::string> real_mails;
  for (size_t i = 0; i < kRealMails; ++i) real_mails.push_back(corpus[i * corpus.size() / kRealMails]);
  std::vector<std::jthread> clients;
  for (int i = 0; i < kClients; ++i) {
    clients.emplace_back([&](std::stop_token stop) {
      for (auto due = Clock::now(); !stop.stop_requested(); std::this_thread::sleep_until(due)) {
        mail_.SendNextOfTheDay(real_mails);
        due += 1'000'000us * kClients / rate;
      }
    });
  }
  ProcessWatch calm, bereaved;
  SendBurst(real_mails);
  records_.BeginTroubles(1s * seconds);
  Pass(seconds * 25 / 100, kNone);
  Pass(std::max(seconds * 35 / 100, kShortestWatch), kNone, &calm);
  std::puts("Once warm:");
  bool is_well = calm.Report();
  is_well &= IsHealthy();
  is_well &= mail_.IsNoneRepeated();
  Pass(std::max(seconds * 15 / 100, kShortestWatch), kAllButServe, &bereaved);
  std::puts("While the others are killed:");
  is_well &= bereaved.Report();
  Pass(seconds * 25 / 100, kAll);
  clients.clear();
  fickle_provider_.Reform();
  records_.EndTroubles();

  for (const auto& [program, count] : kills_) std::printf("Killed %d times: %s\n", count, program.c_str());
  StartServe();  // a new one starts the others without a pause
  WaitForServices();
  is_well &= Drain();
  return End() && is_well;
}

// All at once. It fills the pools of threads and connections, which would else grow whenever the machine is busy.
void Day::SendBurst(const std::vector<std::string>& mails) {
  std::vector<std::jthread> clients;
  for (const std::string& text : mails) clients.emplace_back([&] { mail_.SendOutbound(text); });
}

void Day::Pass(int seconds, Victims victims, ProcessWatch* watch) {
  for (const auto end = Clock::now() + 1s * seconds; Clock::now() < end; ++second_) {
    const auto next = Clock::now() + 1s;
    if (watch) watch->Sample();
    DoChores();
    if (victims != kNone && second_ % 2 == 0) {
      std::this_thread::sleep_for(1ms * (random_() % 300));
      KillOne(victims);
    }
    std::this_thread::sleep_until(next);
  }
}

// What administrator, users and publishers do meanwhile.
void Day::DoChores() {
  using namespace spamcore_testing;
  const auto is_due = [&](int period) { return second_ % period == 0; };
  provider.Put("bob", mail_.NextForProvider());
  fickle_provider_.Put(second_, mail_.NextForProvider(is_due(30) ? kBigMail : 0));
  if (is_due(2)) Try({"quillon-pop3", "now"});
  if (is_due(3)) {
    Configure(text::Format(u"UPDATE antispam2 SET maxrecipcount = %d", 50 + second_ % 2));
    Refresh();
  }
  if (is_due(4)) {
    PutIntoTrainingFolder(training_testing::kHam, {.body = GoodText(second_ % 40) + "\r\n"});
    PutIntoTrainingFolder(training_testing::kBlock, {.from = "pest@example.org"});
    training_testing::RequestPass(training_testing::kStore);
  }
  if (is_due(7)) ReleaseQuarantine();
  if (is_due(11)) Try({"quillon-report", "spam"});
  if (is_due(10)) {
    updates.PublishRevision(++revision_, blocklist_testing::Record("shop.example.net", "/pay"));
    rules.PublishRules("sc13.rules", std::to_string(revision_) + "\nREPLICAS 90 text replica watches\n");
  }
}

// One of those that were killed least often.
void Day::KillOne(Victims victims) {
  std::vector<Process> running;
  std::ranges::copy_if(RunningPrograms(), std::back_inserter(running),
                       [&](const auto& program) { return victims == kAll || program.first != kServe; });
  if (running.empty()) return;
  std::ranges::shuffle(running, random_);
  const auto [name, process] =
      std::ranges::min(running, {}, [&](const auto& program) { return kills_[program.first]; });
  ++kills_[name];
  if (name == kServe) return StartServe();
  kill(process, SIGKILL);
}

void Day::ReleaseQuarantine() {
  std::vector<std::string> command = {"quillon-quarantine", "release"};
  std::istringstream list(Run({"quillon-quarantine"}));
  std::string line;
  for (std::getline(list, line); std::getline(list, line);) command.push_back(line.substr(0, line.find('\t')));
  if (command.size() > 2) Run(std::move(command));
}

// It waits as long as the queue shrinks.
bool Day::Drain() {
  const auto waiting = [&] {
    const auto count = [](const std::string& folder, const char* pattern) {
      return sys::FindFiles(folder, pattern).value_or(std::vector<sys::FoundFile>()).size();
    };
    const size_t ahead = !provider.IsEmpty("bob") + fickle_provider_.Waiting() + count(smtp::PickupFolder(), "*.eml");
    return ahead + count(folder() + "/queue", "*.mail");
  };
  const auto drain = [&] {
    for (size_t before = waiting(); before != 0; before = waiting()) {
      Try({"quillon-pop3", "now"});
      if (!ServedSuite::Within([&] { return waiting() < before; })) return false;
    }
    return true;
  };
  const bool is_drained = drain() && (ReleaseQuarantine(), drain());
  if (!is_drained) std::printf("%zu mails are STUCK.\n", waiting());
  const bool is_recorded = ServedSuite::Within([&] { return records_.Waiting() == 0; });
  if (!is_recorded) std::printf("%zu records are STUCK.\n", records_.Waiting());
  return is_drained && is_recorded;
}

// As long as nothing was killed. The provider and the records have troubles enough of their own.
bool Day::IsHealthy() const {
  std::vector<std::string> troubles = LoggedErrors();
  std::erase_if(troubles, [](const std::string& line) {
    constexpr const char* kTheirs[] = {"datalog", "Reports", "PopService", "fetchwell"};
    return std::ranges::any_of(kTheirs, [&](const char* log) { return line.starts_with(log); });
  });
  std::istringstream output(serve_->Output());
  for (std::string line; std::getline(output, line);) {
    for (const char* trouble : {"unscanned", "started again", "scan host", "next attempt"})
      if (line.find(trouble) != line.npos) troubles.push_back(line);
  }
  std::printf("Errors in the logs and in the service's output: %zu\n", troubles.size());
  troubles.resize(std::min<size_t>(troubles.size(), 20));
  for (const std::string& line : troubles) std::printf("  %.300s\n", line.c_str());
  return troubles.empty();
}

// Stops the suite, and tells what became of the mail.
bool Day::End() {
  EXPECT_EQ(serve_->End(SIGINT), 0);
  EXPECT_TRUE(ServedSuite::Within([] { return RunningPrograms().empty(); }));
  std::map<std::string, int> verdicts;
  std::istringstream output(output_ + serve_->Output());
  for (std::string line; std::getline(output, line);) {
    const size_t at = line.find("scanned");
    if (at == line.npos || line.find(':') > at) continue;
    const size_t begin = line.find(": ") + 2;
    ++verdicts[line.substr(begin, line.find_first_of("(,", at) - begin)];
  }
  for (const auto& [verdict, count] : verdicts) std::printf("%7d %s\n", count, verdict.c_str());
  const bool is_complete = mail_.Account(), is_recorded = records_.Account();
  return HasNoSanitizerReport() && is_complete && is_recorded;
}

// Root's programs could write everywhere, and no cache would be closed to them.
void TakeRightsFromPrograms() {
  if (geteuid() == 0 && prctl(PR_CAPBSET_DROP, CAP_DAC_OVERRIDE) != 0) std::perror("No cache will be closed");
}

}  // namespace

int main(int count, char** arguments) {
  TakeRightsFromPrograms();
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  const bool is_corpus = count == 2 && arguments[1] == std::string_view("corpus");
  const int seconds = count > 1 ? std::atoi(arguments[1]) : 600, rate = count > 2 ? std::atoi(arguments[2]) : 20;
  if (!is_corpus && (count > 3 || seconds < 20 || rate < 1)) {
    std::fputs("usage: day_bench [SECONDS [MAILS_A_SECOND]], with at least 20 seconds\n       day_bench corpus\n",
               stderr);
    return 2;
  }
  const bool is_well = is_corpus ? Day().SendCorpus() : Day().Live(seconds, rate);
  const bool has_passed = is_well && !testing::Test::HasFailure();
  std::puts(has_passed ? "All is well." : "FAILED");
  return has_passed ? 0 : 1;
}
