// Made-up letters, and what the Bayesian filter learns of them. A test program that uses them links `tokengen`.
#pragma once

#include "modules/tokengen/tokengen.h"
#include "outside/spamcore/testing/training.h"
#include "platform/com/error.h"
#include "platform/com/stream.h"
#include "tests/served_suite.h"

namespace suite_testing {

inline Letter LetterOf(std::string (*make)(int), int number) {
  const std::string text = make(number);
  return {.subject = text.substr(0, text.find('.')), .body = text + "\r\n"};
}

// The letters from `first` on, as a trainer reads them.
inline std::vector<std::string> TokenTexts(std::string (*make)(int), int count, int first = 0) {
  CTokengen generator;
  com::Check(generator.Init());
  std::vector<std::string> texts;
  for (int number = first; number < first + count; ++number) {
    char* tokens = nullptr;
    ULONG length = 0;
    const auto mail = com::NewMemoryStream(LetterOf(make, number).Text());
    com::Check(generator.Generate(mail.get(), &tokens, &length, StreamOption::kStream, true));
    texts.push_back(tokens);
    generator.FreeBuffer(tokens, length);
  }
  generator.UnInit();
  return texts;
}

// So much that the filter judges mail.
inline void TeachLetters() {
  using namespace spamcore_testing;
  com::Check(Teach(Files().spam, TokenTexts(SpamText, Spamcore::kLeastMails)));
  com::Check(Teach(Files().good, TokenTexts(GoodText, Spamcore::kLeastMails)));
  com::Check(MakeWeights());
}

}  // namespace suite_testing
