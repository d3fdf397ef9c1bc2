/*
 * Cuts an RTF stream into tokens on demand, with one byte of lookahead over a refilled buffer.
 * Next drops raw line ends and damaged escapes and passes what follows a backslash to ReadEscape,
 * which leaves control words to ReadWord. A token's word points into the reader's own storage, so
 * it must be used before the next call.
 */
#include "outside/textconverters/rtf_reader.h"

#include "platform/com/error.h"
#include "platform/text/compare.h"
#include "platform/text/hex.h"

namespace textconverters {
namespace {

// Digits are added only below this bound, so the largest result is 999,999,999, which fits an int.
// Further digits are read and dropped.
constexpr int kHighestNumber = 100'000'000;

}  // namespace

int RtfReader::Peek() {
  if (position_ == size_) {
    ULONG read = 0;
    com::Check(stream_->Read(buffer_.data(), ULONG(buffer_.size()), &read));
    position_ = 0;
    size_ = read;
    if (read == 0) return kNothing;
  }
  // Without the cast a byte FF would be negative and look like kNothing.
  return BYTE(buffer_[position_]);
}

int RtfReader::Take() {
  const int c = Peek();
  if (c != kNothing) ++position_;
  return c;
}

// Counts raw bytes, so braces and backslashes among them mean nothing. It ends early with the
// stream.
void RtfReader::Skip(int bytes) {
  while (bytes-- > 0 && Take() != kNothing) {
  }
}

RtfReader::Token RtfReader::Next() {
  while (true) {
    const int c = Take();
    if (c == kNothing) return {};
    if (c == '{') return {.kind = kOpen};
    if (c == '}') return {.kind = kClose};
    if (c == '\r' || c == '\n') continue;
    if (c != '\\') return {.kind = kByte, .byte = char(c)};
    if (const std::optional<Token> token = ReadEscape()) return *token;
  }
}

// Nothing for a damaged one.
std::optional<RtfReader::Token> RtfReader::ReadEscape() {
  if (text::IsLetter(Peek())) return ReadWord();
  const int c = Take();
  switch (c) {
    case kNothing:
      return std::nullopt;
    case '\\':
    case '{':
    case '}':
      return Token{.kind = kByte, .byte = char(c)};
    case '\'': {
      const int high = text::HexDigit(Take());
      const int low = text::HexDigit(Take());
      if (high < 0 || low < 0) return std::nullopt;
      return Token{.kind = kByte, .byte = char(high * 16 + low)};
    }
    default:
      word_[0] = char(c);
      return Token{.kind = kWord, .word = {word_.data(), 1}};
  }
}

RtfReader::Token RtfReader::ReadWord() {
  size_t length = 0;
  while (text::IsLetter(Peek())) {
    const char letter = char(Take());
    // Letters beyond the 32nd are taken but not kept. If they stayed in the stream, they would
    // come out as text.
    if (length < word_.size()) word_[length++] = letter;
  }
  const std::optional<int> parameter = ReadNumber();
  // One blank ends the word and belongs to it; a second one is text.
  if (Peek() == ' ') Take();
  return {.kind = kWord, .word = {word_.data(), length}, .parameter = parameter};
}

std::optional<int> RtfReader::ReadNumber() {
  const bool is_negative = Peek() == '-';
  if (is_negative) Take();
  if (!text::IsDigit(Peek())) return std::nullopt;
  int number = 0;
  while (text::IsDigit(Peek())) {
    const int digit = Take() - '0';
    if (number < kHighestNumber) number = number * 10 + digit;
  }
  return is_negative ? -number : number;
}

}  // namespace textconverters
