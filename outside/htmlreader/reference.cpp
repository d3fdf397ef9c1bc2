#include "outside/htmlreader/reference.h"

#include "outside/htmlreader/named_characters.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace html {
namespace {

constexpr size_t kLongestName = 32;
constexpr size_t kLongestOldName = 6;
constexpr char32_t kBeyondUnicode = 0x110000;

std::u16string Character(char32_t code) {
  if (code == 0 || code >= kBeyondUnicode || (code >= 0xD800 && code < 0xE000)) return u"\uFFFD";
  // Pages mean by these numbers the signs of windows-1252, not control characters.
  if (code >= 0x80 && code < 0xA0) return text::Decode(1252, std::string(1, char(code))).value();
  if (code < 0x10000) return {char16_t(code)};
  return {char16_t(0xD7C0 + (code >> 10)), char16_t(0xDC00 | (code & 0x3FF))};
}

}  // namespace

void Reference::Begin(Place place) {
  place_ = place;
  name_.clear();
  number_ = 0;
  has_digits_ = false;
  next_ = 0;
}

bool Reference::Take(std::u16string_view& rest) {
  while (!rest.empty() && Accept(rest.front())) rest.remove_prefix(1);
  if (rest.empty()) return false;
  next_ = rest.front();
  if (next_ == ';') rest.remove_prefix(1);
  return true;
}

bool Reference::Accept(char16_t c) {
  bool belongs;
  if (!name_.starts_with('#'))
    belongs = name_.size() < kLongestName && (text::IsLetter(c) || text::IsDigit(c) || (c == '#' && name_.empty()));
  else if (name_.size() == 1 && !has_digits_ && text::ToLowerAscii(c) == 'x')
    belongs = true;
  else
    return AcceptDigit(text::ToLowerAscii(c));
  if (belongs) name_ += char(c);
  return belongs;
}

bool Reference::AcceptDigit(char16_t c) {
  const char32_t base = name_.size() == 1 ? 10 : 16;
  const char32_t digit = text::IsDigit(c) ? c - '0' : text::IsLetter(c) ? c - 'a' + 10 : base;
  if (digit >= base) return false;
  number_ = std::min<char32_t>(number_ * base + digit, kBeyondUnicode);
  return has_digits_ = true;
}

std::u16string Reference::Text() const {
  return has_digits_ ? Character(number_) : TextOfName();
}

std::u16string Reference::TextOfName() const {
  const std::string_view name = name_;
  const std::u16string_view semicolon = next_ == ';' ? u";" : u"";
  if (name.empty()) return std::u16string(1, u'&').append(semicolon);
  if (next_ == ';') {
    const std::u16string_view text = FindNamedCharacter(name);
    if (!text.empty()) return std::u16string(text);
  }
  // The oldest names need no semicolon, and in a text not even the end of the word.
  for (size_t size = std::min(name.size(), kLongestOldName); size >= 2; --size) {
    if (place_ == Place::kAddress && (size < name.size() || next_ == '=')) break;
    const std::u16string_view text = FindOldNamedCharacter(name.substr(0, size));
    if (!text.empty()) return std::u16string(text).append(text::NarrowToWide(name.substr(size))).append(semicolon);
  }
  return (u'&' + text::NarrowToWide(name)).append(semicolon);
}

}  // namespace html
