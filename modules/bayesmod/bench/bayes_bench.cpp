// The Bayesian filter beside bogofilter on real mail: what each catches and loses after the same training, and how long
// it takes from the mails' files on. Times are those of the processor. Then, how ours bears a large weights file.
//
//   bayes_bench [SEED]
//
// Without a seed the draws are new ones, on which no constant can have been chosen.
#include <sys/resource.h>

#include <cstdio>
#include <fstream>
#include <random>

#include "modules/bayesmod/bench/filters.h"
#include "outside/spamcore/testing/training.h"
#include "platform/com/error.h"
#include "platform/system/file.h"
#include "platform/testing/corpus.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"

namespace bayes_bench {
namespace {

constexpr int kDraws = 5;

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
    bool is_odd = true;
    for (const std::string& text : testing_support::CorpusMails(set)) {
      const std::string path = folder + "/" + std::to_string(corpus.size());
      std::ofstream(path) << text;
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
  size_t caught_at_best = 0;  // by the lowest cut-off that loses nothing
  size_t learnt = 0;
  double learning = 0, judging = 0;  // milliseconds

  void Add(const Result& other) {
    for (const auto count :
         {&Result::spam, &Result::caught, &Result::good, &Result::lost, &Result::caught_at_best, &Result::learnt}) {
      this->*count += other.*count;
    }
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

double Percent(size_t part, size_t whole) {
  return 100.0 * double(part) / double(whole);
}

// With those of the programs that it runs.
template <class Run>
double Milliseconds(Run run) {
  const auto of_children = [] {
    rusage used;
    getrusage(RUSAGE_CHILDREN, &used);
    return double(used.ru_utime.tv_sec + used.ru_stime.tv_sec) * 1e3 +
           double(used.ru_utime.tv_usec + used.ru_stime.tv_usec) / 1e3;
  };
  const double before = of_children();
  const double own = testing_support::ProcessorMilliseconds(run);
  return own + of_children() - before;
}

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
  const double worst = std::ranges::max(good, {}, &Answer::score).score;
  result.caught = size_t(std::ranges::count(spam, true, &Answer::is_spam));
  result.lost = size_t(std::ranges::count(good, true, &Answer::is_spam));
  result.caught_at_best = size_t(std::ranges::count_if(spam, [&](const Answer& one) { return one.score > worst; }));
  return result;
}

void Print(const char* trial, const Filter& filter, const Result& of) {
  std::printf("%-24s %-10s %5zu of %4zu %5.1f %% %4zu of %5zu %5.2f %% %7.1f %% %8.3f %8.3f\n", trial, filter.name,
              of.caught, of.spam, Percent(of.caught, of.spam), of.lost, of.good, Percent(of.lost, of.good),
              Percent(of.caught_at_best, of.spam), of.judging / double(of.spam + of.good),
              of.learning / double(of.learnt));
}

void Print(const char* trial, const Results& results) {
  Print(trial, kOurs, results.ours);
  Print("", kBogofilter, results.bogofilter);
}

void PrintTarget(const char* target, bool is_met) {
  std::printf("  %s: %s\n\n", target, is_met ? "met" : "MISSED");
  std::fflush(stdout);
}

class Comparison {
 public:
  Comparison(Corpus corpus, unsigned seed) : corpus_(std::move(corpus)), random_(seed) {}

  void Run() {
    std::printf("%-35s %-21s %-21s %9s %17s\n", "learns, judges", "spam caught", "good mail lost", "at best",
                "ms: judge, learn");
    FixedSets();
    LittleGoodMail();
    RandomHalves();
    Print("all trials", all_);
    PrintTarget("judging and learning take no longer",
                all_.ours.judging <= all_.bogofilter.judging && all_.ours.learning <= all_.bogofilter.learning);
  }

 private:
  Results Compare(const char* name, const Trial& trial) {
    const Results results = {Measure(kOurs, trial), Measure(kBogofilter, trial)};
    Print(name, results);
    all_.Add(results);
    return results;
  }

  void FixedSets() {
    const Results rows[] = {
        Compare("older, later", Split(corpus_, [](const Mail& mail) { return mail.is_older; })),
        Compare("later, older", Split(corpus_, [](const Mail& mail) { return !mail.is_older; })),
        Compare("odd, even", Split(corpus_, [](const Mail& mail) { return mail.is_odd; })),
    };
    PrintTarget("catches no less and loses no more", std::ranges::all_of(rows, [](const Results& row) {
                  return row.ours.caught >= row.bogofilter.caught && row.ours.lost <= row.bogofilter.lost;
                }));
  }

  void LittleGoodMail() {
    Results sum;
    for (int draw = 0; draw < kDraws; ++draw) {
      Trial trial = Split(corpus_, [](const Mail& mail) { return mail.is_older; });
      std::ranges::shuffle(trial.learnt.good, random_);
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
  std::vector<std::string> mails(tokens / 500);
  size_t word = 0;
  for (std::string& mail : mails) {
    for (int i = 0; i < 250; ++i) mail += text::Format("w%07lu ", DWORD(word++));
  }
  const auto middle = mails.begin() + std::ssize(mails) / 2;
  com::Check(spamcore_testing::Teach(files.spam, {mails.begin(), middle}));
  com::Check(spamcore_testing::Teach(files.good, {middle, mails.end()}));
  com::Check(spamcore_testing::MakeWeights());

  Spamcore::CSpamFilter filter;
  Costs costs;
  costs.reading = Best([&] { sys::ReadWholeFile(files.weights).value(); });
  costs.loading = Best([&] {
    filter.ClearTokens();
    com::Check(filter.Load(text::FromUtf8(files.weights), 0));
  });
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

void LargeWeightsFile() {
  const Costs small = CostsWith(100'000), large = CostsWith(1'000'000);
  PrintTarget("loading takes at most 3 times as long as reading", large.loading <= 3 * large.reading);
  PrintTarget("Filter takes at most twice as long with the larger", large.judging <= 2 * small.judging);
}

}  // namespace
}  // namespace bayes_bench

int main(int count, char** arguments) try {
  const unsigned seed = count > 1 ? unsigned(std::stoul(arguments[1])) : std::random_device()();
  std::printf("Seed %u\n", seed);
  const testing_support::TestInstallation installation;
  bayes_bench::Comparison(bayes_bench::WriteCorpus(installation.folder() + "/temp"), seed).Run();
  bayes_bench::LargeWeightsFile();
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
