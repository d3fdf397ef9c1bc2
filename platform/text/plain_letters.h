// Letters that pose as others. Whoever reads "𝕚ℂ𝕝𝕠𝕦𝕕", or "раypal" with two Cyrillic letters, takes them for iCloud and
// paypal. Whoever looks for words in a text or weighs them asks here first.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace text {

// The text as it is taken by its readers. Most texts are what they seem and come back as they are; another one is
// written into `room`. These become the letters A to Z, a to z and digits that they look like:
// - those of formulas and of East Asian width, in circles and boxes, raised or lowered, and small capitals;
// - Cyrillic, Greek and Armenian ones in a word that has Latin letters, too, or one that hardly any word has.
// All other words of these alphabets stay. Lines through or below a letter go, and so do accents that no alphabet has
// on it, and what has no width. Empty letters are blanks, and what is written backwards to be shown forwards is turned
// round.
//
// A word becomes the same wherever it stands, so a text and the words that are looked for in it still agree.
PLATFORM_API std::u16string_view InPlainLetters(std::u16string_view text, std::u16string* room);

// For a second look: the text with a word in place of letters that stand apart, such as "c a s i n o" or "c.a.s.i.n.o",
// or nothing if none do. Of what is further away from such words than `around`, only "…" is left.
constexpr size_t kPhraseAround = 500;
PLATFORM_API std::u16string WithLettersJoined(std::u16string_view text, size_t around = std::u16string_view::npos);

// For a second look, too: the text with Latin words in place of those that are written wholly in Cyrillic or Greek
// letters and look like them, such as "раураІ", or nothing if it has none. Short ones may be words of their own
// language, such as "рот", and stay in a text that is mostly written in these letters.
PLATFORM_API std::u16string WithLatinWords(std::u16string_view text);

// For whoever looks for words however they are accented: "cạsínó" is "casino". The text comes back as above.
PLATFORM_API std::u16string_view WithoutAccents(std::u16string_view text, std::u16string* room);

}  // namespace text
