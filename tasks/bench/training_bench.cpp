// How long a training pass takes with real mail: beside bogofilter, with more mail, and with longer lists.
#include <cstdio>

#include "modules/bayesmod/bench/filters.h"
#include "platform/ado/open_file.h"
#include "platform/testing/corpus.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "tasks/testing/training_folders.h"

namespace {

using namespace testing_support;
using namespace training_testing;
using Mails = std::vector<std::string>;

// The limit is tested as a product: 300 ms against 120 ms with at most 2 gives ratio 2.50, and 300
// <= 240 fails, so MISSED is printed. That does not change the exit code. The flush shows each
// line before the next long measurement.
void Compare(const char* what, double time, const char* other, double other_time, double most) {
  std::printf("%s: %.0f ms; %s: %.0f ms; ratio %.2f, at most %.0f: %s\n", what, time, other, other_time,
              time / other_time, most, time <= most * other_time ? "met" : "MISSED");
  std::fflush(stdout);
}

// Takes mails 0, step, 2 * step and so on: of 25 mails, a step of 10 puts three. The step must not
// be 0, or the loop would not end.
bayes_bench::Paths PutEach(size_t step, const Mails& mails, const char* folder, TrainingFolders& folders) {
  bayes_bench::Paths paths;
  for (size_t i = 0; i < mails.size(); i += step) paths.push_back(folders.Put(folder, mails[i]));
  return paths;
}

// Delivery reports stay, and are few.
double TimeOfPass(TrainingFolders& folders, const char* folder, size_t mails) {
  const double time = Milliseconds([&] { folders.Pass(); });
  // Of 1,000 mails at least 980 must be processed, else the time would be that of a pass that did
  // little.
  if (folders.Processed(folder) < mails * 98 / 100) throw std::runtime_error("The pass has failed: " + folders.Log());
  return time;
}

// Of one in `step` of the mails.
double TimeToLearn(Road road, size_t step, double* bogofilter_time = nullptr) {
  // Static, so the corpora are read once for all calls.
  static const Mails spam = SpamCorpusMails(), good = GoodCorpusMails();
  const TestInstallation installation;
  TrainingFolders folders(road);
  const auto spam_files = PutEach(step, spam, kSpam, folders), good_files = PutEach(step, good, kHam, folders);
  // Bogofilter learns from the same files, so it must run before the pass moves them away.
  if (bogofilter_time) {
    *bogofilter_time =
        Milliseconds([&] { bayes_bench::kBogofilter.learn(installation.folder(), spam_files, good_files); });
  }
  return TimeOfPass(folders, kHam, good_files.size());
}

double TimeToBlock(int rows) {
  const TestInstallation installation;
  const com::Ptr<_Connection> configuration = ado::OpenFile(installation.folder() + "/config.mdb");
  // Each made-up address has 12 random hex digits, so the rows differ from each other in practice.
  configuration->ExecuteNative(text::Format(
      "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < %d) "
      "INSERT INTO antispam2_blacklist (entry, type) SELECT hex(randomblob(6)) || '@example.com', 1 FROM n",
      rows));
  TrainingFolders folders(kStore);
  Mails mails = SpamCorpusMails();
  // Both table sizes meet the same mails, so only the number of rows differs.
  mails.resize(1000);
  return TimeOfPass(folders, kBlock, PutEach(1, mails, kBlock, folders).size());
}

}  // namespace

int main() try {
  double bogofilter = 0;
  const double store = TimeToLearn(kStore, 1, &bogofilter);
  Compare("folderscan, all mail", store, "bogofilter", bogofilter, 2);
  // Ten times the mail should take about ten times as long; 13 leaves some room for what grows
  // faster.
  Compare("folderscan, all mail", store, "a tenth", TimeToLearn(kStore, 10), 13);
  Compare("remotefolders, all mail", TimeToLearn(kImap, 1), "a tenth", TimeToLearn(kImap, 10), 13);
  Compare("1,000 senders into 100,000 rows", TimeToBlock(100'000), "into 1,000", TimeToBlock(1'000), 2);
  return 0;
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
