// How the starter rules do on real mail, and what more rules cost.
//
//   rules_bench [--older] [FILE]
//
// FILE takes the place of the starter rules. With --older only the older half of the corpus is read: whoever writes
// rules looks at that alone, so that the later half tells how they do on mail that nobody has seen.
#include <cstdio>
#include <filesystem>
#include <random>

#include "outside/scoring/places.h"
#include "outside/scoring/scoring.h"
#include "outside/scoring/words.h"
#include "platform/system/file.h"
#include "platform/system/path.h"
#include "platform/testing/corpus.h"
#include "platform/testing/installation.h"
#include "platform/testing/measure.h"
#include "platform/text/format.h"

namespace scoring {
namespace {

constexpr size_t kReadSize = 20'000;  // what the module hands over

struct Sample {
  std::string text;
  bool is_spam;
  bool is_later;
};

std::vector<Sample> ReadCorpus(bool only_older) {
  std::vector<Sample> samples;
  for (const std::string_view set : {"easy-ham-1", "easy-ham-2", "hard-ham-1", "spam-1", "spam-2"}) {
    size_t index = 0;
    for (const std::string& mail : testing_support::CorpusMails(set)) {
      const bool is_later = set == "hard-ham-1" ? index++ % 2 == 0 : set.ends_with('1');
      if (!is_later || !only_older) samples.push_back({mail.substr(0, kReadSize), set.starts_with("spam"), is_later});
    }
  }
  return samples;
}

unsigned Score(const Mailshell& engine, const Sample& sample, std::string* explanation = nullptr) {
  MailshellMsg message(engine);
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

void Initialize(Mailshell& engine) {
  if (engine.initialize() != kSuccess) throw std::runtime_error("The rules do not load.");
}

struct Tally {
  void Count(const Sample& sample) { ++(sample.is_spam ? spam : good); }
  int spam = 0;
  int good = 0;
};

void PrintVerdicts(const char* sets, const Tally& taken, const Tally& all) {
  if (all.spam == 0) return;
  printf("%-6s spam caught %4d of %4d (%4.1f %%), good mail lost %d of %4d (%.2f %%)\n", sets, taken.spam, all.spam,
         100.0 * taken.spam / all.spam, taken.good, all.good, 100.0 * taken.good / all.good);
}

void MeasureVerdicts(const std::string& folder, const RuleFile& file, const std::vector<Sample>& samples) {
  Mailshell engine(folder);
  Initialize(engine);
  std::map<std::string, Tally> hits;
  std::map<std::string, Tally> all, taken;  // by sets
  for (const Sample& sample : samples) {
    std::string explanation;
    const bool is_taken = Score(engine, sample, &explanation) >= kDefaultThreshold;
    std::string names;
    for (std::string_view line : Split(explanation, "\n")) {
      const std::string name(TakeWord(&line));
      hits[name].Count(sample);
      names += " " + name;
    }
    if (is_taken && !sample.is_spam && !sample.is_later) printf("An older good mail is lost by%s\n", names.c_str());
    for (const char* sets : {sample.is_later ? "later" : "older", "all"}) {
      all[sets].Count(sample);
      if (is_taken) taken[sets].Count(sample);
    }
  }
  printf("%-24s %6s %6s %6s\n", "Rule", "weight", "spam", "good");
  for (const Rule& rule : file.rules) {
    printf("%-24s %6d %6d %6d\n", rule.name.c_str(), rule.weight, hits[rule.name].spam, hits[rule.name].good);
  }
  printf("\nTargets: at least 40 %% caught, at most 0.1 %% lost\n");
  for (const char* sets : {"older", "later", "all"}) PrintVerdicts(sets, taken[sets], all[sets]);
}

// For each rule nine more, as long as it and for the same place. Their phrases are of words as often as mail has them,
// so the search meets their beginnings all the time.
std::string NineTimesAsMany(const RuleFile& file, const std::vector<Sample>& samples) {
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
  std::string rules = "more\n";
  for (const Rule& rule : file.rules) {
    for (int i = 0; i < 9; ++i) {
      std::string pattern;
      while (pattern.size() < rule.pattern.size()) {
        pattern += text::Format(R"(|\b%s (?:%s|%s) %ss?\b)", word(), word(), word(), word());
      }
      rules += text::Format("%s_%d 1 %s %s\n", rule.name, i, kPlaceNames[rule.place], pattern.substr(1));
    }
  }
  return rules;
}

// The search learns its way as mail comes. So every other mail meets a new engine, and the rest one that has seen
// those.
std::array<double, 2> MeasureTime(const std::string& folder, size_t rules, const std::vector<Sample>& samples) {
  using testing_support::ProcessorMilliseconds;
  Mailshell engine(folder);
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
  const std::vector<Sample> samples = ReadCorpus(std::erase(arguments, "--older") > 0);
  const testing_support::TestInstallation installation;
  const std::string folder = sys::JoinPath(installation.folder(), "spamscore/core");
  const std::string path = sys::JoinPath(folder, "sc12.rules");
  if (!arguments.empty()) std::filesystem::copy(arguments[0], path, std::filesystem::copy_options::overwrite_existing);
  const RuleFile file = ReadRuleFile(path);
  MeasureVerdicts(folder, file, samples);

  printf("\nTarget: ten times as many rules cost at most three times as much\n");
  const auto few = MeasureTime(folder, file.rules.size(), samples);
  sys::ReplaceFile(sys::JoinPath(folder, "sc13.rules"), NineTimesAsMany(file, samples));
  const auto many = MeasureTime(folder, file.rules.size() * 10, samples);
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
