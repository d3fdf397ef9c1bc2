// A small random generator and a reversible scrambling of texts. Neither keeps a secret.
#pragma once

#include "common/util/text_arg.h"
#include "platform/text/types.h"

namespace util {

// One state for the process, of 16 bits.
void HlpRandomSeed(WORD seed);
DWORD HlpRandom(DWORD limit);  // below the limit

// Two lower-case letters for each byte of the text's UTF-8 form.
void HlpScramble(const TextArg& text, TextOut scrambled);
int HlpUnscramble(const TextArg& scrambled, TextOut text);  // 0 for what is no scrambled text

}  // namespace util
