/*
 * Makes up test mails from two fixed sets of phrases and takes them the whole way through the
 * filter. Texts are taught to a token file, the two token files are merged into the weights file,
 * and a verdict is read from that one. The steps share nothing but the files on the disk, so a
 * verdict knows only what was taught before the last MakeWeights.
 */
#include "outside/spamcore/testing/training.h"

#include <random>

#include "platform/com/error.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/convert.h"

namespace spamcore_testing {
namespace {

using Phrases = std::array<const char*, 12>;
constexpr Phrases kSpamPhrases = {
    "claim your prize today",  "cheap pills without prescription", "you are our lucky winner",
    "earn money from home",    "act now before it ends",           "lowest mortgage rates ever",
    "no risk and no catch",    "one million dollars await you",    "click here to order",
    "satisfaction guaranteed", "this offer is strictly limited",   "lose weight while you sleep"};
constexpr Phrases kGoodPhrases = {
    "the minutes are attached", "shall we meet on tuesday",       "thanks for the review",
    "the build is green again", "my train is running late",       "see the figures for march",
    "lunch is in the canteen",  "the draft needs another look",   "greetings to your family",
    "the printer works again",  "we moved the workshop upstairs", "could you ring the supplier"};

// The number is the seed, so it gives the same text in every run. One is added because this
// generator turns seed 0 into 1: numbers 0 and 1 would draw the same phrases.
std::string TextOf(const Phrases& phrases, int number) {
  std::minstd_rand random(unsigned(number) + 1);
  // The first value after a small seed is just the seed times 48271, so the first phrase would
  // repeat every twelve numbers.
  random.discard(2);
  std::string text;
  for (int i = 0; i < 10; ++i) text.append(phrases[random() % phrases.size()]).append(". ");
  return text + "ref" + std::to_string(number);
}

std::string DataFile(const char* name) {
  return sys::JoinPath(sys::JoinPath(sys::InstallationFolder(), "Data"), name);
}

}  // namespace

std::string SpamText(int number) {
  return TextOf(kSpamPhrases, number);
}

std::string GoodText(int number) {
  return TextOf(kGoodPhrases, number);
}

std::vector<std::string> Texts(std::string (*make)(int), int count, int first) {
  std::vector<std::string> texts;
  for (int i = 0; i < count; ++i) texts.push_back(make(first + i));
  return texts;
}

Files::Files() : weights(DataFile("weights.bsp")), spam(DataFile("spam.tok")), good(DataFile("ham.tok")) {}

HRESULT Teach(const std::string& token_file, const std::vector<std::string>& texts) {
  const std::u16string path = text::FromUtf8(token_file);
  Spamcore::CSpamFilter filter;
  for (const std::string& text : texts) filter.ExtractTokens(text.c_str(), ULONG(text.size() + 1));
  Spamcore::LockHandle lock;
  if (const HRESULT result = filter._lock(path, &lock); FAILED(result)) return result;
  // The result is not looked at, since there is no file yet at the first teaching. That of Save
  // decides.
  filter.Load(path, 0);
  return filter.Save(path);
}

HRESULT MakeWeights(const Files& files) {
  return SpamcoreLW::MakeWeightsFile(text::FromUtf8(files.weights), text::FromUtf8(files.spam),
                                     text::FromUtf8(files.good));
}

LONG VerdictOn(const std::string& text, const Files& files) {
  Spamcore::CSpamFilter filter;
  com::Check(filter.Load(text::FromUtf8(files.weights), 0));
  // Not 0, so that a verdict left unwritten does not look like too little knowledge.
  LONG verdict = E_FAIL;
  com::Check(filter.Filter(text.data(), ULONG(text.size()), &verdict));
  return verdict;
}

}  // namespace spamcore_testing
