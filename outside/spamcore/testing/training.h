// Made-up mail for tests of the Bayesian filter, and the calls by which a trainer teaches it.
#pragma once

#include <string>
#include <vector>

#include "outside/spamcore/spamcore.h"

namespace spamcore_testing {

// Some dozens of words in one line. No two numbers give the same text.
std::string SpamText(int number);
std::string GoodText(int number);
std::vector<std::string> Texts(std::string (*make)(int), int count, int first = 0);

// Where a new installation has its three files.
struct Files {
  Files();  // those of the installation that the process works in

  std::string weights;
  std::string spam;
  std::string good;
};

// Extracts the texts and saves them under the file's lock.
HRESULT Teach(const std::string& token_file, const std::vector<std::string>& texts);
HRESULT MakeWeights(const Files& files = {});
// The verdict on a text, by a weights file.
LONG VerdictOn(const std::string& text, const Files& files = {});

}  // namespace spamcore_testing
