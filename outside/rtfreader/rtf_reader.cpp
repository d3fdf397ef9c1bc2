#include "outside/rtfreader/rtf_reader.h"

#include "platform/com/error.h"
#include "platform/text/characters.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace rtf {
namespace {

constexpr size_t kMostGroups = 10'000;
constexpr int kHighestNumber = 100'000'000;

// Letters behind F count on.
std::optional<int> DigitOf(int c) {
  if (text::IsDigit(c)) return c - '0';
  if (text::IsLetter(c)) return text::ToLowerAscii(c) - 'a' + 10;
  return std::nullopt;
}

}  // namespace

int Reader::Peek() {
  if (position_ == size_) {
    position_ = size_ = 0;
    size_ = source_(buffer_.data(), buffer_.size());
    if (size_ == 0) return kNothing;
  }
  return BYTE(buffer_[position_]);
}

int Reader::Take() {
  const int c = Peek();
  if (c != kNothing) ++position_;
  return c;
}

void Reader::Skip(int bytes) {
  while (bytes-- > 0 && Take() != kNothing) {
  }
}

Token Reader::Read() {
  if (std::exchange(has_dash_, false)) return {.kind = Token::kByte, .byte = '-'};
  while (true) {
    const int c = Take();
    if (c == kNothing) return {};
    if (c == '{') return {.kind = Token::kOpen};
    if (c == '}') return {.kind = Token::kClose};
    if (c == '\r' || c == '\n') continue;
    if (c != '\\') return {.kind = Token::kByte, .byte = char(c)};
    if (const std::optional<Token> token = ReadEscape()) return *token;
  }
}

// Nothing for a damaged one.
std::optional<Token> Reader::ReadEscape() {
  if (text::IsLetter(Peek())) return ReadWord(false);
  const int c = Take();
  if (c == kNothing) return std::nullopt;
  if (c == '\'') return ReadHexadecimal();
  if (c == '\\' || c == '{' || c == '}') return Token{.kind = Token::kByte, .byte = char(c)};
  if (c == '*') {
    while (Peek() == '\r' || Peek() == '\n') Take();
    if (Peek() == '\\') Take();
    if (text::IsLetter(Peek())) return ReadWord(true);
  }
  word_[0] = char(c);
  return Token{.kind = Token::kWord, .word = {word_.data(), 1}};
}

std::optional<Token> Reader::ReadHexadecimal() {
  const std::optional<int> high = DigitOf(Take());
  const std::optional<int> low = high ? DigitOf(Take()) : std::nullopt;
  if (!low) return std::nullopt;
  return Token{.kind = Token::kByte, .byte = char(*high * 16 + *low)};
}

Token Reader::ReadWord(bool is_starred) {
  size_t length = 0;
  while (length < word_.size() && text::IsLetter(Peek())) word_[length++] = char(Take());
  const std::optional<int> parameter = ReadParameter();
  if (!has_dash_ && Peek() == ' ') Take();
  const std::string_view word(word_.data(), length);
  if (word == "bin") Skip(parameter.value_or(0));
  return {.kind = Token::kWord, .word = word, .parameter = parameter, .is_starred = is_starred};
}

std::optional<int> Reader::ReadParameter() {
  const bool is_negative = Peek() == '-';
  if (is_negative) Take();
  if (!text::IsDigit(Peek())) {
    has_dash_ = is_negative;
    return std::nullopt;
  }
  int number = 0;
  while (text::IsDigit(Peek())) {
    const int digit = Take() - '0';
    if (number < kHighestNumber) number = number * 10 + digit;
  }
  return is_negative ? -number : number;
}

Token Reader::Next() {
  while (true) {
    Token token = Read();
    if (token.kind == Token::kByte && substitutes_left_ > 0) {
      --substitutes_left_;
      continue;
    }
    if (token.kind == Token::kByte) return token;
    substitutes_left_ = 0;
    if (token.word == "fonttbl") token = ReadFontTable();
    if (token.kind == Token::kOpen) Open();
    if (token.kind == Token::kClose) Close();
    if (token.kind != Token::kWord) return token;
    if (const std::optional<Token> shown = Act(token)) return *shown;
  }
}

// Gives what ends the table.
Token Reader::ReadFontTable() {
  int left_out = 0;  // the depth of a group that tells more about a font
  for (int depth = 1;;) {
    const Token token = Read();
    const int number = token.parameter.value_or(0);
    if (token.kind == Token::kEnd || (token.kind == Token::kClose && depth == 1)) {
      fonts_.FinishEntry();
      return token;
    }
    if (token.kind == Token::kOpen) ++depth;
    if (token.kind == Token::kClose && depth-- == left_out) left_out = 0;
    if (token.is_starred && !left_out) left_out = depth;
    if (left_out) continue;
    if (token.kind == Token::kByte) fonts_.AddToName(token.byte);
    if (token.word == "f") fonts_.StartEntry(number);
    if (token.word == "fcharset") fonts_.SetCharset(number);
    if (token.word == "cpg") fonts_.SetCodePage(number);
  }
}

void Reader::Open() {
  if (outer_.size() == kMostGroups) throw _com_error(E_ABORT);
  outer_.push_back(group_);
}

void Reader::Close() {
  if (outer_.empty()) return;
  group_ = outer_.back();
  outer_.pop_back();
  UseFont(group_.font);
}

// What the others get for a word: most often itself.
std::optional<Token> Reader::Act(const Token& token) {
  const std::string_view word = token.word;
  const int number = token.parameter.value_or(0);
  if (word == "u") {
    substitutes_left_ = group_.substitutes;
    return TakeUnit(char16_t(number));
  }
  if (word == "uc") group_.substitutes = number;
  if (word == "ansicpg") document_page_ = DWORD(number);
  if (word == "deff") default_font_ = number;
  if (word == "deff" || word == "plain") UseFont(default_font_);
  if (word == "f") UseFont(number);
  return token;
}

// Half a character gives nothing yet.
std::optional<Token> Reader::TakeUnit(char16_t unit) {
  const char16_t units[] = {std::exchange(high_, u'\0'), unit};
  if ((unit & 0xFC00) == 0xD800) high_ = unit;
  const char16_t* at = text::IsSurrogate(unit) ? units : units + 1;
  const char32_t character = text::TakeUtf16(at, std::end(units));
  if (character == 0 || text::IsSurrogate(character)) return std::nullopt;
  return Token{.kind = Token::kCharacter, .character = character};
}

void Reader::UseFont(int number) {
  group_.font = number;
  font_ = fonts_.Find(number);
}

bool Reader::IsUtf8(std::string_view text) const {
  constexpr char16_t kDamaged = 0xFFFD;
  return document_page_ == text::kUtf8 && text::FromUtf8(text).find(kDamaged) == std::u16string::npos;
}

}  // namespace rtf
