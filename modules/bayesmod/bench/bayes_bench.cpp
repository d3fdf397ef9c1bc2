// The Bayesian filter beside bogofilter on real mail: what each catches and loses after the same training, and how long
// it takes from the mails' files on. Times are those of the processor. Then, how ours bears a large weights file.
//
//   bayes_bench [SEED]
//   bayes_bench FOLDER
//
// Without a seed the draws are new ones, on which no constant can have been chosen.
//
// A folder holds other mail: a folder for each corpus, and in it one named "spam" and one named "good", with a file for
// each mail. The filters learn every second mail, and of the good mail from the public corpus too, as that is scarce.
// Good mail in a third folder, "strange", is only judged. It is of kinds that they were not taught, such as another
// language.
#include <sys/resource.h>

#include <cstdio>
#include <fstream>
#include <random>

#include "modules/bayesmod/bench/filters.h"
#include "outside/spamcore/testing/training.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/testing/corpus.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace bayes_bench {
namespace {

constexpr int kDraws = 5;
// How many good mails a cut-off may lose. Each is also an index into the good mails sorted by
// score, and PrintHead names the four in its heading, so a change here needs one there.
constexpr std::array<size_t, 4> kLosses = {0, 1, 2, 5};

struct Mail {
  std::string path;
  bool is_spam;
  bool is_older;
  bool is_odd;  // the first, third, fifth ... of its set
};
using Corpus = std::vector<Mail>;

// As a server gets them, so that both filters read the same bytes.
Corpus WriteCorpus(const std::string& folder) {
  Corpus corpus;
  for (const std::string_view set : {"easy-ham-1", "easy-ham-2", "hard-ham-1", "spam-1", "spam-2"}) {
    // Starts anew for each set, so that the odd and even halves share out every set evenly, to
    // within one mail.
    bool is_odd = true;
    for (const std::string& text : testing_support::CorpusMails(set)) {
      // The number of mails so far serves as the file's name, which keeps names unique across the
      // sets.
      const std::string path = folder + "/" + std::to_string(corpus.size());
      std::ofstream(path) << text;
      // A set whose name ends in 2 counts as older. "hard-ham-1" has no second set here, so its
      // even mails go to the older half and its odd ones to the later.
      corpus.push_back({path, set.starts_with("spam"), set == "hard-ham-1" ? !is_odd : set.ends_with('2'), is_odd});
      is_odd = !is_odd;
    }
  }
  return corpus;
}

struct Mails {
  Paths spam;
  Paths good;

  size_t size() const { return spam.size() + good.size(); }
};

struct Trial {
  Mails learnt;
  Mails judged;
};

// Each mail goes to exactly one side, so no filter is judged on a mail that it learnt. The
// predicate gets a reference to the corpus's own element, not a copy, and RandomHalves depends on
// that.
template <class IsLearnt>
Trial Split(const Corpus& corpus, IsLearnt is_learnt) {
  Trial trial;
  for (const Mail& mail : corpus) {
    Mails& mails = is_learnt(mail) ? trial.learnt : trial.judged;
    (mail.is_spam ? mails.spam : mails.good).push_back(mail.path);
  }
  return trial;
}

struct Result {
  size_t spam = 0, caught = 0, good = 0, lost = 0;
  std::array<size_t, kLosses.size()> caught_for = {};  // by the lowest cut-offs that lose no more than kLosses
  size_t learnt = 0;
  double learning = 0, judging = 0;  // milliseconds

  void Add(const Result& other) {
    for (const auto count : {&Result::spam, &Result::caught, &Result::good, &Result::lost, &Result::learnt}) {
      this->*count += other.*count;
    }
    // Each trial has cut-offs of its own. A sum over five draws therefore tells what was caught
    // with up to kLosses[i] good mails lost in each draw, not in all of them together.
    for (size_t i = 0; i < kLosses.size(); ++i) caught_for[i] += other.caught_for[i];
    learning += other.learning;
    judging += other.judging;
  }
};

struct Results {
  Result ours, bogofilter;

  void Add(const Results& other) {
    ours.Add(other.ours);
    bogofilter.Add(other.bogofilter);
  }
};

// With an empty whole, 0 of 0 gives NaN. It is printed as such, and a target that compares it
// counts as missed.
double Percent(size_t part, size_t whole) {
  return 100.0 * double(part) / double(whole);
}

// With those of the programs that it runs.
template <class Run>
double Milliseconds(Run run) {
  // RUSAGE_CHILDREN covers children that have ended and been waited for, as std::system does. User
  // and system time are added: 1 s and 500,000 µs make 1500 ms.
  const auto of_children = [] {
    rusage used;
    getrusage(RUSAGE_CHILDREN, &used);
    return double(used.ru_utime.tv_sec + used.ru_stime.tv_sec) * 1e3 +
           double(used.ru_utime.tv_usec + used.ru_stime.tv_usec) / 1e3;
  };
  const double before = of_children();
  const double own = testing_support::ProcessorMilliseconds(run);
  // The children's figure grows over the whole life of this process, so only its increase during
  // the run is added.
  return own + of_children() - before;
}

// A new installation for each measurement gives the filter an empty folder. Learning has to come
// first, as judging reads what it left there.
Result Measure(const Filter& filter, const Trial& trial) {
  const testing_support::TestInstallation installation;
  const std::string folder = installation.folder() + "/Data";
  Result result = {.spam = trial.judged.spam.size(), .good = trial.judged.good.size(), .learnt = trial.learnt.size()};
  result.learning = Milliseconds([&] { filter.learn(folder, trial.learnt.spam, trial.learnt.good); });
  std::vector<Answer> spam, good;
  result.judging = Milliseconds([&] {
    spam = filter.judge(folder, trial.judged.spam);
    good = filter.judge(folder, trial.judged.good);
  });
  // From the highest score down, so that index n holds the good mail that has at most n others
  // above it.
  std::ranges::sort(good, std::greater(), &Answer::score);
  for (size_t i = 0; i < kLosses.size(); ++i) {
    // For a loss of 2 the cut-off is the third highest score of a good mail. Only what scores
    // strictly above it counts as caught, so at most two good mails are lost. With fewer than six
    // good mails, at() throws for the last index.
    const double cut_off = good.at(kLosses[i]).score;
    result.caught_for[i] = size_t(std::ranges::count_if(spam, [&](const Answer& one) { return one.score > cut_off; }));
  }
  // These two go by the filter's own verdicts and not by the cut-offs above.
  result.caught = size_t(std::ranges::count(spam, true, &Answer::is_spam));
  result.lost = size_t(std::ranges::count(good, true, &Answer::is_spam));
  return result;
}

void Print(const char* trial, const Filter& filter, const Result& of) {
  std::printf("%-24s %-10s %5zu of %4zu %5.1f %% %4zu of %5zu %5.2f %% ", trial, filter.name, of.caught, of.spam,
              Percent(of.caught, of.spam), of.lost, of.good, Percent(of.lost, of.good));
  for (const size_t caught : of.caught_for) std::printf(" %5.1f", Percent(caught, of.spam));
  // Judging is given per judged mail and learning per learnt mail, so that trials of different
  // sizes can be compared.
  std::printf(" %8.3f %8.3f\n", of.judging / double(of.spam + of.good), of.learning / double(of.learnt));
}

void Print(const char* trial, const Results& results) {
  Print(trial, kOurs, results.ours);
  Print("", kBogofilter, results.bogofilter);
}

// The widths have to match those of the rows: 24 + 1 + 10 make the first 35, and four columns of 6
// make the 24.
void PrintHead() {
  std::printf("%-35s %-21s %-21s %-24s %s\n", "learns, judges", "spam caught", "good mail lost",
              " % caught for 0 1 2 5 lost", "ms: judge, learn");
}

Results Compare(const char* name, const Trial& trial) {
  const Results results = {Measure(kOurs, trial), Measure(kBogofilter, trial)};
  Print(name, results);
  // Shows each row at once, even in a pipe, as the next trial can take a while.
  std::fflush(stdout);
  return results;
}

// A missed target is only printed; the exit status of the program doesn't change.
void PrintTarget(const char* target, bool is_met) {
  std::printf("  %s: %s\n\n", target, is_met ? "met" : "MISSED");
  std::fflush(stdout);
}

class Comparison {
 public:
  Comparison(Corpus corpus, unsigned seed) : corpus_(std::move(corpus)), random_(seed) {}

  // The order matters for a given seed. LittleGoodMail and RandomHalves draw from the same
  // generator, and the latter leaves the corpus shuffled.
  void Run() {
    PrintHead();
    FixedSets();
    LittleGoodMail();
    RandomHalves();
    Print("all trials", all_);
    PrintTarget("judging and learning take no longer",
                all_.ours.judging <= all_.bogofilter.judging && all_.ours.learning <= all_.bogofilter.learning);
  }

 private:
  Results Compare(const char* name, const Trial& trial) {
    // The qualified name is needed, since this method hides the free function and would otherwise
    // call itself.
    const Results results = bayes_bench::Compare(name, trial);
    all_.Add(results);
    return results;
  }

  void FixedSets() {
    const Results rows[] = {
        Compare("older, later", Split(corpus_, [](const Mail& mail) { return mail.is_older; })),
        Compare("later, older", Split(corpus_, [](const Mail& mail) { return !mail.is_older; })),
        Compare("odd, even", Split(corpus_, [](const Mail& mail) { return mail.is_odd; })),
    };
    // Each of the three rows has to meet both conditions, whereas the targets for drawn trials
    // look at the sum of the draws.
    PrintTarget("catches no less and loses at most 0.1 %", std::ranges::all_of(rows, [](const Results& row) {
                  return row.ours.caught >= row.bogofilter.caught && Percent(row.ours.lost, row.ours.good) <= 0.1;
                }));
  }

  void LittleGoodMail() {
    Results sum;
    for (int draw = 0; draw < kDraws; ++draw) {
      // Split again for each draw, so that each one picks from all the older good mails and not
      // from what the last draw left.
      Trial trial = Split(corpus_, [](const Mail& mail) { return mail.is_older; });
      std::ranges::shuffle(trial.learnt.good, random_);
      // Keeps the first of the shuffled mails. The row's name gives their number as text and would
      // have to follow a change.
      trial.learnt.good.resize(Spamcore::kLeastMails);
      sum.Add(Compare("older (100 good), later", trial));
    }
    Print("these draws together", sum);
    PrintTarget("loses at most 1 % and catches at least half",
                Percent(sum.ours.lost, sum.ours.good) <= 1 && Percent(sum.ours.caught, sum.ours.spam) >= 50);
  }

  void RandomHalves() {
    Results sum;
    for (int draw = 0; draw < kDraws; ++draw) {
      std::ranges::shuffle(corpus_, random_);
      // The first half of the shuffled corpus is told by address, which works because a vector's
      // elements lie in one block. Of 5 mails, 2 are learnt and 3 judged.
      sum.Add(Compare("random halves",
                      Split(corpus_, [&](const Mail& mail) { return &mail < &corpus_[corpus_.size() / 2]; })));
    }
    Print("these draws together", sum);
    PrintTarget("loses at most 0.1 %", Percent(sum.ours.lost, sum.ours.good) <= 0.1);
  }

  Corpus corpus_;
  std::mt19937 random_;
  Results all_;
};

Paths FilesIn(const std::string& folder) {
  Paths paths;
  // Where FindFiles gives nothing, the list is empty, so that a corpus can do without a "strange"
  // folder. value_or returns a vector of its own, which the loop keeps alive.
  for (const sys::FoundFile& file : sys::FindFiles(folder, "*").value_or(std::vector<sys::FoundFile>())) {
    if (!file.is_folder) paths.push_back(sys::JoinPath(folder, file.name));
  }
  return paths;
}

// Indexes 0, 2, 4 ... are learnt, so of five mails three are learnt and two judged.
void Halve(const Paths& mails, Paths* learnt, Paths* judged) {
  for (size_t i = 0; i < mails.size(); ++i) (i % 2 == 0 ? learnt : judged)->push_back(mails[i]);
}

void OtherMail(const std::string& folder, const Corpus& known) {
  PrintHead();
  const Trial known_halves = Split(known, [](const Mail& mail) { return mail.is_odd; });
  Compare("the public corpus", known_halves);
  // Kept in a variable, since before C++23 a loop straight over value() would refer into a
  // temporary that is already gone.
  const std::vector<sys::FoundFile> corpora = sys::FindFiles(folder, "*").value();
  for (const sys::FoundFile& found : corpora) {
    if (!found.is_folder) continue;
    const std::string corpus = sys::JoinPath(folder, found.name);
    // Both sides start with the public good mail, each with its own half, so none of it is both
    // learnt and judged. The spam comes from the folder alone.
    Trial trial = {{{}, known_halves.learnt.good}, {{}, known_halves.judged.good}};
    Halve(FilesIn(corpus + "/spam"), &trial.learnt.spam, &trial.judged.spam);
    Halve(FilesIn(corpus + "/good"), &trial.learnt.good, &trial.judged.good);
    const Paths strange = FilesIn(corpus + "/strange");
    trial.judged.good.insert(trial.judged.good.end(), strange.begin(), strange.end());
    Compare(found.name.c_str(), trial);
  }
}

template <class Run>
double Best(Run run) {
  return testing_support::LeastProcessorMilliseconds(9, run);
}

struct Costs {
  double reading, loading, judging;
};

// Of made-up mails whose 500 tokens no other mail has, so that judging them finds each token, all over the table.
Costs CostsWith(size_t tokens) {
  const testing_support::TestInstallation installation;
  const spamcore_testing::Files files;
  // 100,000 tokens make 200 mails, and 1,000,000 make 2000.
  std::vector<std::string> mails(tokens / 500);
  size_t word = 0;
  for (std::string& mail : mails) {
    // The counter runs on across the mails: the first gets words 0 to 249, the next 250 to 499.
    // The largest run needs 500,000 words, which fit the seven digits, so all words have the same
    // length.
    for (int i = 0; i < 250; ++i) mail += text::Format("w%07lu ", DWORD(word++));
  }
  const auto middle = mails.begin() + std::ssize(mails) / 2;
  com::Check(spamcore_testing::Teach(files.spam, {mails.begin(), middle}));
  com::Check(spamcore_testing::Teach(files.good, {middle, mails.end()}));
  com::Check(spamcore_testing::MakeWeights());

  Spamcore::CSpamFilter filter;
  Costs costs;
  // The bare reading of the file is the yardstick for loading it.
  costs.reading = Best([&] { sys::ReadWholeFile(files.weights).value(); });
  costs.loading = Best([&] {
    // The run is repeated, so each load has to start from an empty filter.
    filter.ClearTokens();
    com::Check(filter.Load(text::FromUtf8(files.weights), 0));
  });
  // The time for all the mails, divided by their number below.
  costs.judging = Best([&] {
                    LONG verdict;
                    for (const std::string& mail : mails)
                      com::Check(filter.Filter(mail.data(), ULONG(mail.size()), &verdict));
                  }) /
                  double(mails.size());
  std::printf("%7u tokens, %4.1f MB: read in %.2f ms, loaded in %.2f ms; Filter takes %.4f ms\n",
              filter.TokenCount(nullptr, nullptr), double(sys::FileSize(files.weights).value()) / 1e6, costs.reading,
              costs.loading, costs.judging);
  return costs;
}

// Both targets are ratios of times taken in the same run, so that they don't hang on the speed of
// the machine.
void LargeWeightsFile() {
  const Costs small = CostsWith(100'000), large = CostsWith(1'000'000);
  PrintTarget("loading takes at most 3 times as long as reading", large.loading <= 3 * large.reading);
  PrintTarget("Filter takes at most twice as long with the larger", large.judging <= 2 * small.judging);
}

}  // namespace
}  // namespace bayes_bench

int main(int count, char** arguments) try {
  const std::string argument = count > 1 ? arguments[1] : "";
  // Has to live until the end, as the corpus holds paths into its folder.
  const testing_support::TestInstallation installation;
  bayes_bench::Corpus corpus = bayes_bench::WriteCorpus(installation.folder() + "/temp");
  if (sys::FolderExists(argument)) {
    bayes_bench::OtherMail(argument, corpus);
    return 0;
  }
  // What isn't a folder is taken as a seed. If it doesn't start with a number, stoul throws, and
  // the handler below prints the error and returns 1.
  const unsigned seed = argument.empty() ? std::random_device()() : unsigned(std::stoul(argument));
  // With the printed seed as its argument, a later run makes the same draws.
  std::printf("Seed %u\n", seed);
  bayes_bench::Comparison(std::move(corpus), seed).Run();
  bayes_bench::LargeWeightsFile();
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
