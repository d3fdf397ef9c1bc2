#include "common/util/scramble.h"

#include <atomic>

namespace util {
namespace {

std::atomic<WORD> random_state = 1;

constexpr char kHighBase = 'a';
constexpr char kLowBase = 'k';

// The key byte of each place in the text.
BYTE KeyAt(size_t place) {
  return static_cast<BYTE>(0x5B + place * 29);
}

}  // namespace

void HlpRandomSeed(WORD seed) {
  random_state = seed;
}

DWORD HlpRandom(DWORD limit) {
  // These constants take the state through all its values.
  const WORD next = static_cast<WORD>(random_state * 25173u + 13849u);
  random_state = next;
  return limit == 0 ? 0 : next % limit;
}

void HlpScramble(const TextArg& text, TextOut scrambled) {
  std::string letters;
  for (const char c : text.Native()) {
    const int byte = static_cast<BYTE>(c) ^ KeyAt(letters.size() / 2);
    letters += static_cast<char>(kHighBase + (byte >> 4));
    letters += static_cast<char>(kLowBase + (byte & 15));
  }
  scrambled.SetNative(letters);
}

int HlpUnscramble(const TextArg& scrambled, TextOut text) {
  const std::string letters = scrambled.Native();
  if (letters.size() % 2 != 0) return 0;
  std::string bytes;
  for (size_t i = 0; i < letters.size(); i += 2) {
    const int high = letters[i] - kHighBase;
    const int low = letters[i + 1] - kLowBase;
    if (high < 0 || high > 15 || low < 0 || low > 15) return 0;
    bytes += static_cast<char>((high << 4 | low) ^ KeyAt(i / 2));
  }
  text.SetNative(bytes);
  return 1;
}

}  // namespace util
