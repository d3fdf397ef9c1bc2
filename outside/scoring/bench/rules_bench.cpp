// How the starter rules do on real mail, and what more rules cost.
//
//   rules_bench [--older] [FOLDER] [FILE ...]
//
// The files take the place of the starter rules. With --older only the older half of the public corpus is read: whoever
// writes rules looks at that alone, so that the later half tells how they do on mail that nobody has seen.
//
// A folder holds other mail, as bayes_bench takes it: a folder for each corpus, and in it one named "spam" and one
// named "good", with a file for each mail.
#include <cstdio>
#include <filesystem>
#include <random>

#include "outside/scoring/places.h"
#include "outside/scoring/scoring.h"
#include "outside/scoring/words.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/testing/corpus.h"
#include "platform/testing/files.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "platform/text/format.h"

namespace scoring {
namespace {

constexpr size_t kReadSize = 20'000;  // what the module hands over
constexpr char kOlder[] = "older", kLater[] = "later";

struct Sample {
  std::string text;
  bool is_spam;
  std::string set;
};

std::vector<Sample> ReadFolder(const std::string& folder) {
  std::vector<Sample> samples;
  for (const auto& corpus : std::filesystem::directory_iterator(folder)) {
    for (const std::string_view kind : {"good", "spam"}) {
      for (const std::string& mail : testing_support::FilesIn(corpus.path() / kind)) {
        samples.push_back({mail.substr(0, kReadSize), kind == "spam", corpus.path().filename()});
      }
    }
  }
  return samples;
}

std::vector<Sample> ReadPublicCorpus(bool only_older) {
  std::vector<Sample> samples;
  for (const std::string_view set : {"easy-ham-1", "easy-ham-2", "hard-ham-1", "spam-1", "spam-2"}) {
    size_t index = 0;
    for (const std::string& mail : testing_support::CorpusMails(set)) {
      const bool is_later = set == "hard-ham-1" ? index++ % 2 == 0 : set.ends_with('1');
      if (!is_later || !only_older) {
        samples.push_back({mail.substr(0, kReadSize), set.starts_with("spam"), is_later ? kLater : kOlder});
      }
    }
  }
  return samples;
}

unsigned Score(const Scorvane& engine, const Sample& sample, std::string* explanation = nullptr) {
  ScorvaneMsg message(engine);
  unsigned score = 0;
  if (message.computeScore(sample.text.data(), sample.text.size(), &score) != kSuccess) {
    throw std::runtime_error("A mail could not be scored.");
  }
  if (explanation) {
    char buffer[8192];
    size_t length = sizeof buffer;
    message.getExtraInfo("scoring_explanation", buffer, &length);
    *explanation = buffer;
  }
  return score;
}

void Initialize(Scorvane& engine) {
  if (engine.initialize() != kSuccess) throw std::runtime_error("The rules do not load.");
}

struct Tally {
  void Count(const Sample& sample) { ++(sample.is_spam ? spam : good); }
  int spam = 0;
  int good = 0;
};

void PrintVerdicts(const std::string& set, const Tally& taken, const Tally& all) {
  printf("%-12s spam caught %4d of %4d (%4.1f %%), good mail lost %d of %4d (%.2f %%)\n", set.c_str(), taken.spam,
         all.spam, 100.0 * taken.spam / std::max(all.spam, 1), taken.good, all.good,
         100.0 * taken.good / std::max(all.good, 1));
}

void MeasureVerdicts(const std::string& folder, const std::vector<Rule>& rules, const std::vector<Sample>& samples) {
  Scorvane engine(folder);
  Initialize(engine);
  std::map<std::string, Tally> hits;
  std::map<std::string, Tally> all, taken;  // by set
  for (const Sample& sample : samples) {
    std::string explanation;
    const bool is_taken = Score(engine, sample, &explanation) >= kDefaultThreshold;
    std::string names;
    for (std::string_view line : Split(explanation, "\n")) {
      const std::string name(TakeWord(&line));
      hits[name].Count(sample);
      names += " " + name;
    }
    if (is_taken && !sample.is_spam && sample.set != kLater) printf("A good mail is lost by%s\n", names.c_str());
    for (const std::string& set : {sample.set, std::string("together")}) {
      all[set].Count(sample);
      if (is_taken) taken[set].Count(sample);
    }
  }
  printf("%-24s %6s %6s %6s\n", "Rule", "weight", "spam", "good");
  for (const Rule& rule : rules) {
    printf("%-24s %6d %6d %6d\n", rule.name.c_str(), rule.weight, hits[rule.name].spam, hits[rule.name].good);
  }
  printf("\nTargets: at least 40 %% caught, at most 0.1 %% lost\n");
  for (const auto& [set, tally] : all) PrintVerdicts(set, taken[set], tally);
}

// For each rule nine more, as long as it and for the same place. Their phrases are of words as often as mail has them,
// so the search meets their beginnings all the time.
std::string NineTimesAsMany(const std::vector<Rule>& rules, const std::vector<Sample>& samples) {
  const PlaceReader reader;
  std::vector<std::string> words;
  for (size_t i = 0; i < samples.size(); i += 10) {
    const Places places = reader.Read(samples[i].text, "");
    for (const std::string_view word : Split(places[kText], kBlanks)) {
      if (word.size() > 2 && std::ranges::all_of(word, text::IsLetter<char>)) words.emplace_back(word);
    }
  }
  std::mt19937 random(1);
  const auto word = [&] { return words[random() % words.size()]; };
  std::string more = "more\n";
  for (const Rule& rule : rules) {
    for (int i = 0; i < 9; ++i) {
      std::string pattern;
      while (pattern.size() < rule.pattern.size()) {
        pattern += text::Format(R"(|\b%s (?:%s|%s) %ss?\b)", word(), word(), word(), word());
      }
      more += text::Format("%s_%d 1 %s %s\n", rule.name, i, kPlaceNames[rule.place], pattern.substr(1));
    }
  }
  return more;
}

// The search learns its way as mail comes. So every other mail meets a new engine, and the rest one that has seen
// those.
std::array<double, 2> MeasureTime(const std::string& folder, size_t rules, const std::vector<Sample>& samples) {
  using testing_support::ProcessorMilliseconds;
  Scorvane engine(folder);
  const double loading = ProcessorMilliseconds([&] { Initialize(engine); });
  std::array<double, 2> times;
  for (const size_t half : {0, 1}) {
    times[half] = ProcessorMilliseconds([&] {
      for (size_t i = half; i < samples.size(); i += 2) Score(engine, samples[i]);
    });
    times[half] /= double(samples.size() / 2);
  }
  printf("%4zu rules: loaded in %.0f ms; a mail takes %.3f ms in the first half, %.3f ms in the second\n", rules,
         loading, times[0], times[1]);
  return times;
}

void Run(std::vector<std::string> arguments) {
  const bool only_older = std::erase(arguments, "--older") > 0;
  const bool has_folder = !arguments.empty() && sys::FolderExists(arguments[0]);
  const std::vector<Sample> samples = has_folder ? ReadFolder(arguments[0]) : ReadPublicCorpus(only_older);
  const std::span files = std::span(arguments).subspan(has_folder);

  const testing_support::TestInstallation installation;
  const std::string folder = sys::JoinPath(installation.folder(), "spamscore/core");
  if (!files.empty()) {
    testing_support::TakeFiles(folder);
    for (size_t i = 0; i < files.size(); ++i) {
      std::filesystem::copy(files[i], sys::JoinPath(folder, text::Format("sc%d.rules", i + 1)));
    }
  }
  std::vector<Rule> rules;
  testing_support::ForFilesIn(folder, "*.rules", [&](const std::string& path, const std::string& content) {
    std::ranges::move(ParseRuleFile(path, content).rules, std::back_inserter(rules));
  });
  MeasureVerdicts(folder, rules, samples);

  printf("\nTarget: ten times as many rules cost at most three times as much\n");
  const auto few = MeasureTime(folder, rules.size(), samples);
  sys::ReplaceFile(sys::JoinPath(folder, "sc100.rules"), NineTimesAsMany(rules, samples));
  const auto many = MeasureTime(folder, rules.size() * 10, samples);
  printf("That is %.1f and %.1f times as much.\n", many[0] / few[0], many[1] / few[1]);
}

}  // namespace
}  // namespace scoring

int main(int count, char** arguments) try {
  scoring::Run({arguments + 1, arguments + count});
} catch (const std::exception& error) {
  fprintf(stderr, "%s\n", error.what());
  return 1;
}
