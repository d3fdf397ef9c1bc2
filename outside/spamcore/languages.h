// The words that every longer text of a language has, whatever it is about.
#pragma once

#include <vector>

#include "outside/spamcore/words.h"

namespace Spamcore {

// The places of those tokens that are such words of the text's language, which is the one with the most of them. None
// for a text with less than two, or in a language that is not listed.
std::vector<size_t> CommonWordsIn(const Tokens& tokens);

}  // namespace Spamcore
