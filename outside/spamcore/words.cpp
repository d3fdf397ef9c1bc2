/*
 * Turns the raw bytes of a mail text into hashed tokens, each with a kind and a site. `TokensOf`
 * widens the bytes to UTF-16, takes the shape tokens off the front, and has `ReadMailText` part
 * the rest into seen text, links and hidden text. A `Tokenizer` gets them in that order, and
 * `EndSeen` must be called between the seen and the hidden, since it marks the border. Text is cut
 * character by character, by the class that `First` gives. In the end `Finish` drops repeats and
 * moves the border to match.
 */
#include "outside/spamcore/words.h"

#include <cld2/public/compact_lang_det.h>
#include <unicode/uchar.h>

#include <bit>
#include <numeric>
#include <random>

#include "outside/spamcore/mail_text.h"
#include "platform/text/characters.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/plain_letters.h"

namespace Spamcore {
namespace {

using Text = std::u16string_view;

// The same letters are another token in each role.
enum class Role : std::uint64_t {
  // These numbers go into every hash by way of `Hash::As`, so a new role belongs at the end: to
  // renumber the others would change their tokens.
  kShape = 1,
  kWord,
  kPair,
  kCapitals,
  kNumber,
  kSigns,
  kHost,
  kDomain,
  kPath,
  kDisguise,
  kLanguage
};

constexpr TokenKind KindOf(Role role) {
  switch (role) {
    case Role::kWord:
      return TokenKind::kWord;
    case Role::kPair:
    case Role::kCapitals:
      return TokenKind::kPhrase;
    case Role::kHost:
    case Role::kDomain:
    case Role::kPath:
    case Role::kDisguise:
      return TokenKind::kLink;
    case Role::kLanguage:
      return TokenKind::kLanguage;
    default:
      return TokenKind::kForm;
  }
}

// Both are counted in UTF-16 units. A part shorter than the first gets no language token, and of a
// longer one the detector reads no more than the second.
constexpr size_t kLeastForLanguage = 40, kEnoughForLanguage = 600;
constexpr size_t kLongestRun = 3;  // of a sign: more of it says no more

constexpr Text kLinkStarts[] = {u"http://", u"https://", u"ftp://", u"www."};

// FNV-1a over code points. Its first bits choose a bucket, so it is stirred at the end.
class Hash {
 public:
  // The order of the values counts, which is why the pair "cheap pills" is another token than
  // "pills cheap".
  Hash& Add(std::uint64_t value) {
    state_ = (state_ ^ value) * 0x100000001B3;
    return *this;
  }
  // Leaves the state as it is, so one hash can be asked for in several roles.
  Token As(Role role) const {
    std::uint64_t bits = state_ + std::uint64_t(role) * 0x9E3779B97F4A7C15;
    bits = (bits ^ bits >> 30) * 0xBF58476D1CE4E5B9;
    bits = (bits ^ bits >> 27) * 0x94D049BB133111EB;
    return bits ^ bits >> 31;
  }

 private:
  std::uint64_t state_ = 0xCBF29CE484222325;
};

// The order matters: `IsInWord` takes everything from `kDigit` on, and `TakeWord` takes everything
// above `kDigit` for a letter.
enum class Class : std::uint8_t {
  kBlank,
  kSign,
  kUnseen,  // without width: it parts no word
  kSingle,  // a letter of a script without blanks
  kDigit,
  kCapital,
  kLetter,
};

constexpr bool IsInWord(Class of) {
  return of >= Class::kDigit;
}

// Control characters such as line feeds part words like blanks do. Marks count as letters, so that
// an accent written on its own does not cut a word in two.
Class Classify(char32_t code) {
  const std::uint32_t category = U_GET_GC_MASK(UChar32(code));
  if (category & (U_GC_Z_MASK | U_GC_CC_MASK)) return Class::kBlank;
  if (category & U_GC_CF_MASK) return Class::kUnseen;
  if (category & U_GC_ND_MASK) return Class::kDigit;
  if (!(category & (U_GC_L_MASK | U_GC_M_MASK))) return Class::kSign;
  if (category & U_GC_LU_MASK) return Class::kCapital;
  if (category & U_GC_LL_MASK) return Class::kLetter;
  // Only letters that are neither upper nor lower case, and marks, get this far. The line breaking
  // property tells scripts such as Han, kana and Thai, which are written without blanks, from
  // those such as Hangul, Arabic or Hebrew.
  const int breaks = u_getIntPropertyValue(UChar32(code), UCHAR_LINE_BREAK);
  const bool is_single =
      breaks == U_LB_IDEOGRAPHIC || breaks == U_LB_CONDITIONAL_JAPANESE_STARTER || breaks == U_LB_COMPLEX_CONTEXT;
  return is_single ? Class::kSingle : Class::kLetter;
}

const auto kAsciiClasses = [] {
  std::array<Class, 0x80> classes;
  for (char32_t code = 0; code < classes.size(); ++code) classes[code] = Classify(code);
  return classes;
}();

struct Character {
  char32_t code = 0;
  Class is = Class::kBlank;
  std::uint8_t units = 0;

  // Simple folding gives one code point for one, so "ß" stays as it is and does not become "ss".
  char32_t folded() const {
    return code < 0x80 ? text::ToLowerAscii(code) : char32_t(u_foldCase(UChar32(code), U_FOLD_CASE_DEFAULT));
  }
};

// A blank at the end of the text.
inline Character First(Text text) {
  // Its `units` are 0, so dropping it from an empty text does nothing, and callers may look ahead
  // without a test for the end. A loop must test for the end itself, or it would never stop.
  if (text.empty()) return {};
  if (text[0] < 0x80) return {text[0], kAsciiClasses[text[0]], 1};
  const char16_t* at = text.data();
  const char32_t code = text::TakeUtf16(at, text.data() + text.size());
  // The curly apostrophe is read as the plain one, so "don’t" and "don't" have the same tokens.
  return {code == U'’' ? U'\'' : code, Classify(code), std::uint8_t(at - text.data())};
}

// From the front, as long as the characters are wanted.
template <class Wanted>
Text Take(Text& rest, Wanted wanted) {
  const Text all = rest;
  // The first character that is not wanted stays in `rest`.
  for (Character next; !rest.empty() && wanted(next = First(rest));) rest.remove_prefix(next.units);
  return all.substr(0, all.size() - rest.size());
}

// Of the characters that can be seen, each as `code_of` has it.
template <class CodeOf>
Hash HashOf(Text text, CodeOf code_of) {
  Hash hash;
  for (Character next; !text.empty(); text.remove_prefix(next.units)) {
    next = First(text);
    if (next.is != Class::kUnseen) hash.Add(code_of(next));
  }
  return hash;
}

// Unlike `HashOf`, this counts characters without width too.
Hash FoldedHash(Text text) {
  Hash hash;
  for (Character next; !text.empty(); text.remove_prefix(next.units)) {
    next = First(text);
    hash.Add(next.folded());
  }
  return hash;
}

// Not text::FromAnsi: the tokens must not depend on the code page of the installation.
std::u16string Widen(std::string_view bytes) {
  static const std::u16string windows_1252 = [] {
    std::string all(256, '\0');
    std::iota(all.begin(), all.end(), '\0');
    return text::Decode(1252, all).value();
  }();
  // Room enough: two or three bytes of UTF-8 make one unit, four make two, and a byte that is read
  // as Windows-1252 makes one.
  std::u16string wide(bytes.size(), u'\0');
  char16_t* out = wide.data();
  for (const char *at = bytes.data(), *const end = at + bytes.size(); at != end;) {
    const BYTE first = BYTE(*at);
    if (first < 0x80) {
      *out++ = first;
      ++at;
      continue;
    }
    const char32_t code = text::TakeUtf8(at, end);
    // What is not UTF-8 is taken for Windows-1252 by its first byte: 0xFC becomes "ü".
    out = text::PutUtf16(code == text::kInvalid ? windows_1252[first] : code, out);
  }
  wide.resize(size_t(out - wide.data()));
  return wide;
}

// Only `text` is folded, so `lower_case` must be what its name says.
bool StartsWith(Text text, Text lower_case) {
  return text.size() >= lower_case.size() && std::ranges::equal(text.substr(0, lower_case.size()), lower_case, {},
                                                                [](char16_t c) { return text::ToLowerAscii(c); });
}

bool StartsWithLink(Text text) {
  return std::ranges::any_of(kLinkStarts, [&](Text start) { return StartsWith(text, start); });
}

// Drops repeats. The table's order differs from process to process, so that no sender can make its entries collide.
Tokens Distinct(Tokens tokens) {
  // An odd factor maps different tokens to different products. Only the order of the table depends
  // on it, not the result.
  static const std::uint64_t factor = Hash().Add(std::random_device()()).As(Role::kWord) | 1;
  // More than twice as many places as tokens, so the search below always meets an empty one: 7
  // tokens get 16 places, 8 get 32. Without tokens it is still 1 bit, which keeps the shift below
  // 64.
  const int bits = int(std::bit_width(tokens.all.size())) + 1;
  std::vector<std::uint32_t> places(size_t(1) << bits);  // of those that are kept, counted from 1
  std::uint32_t kept = 0;
  size_t seen = 0;
  for (size_t i = 0; i < tokens.all.size(); ++i) {
    // At the first hidden token, `kept` is the number of different seen ones. With A B A seen and
    // B C hidden, A B C are kept and `seen` is 2: the hidden B has been seen already.
    if (i == tokens.seen) seen = kept;
    const Token token = tokens.all[i];
    size_t slot = token * factor >> (64 - bits);
    while (places[slot] != 0 && tokens.all[places[slot] - 1] != token) slot = (slot + 1) & (places.size() - 1);
    if (places[slot] != 0) continue;
    // `kept` never exceeds `i`, so nothing unread is overwritten. The kind and site of the first
    // occurrence stay.
    tokens.kinds[kept] = tokens.kinds[i];
    tokens.sites[kept] = tokens.sites[i];
    tokens.all[kept] = token;
    places[slot] = ++kept;
  }
  // The loop does not reach the index behind the last token, so a text with nothing hidden needs
  // this case.
  tokens.seen = tokens.seen < tokens.all.size() ? seen : kept;
  tokens.all.resize(kept);
  tokens.kinds.resize(kept);
  tokens.sites.resize(kept);
  return tokens;
}

class Tokenizer {
 public:
  // Takes them from the front of the text.
  void AddShapeTokens(Text& rest);
  void AddSeen(Text text);
  void AddText(Text text);
  void AddLink(Text link);

  void EndSeen() { tokens_.seen = tokens_.all.size(); }
  // Moves the tokens out, so it can be called only once. A text that gave nothing but runs of
  // signs gets no tokens at all.
  Tokens Finish() { return has_substance_ ? Distinct(std::move(tokens_)) : Tokens(); }

 private:
  void AddLanguage(Text text);
  void Add(const Hash& hash, Role role) {
    tokens_.all.push_back(hash.As(role));
    tokens_.kinds.push_back(KindOf(role));
    tokens_.sites.push_back(site_);
    has_substance_ |= role != Role::kSigns;
  }
  void AddWord(const Hash& folded);
  void TakeWord(Text& rest);
  void TakeSigns(Text& rest, char32_t sign);
  void TakeLink(Text& rest);
  void AddHost(Text host);

  Tokens tokens_;
  std::uint32_t site_ = 0;
  std::optional<Token> previous_word_;
  bool has_substance_ = false;
};

// "bt5$9", more of its kind, and then "btA.pdf" and "btB.pdf6" for each attachment.
void Tokenizer::AddShapeTokens(Text& rest) {
  // Something must follow the "$", or it is no shape token.
  const auto is_classes = [&] {
    return rest.size() > 4 && rest.starts_with(u"bt") && text::IsDigit(rest[2]) && rest[3] == u'$';
  };
  while (is_classes() || rest.starts_with(u"btA") || rest.starts_with(u"btB")) {
    Add(FoldedHash(Take(rest, [](const Character& next) { return next.code != U' '; })), Role::kShape);
    rest.remove_prefix(rest.empty() ? 0 : 1);
  }
}

// What begins in a language that nobody was taught may go on in another one.
void Tokenizer::AddSeen(Text text) {
  for (size_t size = kEnoughForLanguage; !text.empty(); size += size / 4) {
    // Cut at a blank, so no word is torn; without one the part is the whole rest. The sizes grow
    // as 600, 750, 937, which keeps the calls of the detector few in a long text.
    const Text part = text.substr(0, text.find(u' ', size));
    AddLanguage(part);
    AddText(part);
    text.remove_prefix(part.size());
  }
}

void Tokenizer::AddText(Text rest) {
  tokens_.all.reserve(tokens_.all.size() + rest.size() / 2);
  tokens_.kinds.reserve(tokens_.all.capacity());
  tokens_.sites.reserve(tokens_.all.capacity());
  while (!rest.empty()) {
    const Character next = First(rest);
    if (IsInWord(next.is)) {
      StartsWithLink(rest) ? TakeLink(rest) : TakeWord(rest);
    } else if (next.code == U'$' && First(rest.substr(1)).is == Class::kDigit) {
      TakeWord(rest);
    } else if (next.is == Class::kSign) {
      TakeSigns(rest, next.code);
    } else {
      if (next.is == Class::kSingle) AddWord(Hash().Add(next.code));
      rest.remove_prefix(next.units);
    }
  }
}

void Tokenizer::AddWord(const Hash& folded) {
  Add(folded, Role::kWord);
  const Token word = tokens_.all.back();
  // Signs between two words do not part them: "cheap, pills" has the same pair as "cheap pills".
  if (previous_word_) Add(Hash().Add(*previous_word_).Add(word), Role::kPair);
  previous_word_ = word;
}

// The first character belongs to it, whatever it is.
void Tokenizer::TakeWord(Text& rest) {
  const Text all = rest;
  Hash folded;
  bool has_capital = false, has_letter = false;
  Character next = First(rest);
  do {
    if (next.is != Class::kUnseen) {
      // "$499" gives the word "$499" and, further down, the number "$999".
      folded.Add(next.is == Class::kDigit ? next.code : next.folded());
      has_capital |= next.is == Class::kCapital;
      has_letter |= next.is > Class::kDigit;
    }
    rest.remove_prefix(next.units);
    next = First(rest);
  } while (IsInWord(next.is) || next.is == Class::kUnseen ||
           (next.code == U'\'' && IsInWord(First(rest.substr(1)).is)));
  const Text word = all.substr(0, all.size() - rest.size());
  // `previous_word_` stays as it was, so in "buy a car" the pair is "buy car".
  if (word.size() == 1 && has_letter) return;  // or "o r d e r" would be five harmless words
  AddWord(folded);
  if (has_capital) Add(HashOf(word, [](const Character& written) { return written.code; }), Role::kCapitals);
  if (has_letter) return;
  Add(HashOf(word, [](const Character& written) { return written.is == Class::kDigit ? U'9' : written.code; }),
      Role::kNumber);
}

void Tokenizer::TakeSigns(Text& rest, char32_t sign) {
  const Text run = Take(rest, [&](const Character& next) { return next.code == sign; });
  // "!!!" and "!!!!!!" are one token, while "!" and "!!" each have their own.
  Add(Hash().Add(sign).Add(std::min(run.size(), kLongestRun)), Role::kSigns);
}

// For its neighbours, every link is the same word.
void Tokenizer::TakeLink(Text& rest) {
  AddLink(Take(rest, [](const Character& next) {
    return IsInWord(next.is) || (next.is == Class::kSign && next.code < 0x80 && next.code != U'>' && next.code != U'"');
  }));
  AddWord(Hash());
}

void Tokenizer::AddLink(Text link) {
  // Links from `ReadMailText` come here unchecked; one such as "tel:1" adds nothing.
  if (!StartsWithLink(link)) return;
  if (!StartsWith(link, u"www.")) link.remove_prefix(link.find(u"//") + 2);
  Text server = link.substr(0, link.find_first_of(u"/\\?#"));
  link.remove_prefix(server.size());
  const size_t at = server.rfind(u'@');
  if (at != server.npos) server.remove_prefix(at + 1);
  Text host = Take(server, [](const Character& next) {
    return IsInWord(next.is) || next.code == U'.' || next.code == U'-' || next.code == U'%';
  });
  while (host.ends_with(u'.')) host.remove_suffix(1);
  site_ = std::uint32_t(FoldedHash(host).As(Role::kHost));
  if (at != server.npos) Add(FoldedHash(u"name before the host"), Role::kDisguise);
  AddHost(host);
  if (server.starts_with(u':')) Add(FoldedHash(u"port"), Role::kDisguise);
  while (!link.empty()) {
    const Text word = Take(link, [](const Character& next) { return IsInWord(next.is); });
    if (!word.empty()) Add(FoldedHash(word), Role::kPath);
    link.remove_prefix(First(link).units);
  }
}

void Tokenizer::AddLanguage(Text text) {
  if (text.size() < kLeastForLanguage) return;
  const std::string start = text::ToUtf8(text.substr(0, kEnoughForLanguage));
  bool is_sure = false;
  const CLD2::Language language = CLD2::DetectLanguage(start.data(), int(start.size()), true, &is_sure);
  if (language == CLD2::UNKNOWN_LANGUAGE) return;
  Add(Hash(), Role::kLanguage);
  Add(FoldedHash(text::FromUtf8(CLD2::LanguageCode(language))), Role::kLanguage);
}

void Tokenizer::AddHost(Text host) {
  if (host.empty()) return;
  Add(FoldedHash(host), Role::kHost);
  // The labels of a numeric address are no domains, so it gets no `kDomain` tokens.
  if (host.find_first_not_of(u"0123456789.") == host.npos) return Add(FoldedHash(u"bare address"), Role::kDisguise);
  // Its last one, two and three labels.
  size_t dot = host.size();
  for (int labels = 1; labels <= 3 && dot != host.npos && dot > 0; ++labels) {
    // "a.example.com" gives "com", "example.com" and "a.example.com". When no dot is left, `dot`
    // is `npos`, `dot + 1` wraps to 0, and the whole host is the last one.
    dot = host.rfind(u'.', dot - 1);
    Add(FoldedHash(host.substr(dot + 1)), Role::kDomain);
  }
}

// What PGP writes around a text says nothing of it, and anybody can write it: mostly friends do.
std::u16string WithoutFrame(Text text) {
  static constexpr Text kFrame[] = {u"-----BEGIN PGP SIGNED MESSAGE-----",
                                    u"-----BEGIN PGP SIGNATURE-----",
                                    u"-----END PGP SIGNATURE-----",
                                    u"Hash: SHA1",
                                    u"Hash: SHA256",
                                    u"Hash: SHA512",
                                    u"Version: PGP",
                                    u"Version: GnuPG"};
  std::u16string rest;
  while (!text.empty()) {
    const auto part = std::ranges::find_if(kFrame, [&](Text known) { return text.starts_with(known); });
    const bool is_of_frame = part != std::end(kFrame);
    // A blank takes its place, so that the words on either side do not grow together.
    rest += is_of_frame ? u' ' : text.front();
    text.remove_prefix(is_of_frame ? part->size() : 1);
  }
  return rest;
}

std::u16string AsRead(Text text) {
  std::u16string room, unframed;
  // Without this phrase, lines such as "Hash: SHA1" are ordinary text and stay. `unframed` and
  // `room` must live as long as the views `text` and `plain`, which may point into them.
  if (text.find(u" PGP SIGN") != text.npos) text = unframed = WithoutFrame(text);
  const Text plain = text::InPlainLetters(text, &room);
  std::u16string joined = text::WithLettersJoined(plain);
  return joined.empty() ? std::u16string(plain) : joined;
}

}  // namespace

Tokens TokensOf(std::string_view bytes) {
  const std::u16string wide = Widen(bytes);
  Text rest = wide;
  Tokenizer tokenizer;
  tokenizer.AddShapeTokens(rest);
  const MailText text = ReadMailText(rest);
  // Only seen text is asked for its language; the hidden text goes straight to `AddText`.
  tokenizer.AddSeen(AsRead(text.seen));
  for (const std::u16string& link : text.links) tokenizer.AddLink(link);
  tokenizer.EndSeen();
  tokenizer.AddText(AsRead(text.hidden));
  return tokenizer.Finish();
}

}  // namespace Spamcore
