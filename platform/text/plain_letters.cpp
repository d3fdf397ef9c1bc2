/*
 * Sorts characters into kinds, together with the Latin letter or digit they pass for, and rewrites
 * texts by that. LetterOf answers from a table that Classify fills on first use with the help of
 * ICU. InPlainLetters lets IsPlain look through the text first, and hands its characters to a
 * Rewriter if something may change; lookalikes are replaced there when their word has ended, for
 * the whole word decides about them. WithLatinWords starts from that result, while
 * WithLettersJoined uses the same table to tell letters from the signs between them.
 */
#include "platform/text/plain_letters.h"

#include <unicode/uchar.h>
#include <unicode/unorm2.h>
#include <unicode/uscript.h>
#include <unicode/uspoof.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <array>
#include <map>
#include <memory>
#include <optional>
#include <vector>

#include "platform/text/characters.h"
#include "platform/text/compare.h"

namespace text {
namespace {

constexpr char32_t kFirstMask = 0x250;  // no letter below poses as another one
// The first two planes of Unicode. LetterOf settles what lies above without a table.
constexpr char32_t kTableSize = 0x20000;
constexpr char16_t kSoftHyphen = 0xAD;

// The kind decides what Rewriter does: kOther ends a word, kLatin makes it a Latin one, kLookalike
// is replaced if the word is Latin, kRareLookalike makes it Latin by itself, and kOfWord is kept
// as it is. kAccent joins the letter before it or goes, and kDropped goes.
enum class Kind : std::uint8_t { kOther, kLatin, kLookalike, kRareLookalike, kOfWord, kAccent, kDropped };

struct Letter {
  char16_t plain = 0;  // 0 for one that is what it seems
  Kind kind = Kind::kOther;
};

// Latin letters that Unicode doesn't name as such, and letters that people take for Latin ones though Unicode does not.
constexpr std::u32string_view kSmallCapitals = U"ᴀʙᴄᴅᴇꜰɢʜɪᴊᴋʟᴍɴᴏᴘʀꜱᴛᴜᴠᴡʏᴢɑɡ", kOthers = U"пεχωηզᏆӏᑎ";
// These match the letters above by position, so a letter added there needs its partner at the same
// place here.
constexpr std::string_view kOfSmallCapitals = "abcdefghijklmnoprstuvwyzag", kOfOthers = "nexwnqIlN";
// Their alphabets are in use, but hardly any word has them.
constexpr std::u32string_view kRareLetters = U"ЅѕӏԁԚԛԜԝѵϲϳ";

// What follows the first one is shown backwards, up to the second one or the end of the line.
constexpr char32_t kBackwards = 0x202E, kEndOfBackwards = 0x202C;

bool IsLatin(char32_t code) {
  // 0xD7 and 0xF7 are the signs for times and divided by, amid the letters of Latin-1.
  return IsLetter(code) || (code >= 0xC0 && code < kFirstMask && code != 0xD7 && code != 0xF7);
}

bool IsAccent(char32_t code) {
  return code >= 0x300 && code < 0x370;
}

bool IsLineOnLetter(char32_t code) {
  return (code >= 0x332 && code <= 0x338) || (code >= 0x20D0 && code <= 0x20F0);
}

// Some letters are empty, such as those of Braille and Hangul.
bool IsBlank(char32_t code) {
  constexpr char32_t kEmptyLetters[] = {0x115F, 0x1160, 0x2800, 0x3164, 0xFFA0};
  return (U_GET_GC_MASK(UChar32(code)) & U_GC_Z_MASK) || std::ranges::count(kEmptyLetters, code) > 0;
}

// Mail programs leave out control characters, but for those that part words.
constexpr bool IsLeftOut(char32_t code) {
  const bool is_control = code < ' ' || (code >= 0x7F && code < 0xA0);
  return code == kSoftHyphen ||
         (is_control && code != '\t' && code != '\n' && code != '\f' && code != '\r' && code != 0x85);
}

bool HasNoWidth(char32_t code) {
  const bool is_format = U_GET_GC_MASK(UChar32(code)) & U_GC_CF_MASK;
  // Prepended marks, such as the Arabic number sign, are format characters, too, but are drawn, so
  // they stay.
  return u_hasBinaryProperty(UChar32(code), UCHAR_DEFAULT_IGNORABLE_CODE_POINT) ||
         (is_format && !u_hasBinaryProperty(UChar32(code), UCHAR_PREPENDED_CONCATENATION_MARK));
}

// The one ASCII letter or digit that Unicode takes the character for, or 0.
char16_t CompatibleWith(char32_t code) {
  static const UNormalizer2* const normalizer = [] {
    UErrorCode status = U_ZERO_ERROR;
    return unorm2_getNFKCInstance(&status);
  }();
  UErrorCode status = U_ZERO_ERROR;
  char16_t plain[4];
  // The result is the length of the decomposition, or negative if there is none. "№" gives the two
  // letters "No" and so is no single letter, while "ℂ" gives "C".
  const bool is_one = normalizer && unorm2_getDecomposition(normalizer, UChar32(code), plain, 4, &status) == 1;
  return is_one && U_SUCCESS(status) && (IsLetter(plain[0]) || IsDigit(plain[0])) ? plain[0] : u'\0';
}

// The letter and the accent as one, or 0.
char16_t Composed(char16_t letter, char32_t accent) {
  static const UNormalizer2* const normalizer = [] {
    UErrorCode status = U_ZERO_ERROR;
    return unorm2_getNFCInstance(&status);
  }();
  // What doesn't fit one unit is refused, since the caller puts the result in the place of a
  // single unit.
  const UChar32 both = normalizer ? unorm2_composePair(normalizer, letter, UChar32(accent)) : -1;
  return both > 0 && both <= 0xFFFF ? char16_t(both) : u'\0';
}

// Whom people take a letter for, by Unicode's list of confusable characters. Accents don't count.
class Lookalikes {
 public:
  // The keys are looks, not letters, and a later entry replaces an earlier one with the same look.
  // So the order matters: ASCII letters win over small capitals, and l, which shares its look with
  // I, wins over I. Find tells those two apart again.
  Lookalikes() {
    for (size_t i = 0; i < kSmallCapitals.size(); ++i) letters_[LookOf(kSmallCapitals[i])] = kOfSmallCapitals[i];
    for (const char first : {'A', 'a'}) {
      for (int i = 0; i < 26; ++i) letters_[LookOf(char32_t(first + i))] = char(first + i);
    }
  }

  char16_t Find(char32_t code) const {  // or 0
    const auto found = letters_.find(LookOf(code));
    if (found == letters_.end()) return 0;
    const bool is_capital = u_charType(UChar32(code)) != U_LOWERCASE_LETTER;
    // Cyrillic І has the look of l but is a capital, so it becomes I.
    return found->second == 'l' && is_capital ? u'I' : char16_t(found->second);
  }

 private:
  std::u16string LookOf(char32_t code) const {
    char16_t letter[2], look[32];
    UErrorCode status = U_ZERO_ERROR;
    const auto units = std::int32_t(PutUtf16(code, letter) - letter);
    const auto size = size_t(uspoof_getSkeleton(checker_.get(), 0, letter, units, look, 32, &status));
    std::u16string all(look, U_SUCCESS(status) ? size : 0);
    // With the accents gone, "ạ" and "a" have the same key.
    std::erase_if(all, IsAccent);
    return all;
  }

  struct Close {
    void operator()(USpoofChecker* checker) const { uspoof_close(checker); }
  };
  // Has to be declared before letters_ or at least be ready before the constructor's body runs,
  // since LookOf needs it for each key.
  std::unique_ptr<USpoofChecker, Close> checker_{[] {
    UErrorCode status = U_ZERO_ERROR;
    return uspoof_open(&status);
  }()};
  std::map<std::u16string, char> letters_;
};

bool IsAccented(char32_t code) {
  return u_getIntPropertyValue(UChar32(code), UCHAR_DECOMPOSITION_TYPE) == U_DT_CANONICAL;
}

// Not so Chinese and Korean, which have most letters.
bool IsOfAlphabet(char32_t code) {
  return (U_GET_GC_MASK(UChar32(code)) & U_GC_L_MASK) && !u_hasBinaryProperty(UChar32(code), UCHAR_IDEOGRAPHIC) &&
         u_getIntPropertyValue(UChar32(code), UCHAR_HANGUL_SYLLABLE_TYPE) == U_HST_NOT_APPLICABLE;
}

const Lookalikes& AllLookalikes() {
  static const Lookalikes lookalikes;
  return lookalikes;
}

Letter ClassifyLetter(char32_t code) {
  UErrorCode status = U_ZERO_ERROR;
  const UScriptCode script = uscript_getScript(UChar32(code), &status);
  const size_t other = kOthers.find(code);
  // The letters picked by hand come before ICU's list. An accented letter such as "ё" or "ệ" is
  // what it seems, though its look without the accent is that of a Latin one; otherwise Vietnamese
  // words would lose their accents.
  const char16_t plain = other != kOthers.npos ? char16_t(kOfOthers[other])
                         : IsAccented(code)    ? u'\0'
                                               : AllLookalikes().Find(code);
  if (script == USCRIPT_LATIN) return {plain, Kind::kLatin};
  if (plain == 0) return {0, Kind::kOfWord};
  // Scripts of limited use, such as Cherokee and Lisu, count as rare as a whole.
  const bool is_rare =
      uscript_getUsage(script) != USCRIPT_USAGE_RECOMMENDED || kRareLetters.find(code) != kRareLetters.npos;
  return {plain, is_rare ? Kind::kRareLookalike : Kind::kLookalike};
}

// The order of these questions matters. Hangul fillers have no width for Unicode and would vanish
// if they were not found blank first. The lines from 0x332 to 0x338 lie among the accents, and
// would be joined to a letter if they were not dropped before.
Letter Classify(char32_t code) {
  if (IsLeftOut(code)) return {0, Kind::kDropped};
  if (code < kFirstMask) return {0, IsLatin(code) ? Kind::kLatin : Kind::kOther};
  if (IsBlank(code)) return {u' ', Kind::kOther};
  if (HasNoWidth(code) || IsLineOnLetter(code)) return {0, Kind::kDropped};
  if (const char16_t plain = CompatibleWith(code)) return {plain, Kind::kLatin};
  // White on black, in circles and in boxes.
  for (const char32_t first : {0x1F150, 0x1F170}) {
    if (code >= first && code < first + 26) return {char16_t(u'A' + (code - first)), Kind::kLatin};
  }
  if (IsAccent(code)) return {0, Kind::kAccent};
  if (IsOfAlphabet(code)) return ClassifyLetter(code);
  return {0, U_GET_GC_MASK(UChar32(code)) & (U_GC_L_MASK | U_GC_M_MASK) ? Kind::kOfWord : Kind::kOther};
}

Letter LetterOf(char32_t code) {
  // The first call fills all 131,072 entries; later ones just look them up.
  static const std::vector<Letter> letters = [] {
    std::vector<Letter> table(kTableSize);
    for (char32_t code = 0; code < kTableSize; ++code) table[code] = Classify(code);
    return table;
  }();
  constexpr char32_t kTags = 0xE0000;  // of no width
  // The mask leaves 0xE0000 to 0xE0FFF to be dropped. Anything else up here ends a word.
  return code < kTableSize ? letters[code] : Letter{0, (code & ~0xFFFu) == kTags ? Kind::kDropped : Kind::kOther};
}

// Most signs beside the letters, such as quotation marks, change nothing.
bool IsPlain(std::u16string_view text) {
  for (const char16_t *at = text.data(), *const end = at + text.size(); at != end;) {
    const bool is_common = *at >= ' ' && *at < 0x7F;
    if (is_common || (*at < kFirstMask && !IsLeftOut(*at))) {
      ++at;
      continue;
    }
    const Letter letter = LetterOf(TakeUtf16(at, end));
    if (letter.plain != 0 || letter.kind == Kind::kDropped || letter.kind == Kind::kAccent) return false;
  }
  return true;
}

// A capital I behind a small letter is taken for an l.
char16_t PlainIn(std::u16string_view text, size_t at, char16_t plain) {
  // In "раураІ" the last letter looks like a capital I, but behind the small a it reads as the l
  // of paypal.
  return plain == u'I' && at > 0 && text[at - 1] >= u'a' && text[at - 1] <= u'z' ? u'l' : plain;
}

// Writes a text anew, and looks back at each word that has ended.
class Rewriter {
 public:
  explicit Rewriter(std::u16string* out) : out_(*out) {}

  void Add(char32_t code) {
    const Letter letter = LetterOf(code);
    switch (letter.kind) {
      case Kind::kDropped:
        if (code == kBackwards || code == kEndOfBackwards) EndBackwards();
        // The position is taken after an earlier run has been turned, so two runs never overlap.
        if (code == kBackwards) backwards_from_ = out_.size();
        return;
      case Kind::kAccent:
        // "s" and U+030C become "š" in place. "c" and U+0323 have no common character, so the
        // accent is lost.
        if (const char16_t both = out_.empty() ? u'\0' : Composed(out_.back(), code)) out_.back() = both;
        return;
      case Kind::kOther:
        EndWord();
        if (code == '\n') EndBackwards();
        break;
      case Kind::kLatin:
        is_latin_ = true;
        break;
      case Kind::kRareLookalike:
        is_latin_ = true;
        [[fallthrough]];
      case Kind::kLookalike:
        // Just noted for now, since the Latin letter may be yet to come: in "раypal" the first two
        // letters wait for the y. The size before appending is the letter's index.
        lookalikes_.emplace_back(out_.size(), letter.plain);
        break;
      case Kind::kOfWord:
        break;
    }
    const bool is_replaced = letter.plain != 0 && (letter.kind == Kind::kOther || letter.kind == Kind::kLatin);
    char16_t units[2];
    out_.append(units, PutUtf16(is_replaced ? letter.plain : code, units));
  }

  void Finish() {
    // Without this call, the last word would keep its lookalikes and an open backwards run would
    // stay unturned.
    EndWord();
    EndBackwards();
  }

 private:
  void EndWord() {
    if (is_latin_) {
      // Goes from left to right, because PlainIn looks at the letter before, which has to be Latin
      // by then.
      for (const auto& [at, plain] : lookalikes_) out_[at] = PlainIn(out_, at, plain);
    }
    lookalikes_.clear();
    is_latin_ = false;
  }

  void EndBackwards() {
    if (!backwards_from_) return;
    // The noted positions would be wrong once the letters have moved, so the word is settled
    // first.
    EndWord();
    std::u16string turned;
    for (std::u16string_view rest = std::u16string_view(out_).substr(*backwards_from_); !rest.empty();) {
      // The halves of a surrogate pair keep their order: "😀!won" becomes "now!😀".
      const size_t units = rest.size() > 1 && U16_IS_TRAIL(rest.back()) ? 2 : 1;
      turned += rest.substr(rest.size() - units);
      rest.remove_suffix(units);
    }
    out_.replace(*backwards_from_, turned.size(), turned);
    backwards_from_.reset();
  }

  std::u16string& out_;
  std::vector<std::pair<size_t, char16_t>> lookalikes_;  // of this word
  bool is_latin_ = false;
  std::optional<size_t> backwards_from_;
};

constexpr size_t kLeastApart = 3;   // letters that are one word
constexpr size_t kMostBetween = 3;  // signs between two of them

inline bool IsOfWord(char16_t unit) {
  static constexpr auto kAscii = [] {
    std::array<bool, 0x80> table = {};
    for (char16_t c = 0; c < 0x80; ++c) table[c] = IsLetter(c) || IsDigit(c);
    return table;
  }();
  // Each half of a surrogate pair counts, so such a character is two units wide and is never a
  // word of one letter.
  return unit < 0x80 ? kAscii[unit] : LetterOf(unit).kind != Kind::kOther || U16_IS_SURROGATE(unit);
}

}  // namespace

std::u16string WithLettersJoined(std::u16string_view text, size_t around) {
  std::u16string joined;
  size_t copied = 0;
  const auto copy_until = [&](size_t end) {
    std::u16string_view rest = text.substr(copied, end - copied);
    // Up to `around` units are kept on either side. Halving the size rather than doubling `around`
    // avoids an overflow with npos, which thus means no cut at all.
    if (rest.size() / 2 > around) {
      // Cuts at a blank, so that no word is torn. If none is within reach, npos + 1 is 0 and
      // nothing of this side is kept.
      if (copied > 0) joined += rest.substr(0, rest.rfind(u' ', around) + 1);
      joined += u"\u2026";
      rest.remove_prefix(end < text.size() ? std::min(rest.find(u' ', rest.size() - around), rest.size())
                                           : rest.size());
    }
    joined += rest;
  };
  size_t first = 0, last = 0, count = 0, step = 0;  // of the letters that may be a word
  const auto end_word = [&] {
    // A run that is too short stays uncopied and comes along with the text before the next word,
    // or with the rest at the end.
    if (count < kLeastApart) return;
    copy_until(first);
    for (size_t at = first; at <= last; at += step) joined += text[at];
    copied = last + 1;
  };
  const auto take = [&](size_t begin) {  // a word of one letter or digit
    const bool is_letter = !IsDigit(text[begin]);
    const auto between = [&](size_t letter) { return text.substr(letter + 1, step - 1); };
    // The second letter sets the distance, and each later one needs the same distance and the same
    // signs between. In "W i n   c a s h" the distance grows from 2 to 4 at the c, so "Win" ends
    // there and "cash" begins.
    const bool goes_on = is_letter && count > 0 && begin - last <= kMostBetween + 1 &&
                         (count == 1 || (begin - last == step && between(last) == between(first)));
    if (!goes_on) {
      end_word();
      first = begin;
      count = 0;
    }
    step = begin - last;
    last = begin;
    // A digit leaves the count at 0, so the letter behind it starts a new run.
    count += is_letter;
  };
  unsigned of_word = 0;  // a bit for each unit so far
  for (size_t at = 0; at < text.size(); ++at) {
    of_word = of_word << 1 | IsOfWord(text[at]);
    // A unit of a word between two that are not is seen one step late, hence at - 1. The bits
    // start as 0, so the beginning of the text counts as a sign; its end is dealt with below the
    // loop.
    if ((of_word & 0b111) == 0b010) [[unlikely]]
      take(at - 1);
  }
  if ((of_word & 0b11) == 0b01) take(text.size() - 1);
  end_word();
  if (copied > 0) copy_until(text.size());
  return joined;
}

// The result points into either the text or `room`, so both have to outlive it. The text must not
// lie in `room`, which is cleared before the text is read.
std::u16string_view InPlainLetters(std::u16string_view text, std::u16string* room) {
  if (!IsPlain(text)) {
    room->clear();
    room->reserve(text.size());
    Rewriter rewriter(room);
    for (const char16_t *at = text.data(), *const end = at + text.size(); at != end;) rewriter.Add(TakeUtf16(at, end));
    rewriter.Finish();
    text = *room;
  }
  return text;
}

std::u16string WithLatinWords(std::u16string_view text) {
  constexpr size_t kLeastLetters = 5;               // of shorter words, some mean something in both alphabets
  constexpr char16_t kFirst = 0x370, kEnd = 0x590;  // Greek, Cyrillic and Armenian
  // A unit below kFirst wraps round to a large number, so one comparison checks both ends.
  const auto is_foreign = [](char16_t unit) { return char16_t(unit - kFirst) < kEnd - kFirst; };
  if (std::ranges::none_of(text, is_foreign)) return {};
  std::u16string room, read;
  // Words that mix alphabets are Latin after this, so they don't count as foreign below.
  text = InPlainLetters(text, &room);
  const bool is_latin_text = std::ranges::count_if(text, IsLatin) > std::ranges::count_if(text, is_foreign);
  for (size_t at = 0; at < text.size(); ++at) {
    const size_t begin = at;
    bool is_lookalike = true;
    // A single letter without a Latin look keeps the whole word as it is.
    for (; at < text.size() && is_foreign(text[at]); ++at) is_lookalike &= LetterOf(text[at]).plain != 0;
    // In "Get рау now" six Latin letters outnumber three others, so the short word becomes "pay".
    if (at == begin || !is_lookalike || (at - begin < kLeastLetters && !is_latin_text)) continue;
    if (read.empty()) read = text;
    for (size_t i = begin; i < at; ++i) read[i] = PlainIn(read, i, LetterOf(text[i]).plain);
  }
  return read;
}

std::u16string_view WithoutAccents(std::u16string_view text, std::u16string* room) {
  constexpr char16_t kFirst = 0xC0, kEnd = 0x2000;
  // One unit for each code from kFirst on, itself if it has no Latin base. Cyrillic "й" thus keeps
  // its breve.
  static const std::u16string bases = [] {
    std::u16string table;
    for (char16_t code = kFirst; code < kEnd; ++code) {
      UErrorCode status = U_ZERO_ERROR;
      const char16_t base = uscript_getScript(code, &status) == USCRIPT_LATIN ? AllLookalikes().Find(code) : u'\0';
      table += base != 0 ? base : code;
    }
    return table;
  }();
  const auto is_accented = [](char16_t unit) { return unit >= kFirst && unit < kEnd && bases[unit - kFirst] != unit; };
  if (std::ranges::none_of(text, is_accented)) return text;
  *room = text;
  // One unit replaces one unit, so positions in the text hold in the result, too.
  for (char16_t& unit : *room) {
    if (is_accented(unit)) unit = bases[unit - kFirst];
  }
  return *room;
}

}  // namespace text
