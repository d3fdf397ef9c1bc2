#include "platform/text/plain_letters.h"

#include <unicode/uchar.h>
#include <unicode/unorm2.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "platform/text/characters.h"
#include "platform/text/compare.h"

namespace text {
namespace {

constexpr char32_t kFirstMask = 0x250;  // no letter below poses as another one
constexpr char32_t kTableSize = 0x20000;
constexpr char16_t kSoftHyphen = 0xAD;

enum class Kind : std::uint8_t { kOther, kLatin, kLookalike, kRareLookalike, kOfWord, kDropped };

struct Letter {
  char16_t plain = 0;  // 0 for one that is what it seems
  Kind kind = Kind::kOther;
};

struct Alphabet {
  std::u32string_view letters;
  std::string_view look_like;
};

// Small capitals, and signs for Latin letters that Unicode doesn't name as such.
constexpr Alphabet kLatinMasks[] = {
    {U"ᴀʙᴄᴅᴇꜰɢʜɪᴊᴋʟᴍɴᴏᴘʀꜱᴛᴜᴠᴡʏᴢɑɡ", "abcdefghijklmnoprstuvwyzag"},
};
constexpr Alphabet kLookalikes[] = {
    {U"АВЕІЈКМНОРСТУХҮ", "ABEIJKMHOPCTYXY"},
    {U"авгеіјкмнопрстухһү", "abreijkmhonpctyxhy"},
    {U"ΑΒΕΖΗΙΚΜΝΟΡΤΥΧ", "ABEZHIKMNOPTYX"},
    {U"αεικνορτυχωη", "aeikvoptuxwn"},
    {U"օոսհցզ", "onuhgq"},
};

constexpr Alphabet kRareLookalikes[] = {{U"ЅѕӏԁԚԛԜԝѵϲϳ", "SsldQqWwvcj"},
                                        {U"ꓮꓐꓚꓓꓰꓝꓖꓧꓲꓙꓗꓡꓟꓠꓳꓑꓣꓢꓔꓴꓦꓪꓫꓬꓜ", "ABCDEFGHIJKLMNOPRSTUVWXYZ"},
                                        {U"ᎪᏴᏟᎠᎬᏀᎻᎥᎫᏦᏞᎷᏢᎡᏚᎢᏙᎳᎩᏃ", "ABCDEGHiJKLMPRSTVWYZ"}};

// What follows the first one is shown backwards, up to the second one or the end of the line.
constexpr char32_t kBackwards = 0x202E, kEndOfBackwards = 0x202C;

bool IsLatin(char32_t code) {
  return IsLetter(code) || (code >= 0xC0 && code < kFirstMask && code != 0xD7 && code != 0xF7);
}

bool IsLineOnLetter(char32_t code) {
  return (code >= 0x332 && code <= 0x338) || (code >= 0x20D0 && code <= 0x20F0);
}

// Some letters are empty, such as those of Braille and Hangul.
bool IsBlank(char32_t code) {
  constexpr char32_t kEmptyLetters[] = {0x115F, 0x1160, 0x2800, 0x3164, 0xFFA0};
  return (U_GET_GC_MASK(UChar32(code)) & U_GC_Z_MASK) || std::ranges::count(kEmptyLetters, code) > 0;
}

// The one ASCII letter or digit that Unicode takes the character for, or 0.
char16_t CompatibleWith(char32_t code) {
  static const UNormalizer2* const normalizer = [] {
    UErrorCode status = U_ZERO_ERROR;
    return unorm2_getNFKCInstance(&status);
  }();
  UErrorCode status = U_ZERO_ERROR;
  char16_t plain[4];
  const bool is_one = normalizer && unorm2_getDecomposition(normalizer, UChar32(code), plain, 4, &status) == 1;
  return is_one && U_SUCCESS(status) && (IsLetter(plain[0]) || IsDigit(plain[0])) ? plain[0] : u'\0';
}

Letter Classify(char32_t code) {
  if (IsBlank(code)) return {u' ', Kind::kOther};
  if (u_hasBinaryProperty(UChar32(code), UCHAR_DEFAULT_IGNORABLE_CODE_POINT)) return {0, Kind::kDropped};
  if (const char16_t plain = CompatibleWith(code)) return {plain, Kind::kLatin};
  // White on black, in circles and in boxes.
  for (const char32_t first : {0x1F150, 0x1F170}) {
    if (code >= first && code < first + 26) return {char16_t(u'A' + (code - first)), Kind::kLatin};
  }
  if (IsLineOnLetter(code)) return {0, Kind::kDropped};
  return {0, U_GET_GC_MASK(UChar32(code)) & (U_GC_L_MASK | U_GC_M_MASK | U_GC_CF_MASK) ? Kind::kOfWord : Kind::kOther};
}

const std::vector<Letter>& Letters() {
  static const std::vector<Letter> letters = [] {
    std::vector<Letter> table(kTableSize);
    for (char32_t code = 0; code < kTableSize; ++code) {
      if (code >= kFirstMask)
        table[code] = Classify(code);
      else if (IsLatin(code))
        table[code].kind = Kind::kLatin;
    }
    const auto add = [&](std::span<const Alphabet> alphabets, Kind kind) {
      for (const auto& [masks, look_like] : alphabets) {
        for (size_t i = 0; i < masks.size(); ++i) table[masks[i]] = {char16_t(look_like[i]), kind};
      }
    };
    table[kSoftHyphen].kind = Kind::kDropped;
    add(kLatinMasks, Kind::kLatin);
    add(kLookalikes, Kind::kLookalike);
    add(kRareLookalikes, Kind::kRareLookalike);
    return table;
  }();
  return letters;
}

// Most signs beside the letters, such as quotation marks, change nothing.
bool IsPlain(std::u16string_view text) {
  for (const char16_t *at = text.data(), *const end = at + text.size(); at != end;) {
    if (*at < kFirstMask && *at != kSoftHyphen) {
      ++at;
      continue;
    }
    const char32_t code = TakeUtf16(at, end);
    const Letter letter = code < kTableSize ? Letters()[code] : Letter();
    if (letter.plain != 0 || letter.kind == Kind::kDropped) return false;
  }
  return true;
}

// Writes a text anew, and looks back at each word that has ended.
class Rewriter {
 public:
  explicit Rewriter(std::u16string* out) : out_(*out) {}

  void Add(char32_t code, const Letter& letter) {
    switch (letter.kind) {
      case Kind::kDropped:
        if (code == kBackwards || code == kEndOfBackwards) EndBackwards();
        if (code == kBackwards) backwards_from_ = out_.size();
        return;
      case Kind::kOther:
        EndWord();
        if (code == '\n') EndBackwards();
        if (letter.plain != 0) code = letter.plain;
        break;
      case Kind::kLatin:
        is_latin_ = true;
        if (letter.plain != 0) code = letter.plain;
        break;
      case Kind::kRareLookalike:
        is_latin_ = true;
        [[fallthrough]];
      case Kind::kLookalike:
        lookalikes_.emplace_back(out_.size(), letter.plain);
        break;
      case Kind::kOfWord:
        break;
    }
    char16_t units[2];
    out_.append(units, PutUtf16(code, units));
  }

  void Finish() {
    EndWord();
    EndBackwards();
  }

 private:
  void EndWord() {
    if (is_latin_) {
      for (const auto& [at, plain] : lookalikes_) out_[at] = plain;
    }
    lookalikes_.clear();
    is_latin_ = false;
  }

  void EndBackwards() {
    if (!backwards_from_) return;
    EndWord();
    std::u16string turned;
    for (std::u16string_view rest = std::u16string_view(out_).substr(*backwards_from_); !rest.empty();) {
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

}  // namespace

std::u16string_view InPlainLetters(std::u16string_view text, std::u16string* room) {
  if (IsPlain(text)) return text;
  const std::vector<Letter>& letters = Letters();
  room->clear();
  room->reserve(text.size());
  Rewriter rewriter(room);
  for (const char16_t *at = text.data(), *const end = at + text.size(); at != end;) {
    const char32_t code = TakeUtf16(at, end);
    rewriter.Add(code, code < kTableSize ? letters[code] : Letter());
  }
  rewriter.Finish();
  return *room;
}

}  // namespace text
