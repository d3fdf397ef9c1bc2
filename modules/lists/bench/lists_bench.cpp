// What the list modules cost real mail when they are off, how that grows with their lists, and what a flush of learnt
// addresses costs. The logs are off. Each chain runs in an installation and a process of its own. A mail's time is that
// of the processor in the best of several rounds; a flush waits for the disk, so its time is the median on the clock.
#include <sys/mman.h>

#include <algorithm>
#include <cstdio>
#include <numeric>

#include "mta/testing/engine.h"
#include "platform/ado/open_file.h"
#include "platform/system/path.h"
#include "platform/testing/child.h"
#include "platform/testing/corpus.h"
#include "platform/testing/measure.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace {

using namespace mta_testing;
using Libraries = std::vector<std::string>;

constexpr int kRounds = 5, kFlushes = 101, kFullTable = 30'000;
constexpr char kAutomaticReply[] =
    "Message-ID: <1@example.com>\r\nFrom: ann@example.com\r\nSubject: Out of Office AutoReply: Hello\r\n\r\n";
const Libraries kHeaderChecking = {"hdrcheck"};
const Libraries kAll = {"autoallow", "ipallow", "Whitelist", "keywordallow", "blacklist", "hdrcheck", "firstsender"};

// An installation whose databases are filled by SQL. Changes to the settings must come before the
// engine starts, as it reads them once.
class Scene {
 public:
  void SwitchOff() const {
    Execute("config.mdb", u"UPDATE antispam2 SET checkwhitelist = 0, checkblacklist = 0");
    Execute("config.mdb", u"UPDATE autoallowplugin SET enable_autoallow = 0, enable_autoallowfiltering = 0");
  }
  // Both tables get this many rows of each sort, spread evenly over the types 0 to 5. A wildcard
  // entry has 4 to 15 random hex digits before its number: row 14 has 6 of them and type 2. The
  // number keeps the entries apart even if the digits are the same.
  void List(int exact, int wildcards) const {
    for (const char16_t* table : {u"antispam2_whitelist", u"antispam2_blacklist"}) {
      const std::u16string insert = text::Format(u"%s (entry, type)", table);
      Fill("config.mdb", insert, exact, kAddress + u", i % 6");
      Fill("config.mdb", insert, wildcards, u"'*@' || substr(" + kName + u", 1, 4 + i % 12) || i || '.example', i % 6");
    }
  }
  void Forget() const { Execute("autoallow.mdb", u"DELETE FROM autoallow"); }
  void Learn(int addresses) const {
    // The division is between integers, so 21 neighbouring rows share a time stamp, as if one
    // flush had written them: rows 21 to 41 get 40001.
    Fill("autoallow.mdb", u"autoallow (entry, ccounter, tstamp)", addresses, kAddress + u", 1, 40000 + i / 21");
  }

 private:
  static inline const std::u16string kName = u"lower(hex(randomblob(8)))";
  static inline const std::u16string kAddress = kName + u" || '@host' || i || '.example'";

  void Execute(const char* database, std::u16string_view statement) const {
    ado::OpenFile(sys::JoinPath(installation_.folder(), database))->Execute(statement);
  }
  // Counts from 1 to `rows` in a recursive query and inserts everything in one statement, with `i`
  // as the row's number in `values`. The 1 is there before the limit is tested, so even 0 would
  // insert a row. `table` may carry a list of columns.
  void Fill(const char* database, std::u16string_view table, int rows, std::u16string_view values) const {
    Execute(database, text::Format(u"WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
                                   u"INSERT INTO %s SELECT %s FROM n",
                                   rows, table, values));
  }

  const EngineInstallation installation_;
};

void Process(const TestEngine& engine, const Mail& mail) {
  // A mail that fails early would be quick, so it ends the measurement and does not count as a
  // good time.
  if (TestMessage(engine, mail).Process() != S_OK) throw std::runtime_error("The engine has failed.");
}

// An engine reads its settings once in a process.
template <class Measure>
double InNewInstallation(const char* figure, Measure measure) {
  // The child writes its figure here. Ordinary memory would be its own copy, and the parent would
  // still read the old value.
  static auto* const result =
      static_cast<double*>(mmap(nullptr, sizeof(double), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  // Text still in the buffer would be copied into the child and could be printed twice.
  std::fflush(stdout);
  // The comma stores the figure first and then reports success.
  testing_support::Child child([&] { return *result = measure(Scene()), true; });
  if (!child.Succeeds()) throw std::runtime_error(std::string(figure) + " could not be measured.");
  std::printf("%-62s %9.1f us\n", figure, *result);
  return *result;
}

// Takes each mail's best round and then the mean over the mails: with 3 and 2 ms for one and 4 and
// 5 ms for another, the result is 3,000 us. The engine starts before the clock does. There must be
// at least one mail, as the sum is divided by their number.
double MicrosecondsPerMail(const Libraries& libraries, const std::vector<Mail>& mails) {
  const TestEngine engine({}, kSourceSubmission, libraries);
  std::vector<double> best(mails.size(), 1e9);
  // The rounds are the outer loop, so the tries of one mail lie apart and a short disturbance
  // spoils only some of them.
  for (int round = 0; round < kRounds; ++round) {
    for (size_t i = 0; i < mails.size(); ++i) {
      best[i] = std::min(best[i], testing_support::ProcessorMilliseconds([&] { Process(engine, mails[i]); }));
    }
  }
  return 1000 * std::accumulate(best.begin(), best.end(), 0.0) / double(mails.size());
}

// With `is_emptied` each flush finds the table empty.
double MicrosecondsPerFlush(const Scene& scene, bool is_emptied) {
  const TestEngine engine({}, kSourceSubmission, {"autoallow"});
  std::vector<double> times;
  for (int flush = 0; flush < kFlushes; ++flush) {
    Mail mail = {.text = "Message-ID: <1@localhost>\r\n\r\n", .recipients = {}};
    // Nothing here seeds the generator, so the runs with an empty and a full table can draw the
    // same addresses.
    for (int i = 0; i < 21; ++i) mail.recipients.push_back(text::Format("%x@example.org", std::rand()));
    times.push_back(1000 * testing_support::Milliseconds([&] { Process(engine, mail); }));
    // Outside the measured call, so that the deletion does not count.
    if (is_emptied) scene.Forget();
  }
  std::ranges::sort(times);
  // With 101 times this is the one at index 50, with 50 on either side.
  return times[times.size() / 2];
}

// A time equal to the limit still meets it: 150 against a base of 100 and a target of 1.5. A miss
// is only printed and does not change the exit code.
void Compare(double time, double base, double target) {
  std::printf("  %.2f times as long, target %.2f: %s\n\n", time / base, target,
              time <= target * base ? "met" : "MISSED");
}

}  // namespace

// Measures in pairs, a base and then the heavier case, and compares the two. The mails are read
// once, before the first child starts, so that each child has them without reading the corpus
// again.
int main() {
  std::vector<Mail> mails;
  for (std::string& text : testing_support::AllCorpusMails()) mails.push_back({.text = std::move(text)});

  const double alone = InNewInstallation("A mail, header checking alone",
                                         [&](const Scene&) { return MicrosecondsPerMail(kHeaderChecking, mails); });
  const double off = InNewInstallation("  with the six list modules, all off", [&](const Scene& scene) {
    scene.SwitchOff();
    return MicrosecondsPerMail(kAll, mails);
  });
  Compare(off, alone, 1.25);

  // The first two numbers apply to the whitelist and the blacklist alike: 100, 100 and 100 make
  // 400 listed rows and 100 learnt ones.
  const auto with_lists = [&](const char* figure, int exact, int wildcards, int learnt) {
    return InNewInstallation(figure, [&](const Scene& scene) {
      scene.List(exact, wildcards);
      scene.Learn(learnt);
      return MicrosecondsPerMail(kAll, mails);
    });
  };
  const double few = with_lists("A mail, 100 entries of each kind", 100, 100, 100);
  Compare(with_lists("  100,000 exact, 10,000 with a star, 30,000 learnt", 100'000, 10'000, kFullTable), few, 1.5);

  // These figures are printed without a target. The one mail is a header with no body, so its mean
  // is simply its best round.
  const auto of_bounce = [](const char* figure, int learnt) {
    InNewInstallation(figure, [&](const Scene& scene) {
      scene.Learn(learnt);
      return MicrosecondsPerMail(kAll, {{.text = kAutomaticReply}});
    });
  };
  of_bounce("A stranger's automatic reply, 100 learnt", 100);
  of_bounce("  30,000 learnt, which are all read", kFullTable);
  std::puts("");

  const double empty = InNewInstallation("A mail with a flush of 21 new addresses, empty table",
                                         [](const Scene& scene) { return MicrosecondsPerFlush(scene, true); });
  // Nothing is deleted between these flushes, so the table grows by up to 21 rows each time, from
  // 30,000 to 32,121 at most.
  const double full = InNewInstallation("  full table", [](const Scene& scene) {
    scene.Learn(kFullTable);
    return MicrosecondsPerFlush(scene, false);
  });
  Compare(full, empty, 2);
}
