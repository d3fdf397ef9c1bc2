#include "modules/framework/address_reader.h"

#include "modules/framework/text.h"
#include "platform/text/compare.h"

namespace framework {
namespace {

constexpr std::u16string_view kSpecial = u"!#$%&'*+-/=?^_`{|}~";

enum Character : BYTE { kQuote, kOpening, kClosing, kAt, kBlank, kLetter, kDot, kSpecialCharacter, kOther };

Character KindOf(char16_t c) {
  if (text::IsLetter(c) || text::IsDigit(c)) return kLetter;
  constexpr std::u16string_view kAlone = u"\"<>@ ";
  if (const size_t kind = kAlone.find(c); kind != kAlone.npos) return Character(kind);
  if (c == u'.') return kDot;
  return kSpecial.find(c) == kSpecial.npos ? kOther : kSpecialCharacter;
}

enum Step : WORD {
  kAppend = 0x1,
  kInvalid = 0x2,
  kStop = 0x4,
  kSeeAt = 0x8,
  kSeeBlank = 0x10,
  kOpenQuotes = 0x20,
  kCloseQuotes = 0x40,
  kOpenBracket = 0x80,  // what stands before was a name
  kSeeDot = 0x100,      // the second in a row is invalid
  kSeeNoDot = 0x200,
};

// What a character of each kind means outside, in brackets and in quotes.
constexpr WORD kSteps[][3] = {
    /* " */ {kAppend | kOpenQuotes, kAppend | kOpenQuotes, kAppend | kCloseQuotes},
    /* < */ {kOpenBracket, kInvalid, kAppend},
    /* > */ {kInvalid, kStop, kAppend},
    /* @ */ {kAppend | kSeeAt, kAppend | kSeeAt, kAppend},
    /* blank */ {kAppend | kSeeBlank, kInvalid, kAppend},
    /* letter */ {kAppend, kAppend | kSeeNoDot, kAppend},
    /* . */ {kAppend, kAppend | kSeeDot, kAppend},
    /* special */ {kAppend, kAppend | kSeeNoDot, kAppend},
    /* other */ {kAppend, kInvalid, kAppend},
};

}  // namespace

void AddressReader::Take(char16_t character) {
  if (is_over_) return;
  const Character kind = KindOf(character);
  const WORD steps = kSteps[kind][state_];
  if (steps & kOpenBracket) *this = AddressReader(), state_ = kInBrackets;
  if (steps & kAppend) {
    text_ += character;
    has_odd_character_ |= kind == kQuote || kind == kOpening || kind == kClosing || kind == kBlank || kind == kOther;
  }
  if (steps & kOpenQuotes) outside_quotes_ = std::exchange(state_, kInQuotes);
  if (steps & kCloseQuotes) state_ = outside_quotes_;
  has_at_ |= (steps & kSeeAt) != 0;
  has_blank_ |= (steps & kSeeBlank) != 0;
  is_invalid_ |= steps & kInvalid || (steps & kSeeDot && follows_dot_);
  if (steps & (kSeeDot | kSeeNoDot)) follows_dot_ = steps & kSeeDot;
  is_over_ = is_invalid_ || steps & kStop;
}

std::u16string AddressReader::Address() const {
  return has_at_ && !is_invalid_ && !has_blank_ && !has_odd_character_ ? text_ : u"";
}

std::u16string ExtractInfoFunction(std::u16string_view text) {
  AddressReader reader;
  for (const char16_t c : text) reader.Take(c);
  const std::u16string address = reader.Address();
  DebugPrint(u"ExtractInfoFunction: %s", address);
  return address;
}

void AddAddresses(std::u16string_view field, std::set<std::u16string>* addresses) {
  AddressReader reader;
  size_t blanks = 0;  // that count only when something follows
  bool is_empty = true, in_quotes = false;
  const auto end_piece = [&] {
    std::u16string address = reader.Address();
    if (address.empty()) return;
    addresses->insert(std::move(address));
    reader = {};
    blanks = 0;
    is_empty = true;
  };
  for (const char16_t c : field) {
    if (c == u'"') in_quotes = !in_quotes;
    if (c == u',' && !in_quotes) {
      end_piece();
    } else if (c == u' ') {
      blanks += !is_empty;
    } else {
      for (; blanks > 0; --blanks) reader.Take(u' ');
      reader.Take(c);
      is_empty = false;
    }
  }
  end_piece();
}

}  // namespace framework
