// RTF as a sequence of braces, control words and text.
#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "platform/com/interfaces.h"

namespace textconverters {

class RtfReader {
 public:
  enum Kind { kEnd, kOpen, kClose, kWord, kByte };
  struct Token {
    Kind kind = kEnd;
    char byte = 0;                      // kByte: of text, in the code page of its font
    std::string_view word = {};         // kWord: also a symbol, such as "~"; valid until the next token
    std::optional<int> parameter = {};  // kWord
  };

  explicit RtfReader(IStream* rtf) : stream_(rtf) {}

  Token Next();
  void Skip(int bytes);

 private:
  static constexpr int kNothing = -1;
  int Peek();
  int Take();
  std::optional<Token> ReadEscape();
  Token ReadWord();
  std::optional<int> ReadNumber();

  IStream* const stream_;
  std::array<char, 64 * 1024> buffer_;
  size_t position_ = 0;
  size_t size_ = 0;
  std::array<char, 32> word_;
};

}  // namespace textconverters
