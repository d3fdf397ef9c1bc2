/*
 * Gives two spam filters the same shape, so that a benchmark can train and question both alike.
 * Ours turns mails into token texts, gathers them in one token file for spam and one for good
 * mail, and makes a weights file that judging loads. Bogofilter runs as a program that gets a list
 * of paths and writes its answers to a file. What was learnt passes from learn to judge through
 * the folder alone, so both need the same one, in that order. Answers come in the order of the
 * mails.
 */
#include "modules/bayesmod/bench/filters.h"

#include <fstream>

#include "modules/tokengen/tokengen.h"
#include "outside/spamcore/spamcore.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "platform/text/convert.h"

namespace bayes_bench {
namespace {

template <class Use>
void ForTokenTexts(const Paths& mails, Use use) {
  CTokengen generator;
  com::Check(generator.Init());
  for (const std::string& path : mails) {
    char* tokens = nullptr;
    ULONG length = 0;
    const auto mail = com::NewMemoryStream(sys::ReadWholeFile(path).value());
    com::Check(generator.Generate(mail.get(), &tokens, &length, StreamOption::kStream, true));
    // The text is valid only during this call, as its buffer is given back right after.
    use(tokens, length);
    generator.FreeBuffer(tokens, length);
  }
  generator.UnInit();
}

void OursLearns(const std::string& folder, const Paths& spam, const Paths& good) {
  const auto learn = [&](const char* name, const Paths& mails) {
    Spamcore::CSpamFilter filter;
    ForTokenTexts(mails, [&](const char* text, ULONG length) { com::Check(filter.ExtractTokens(text, length)); });
    const std::u16string path = text::FromUtf8(folder + name);
    com::Check(filter.Save(path));
    return path;
  };
  // The two calls of learn may run in either order, which does no harm, as each has its own filter
  // and file.
  com::Check(SpamcoreLW::MakeWeightsFile(text::FromUtf8(folder + "/weights.bsp"), learn("/spam.tok", spam),
                                         learn("/ham.tok", good)));
}

std::vector<Answer> OursJudges(const std::string& folder, const Paths& mails) {
  Spamcore::CSpamFilter filter;
  com::Check(filter.Load(text::FromUtf8(folder + "/weights.bsp"), 0));
  std::vector<Answer> answers;
  ForTokenTexts(mails, [&](const char* text, ULONG length) {
    LONG verdict = 0;
    com::Check(filter.Filter(text, length, &verdict));
    // The sign is turned because a higher score must mean spam: a verdict of -300,000 scores
    // 300,000.
    answers.push_back({verdict < 0, -double(verdict)});
  });
  return answers;
}

// With its defaults and in its bulk mode. Gives the path of its output.
std::string RunBogofilter(const std::string& folder, const std::string& options, const Paths& mails) {
  const std::string list = folder + "/list", output = folder + "/output";
  std::ofstream names(list);
  for (const std::string& path : mails) names << path << '\n';
  // Writes out what is still buffered, before the program reads the list.
  names.close();
  const std::string command = "bogofilter -C -b -d '" + folder + "' " + options + " <'" + list + "' >'" + output + "'";
  const int status = std::system(command.c_str());
  // Bogofilter exits with 0, 1 or 2 for spam, good and unsure, so only a higher status is a
  // failure.
  constexpr int kLastVerdict = 2;
  if (!WIFEXITED(status) || WEXITSTATUS(status) > kLastVerdict) throw std::runtime_error("This failed: " + command);
  return output;
}

void BogofilterLearns(const std::string& folder, const Paths& spam, const Paths& good) {
  RunBogofilter(folder, "-s", spam);
  RunBogofilter(folder, "-n", good);
}

// A line is the path, S for "Spam" or another letter, and the score.
std::vector<Answer> BogofilterJudges(const std::string& folder, const Paths& mails) {
  std::ifstream output(RunBogofilter(folder, "-T", mails));
  std::vector<Answer> answers;
  for (const std::string& path : mails) {
    std::string line;
    // Answers are matched to mails by their order, and the path at the start of the line confirms
    // it.
    if (!std::getline(output, line) || !line.starts_with(path)) throw std::runtime_error("No answer for " + path);
    // In "a/7 S 0.99" the path has 3 characters, so the letter is at 4 and the score is read from
    // 5 on; stod skips the space.
    answers.push_back({line.at(path.size() + 1) == 'S', std::stod(line.substr(path.size() + 2))});
  }
  return answers;
}

}  // namespace

const Filter kOurs = {"ours", OursLearns, OursJudges};
const Filter kBogofilter = {"bogofilter", BogofilterLearns, BogofilterJudges};

}  // namespace bayes_bench
