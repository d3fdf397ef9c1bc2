// An RTF document as braces, control words and text, for all who read one: what its words mean is their affair. Link
// the static library rtf_reader.
//
// The reader itself sees to what decides about characters: the font table, the fonts of the groups, characters that are
// given by their number, and the charset of the document. It leaves binary data out.
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "outside/rtfreader/fonts.h"

namespace rtf {

struct Token {
  enum Kind { kEnd, kOpen, kClose, kWord, kByte, kCharacter } kind = kEnd;
  // Also a symbol, such as "~"; "*" only when no word follows that. Valid until the next token.
  std::string_view word = {};
  std::optional<int> parameter = {};
  bool is_starred = false;  // whoever does not know the word leaves out its group
  char byte = 0;            // of text in font()
  char32_t character = 0;
};

class Reader {
 public:
  // Gives the next bytes of the document, none at its end. It may throw.
  using Source = std::function<size_t(char* data, size_t size)>;
  explicit Reader(Source source) : source_(std::move(source)) {}

  // Raises a _com_error with E_ABORT when more than 10,000 groups are open.
  Token Next();

  Font font() const { return font_; }  // of the byte that Next has given
  DWORD document_page() const { return document_page_; }
  // A document may declare UTF-8 and still keep to the code pages of its fonts.
  bool IsUtf8(std::string_view text) const;

 private:
  struct Group {
    int font = 0;
    int substitutes = 1;  // that follow each \u
  };

  static constexpr int kNothing = -1;
  int Peek();
  int Take();
  void Skip(int bytes);

  Token Read();
  std::optional<Token> ReadEscape();
  std::optional<Token> ReadHexadecimal();
  Token ReadWord(bool is_starred);
  std::optional<int> ReadParameter();

  Token ReadFontTable();
  void Open();
  void Close();
  std::optional<Token> Act(const Token& word);
  std::optional<Token> TakeUnit(char16_t unit);
  void UseFont(int number);

  const Source source_;
  std::array<char, 16 * 1024> buffer_;
  size_t position_ = 0;
  size_t size_ = 0;
  std::array<char, 33> word_;
  bool has_dash_ = false;  // behind a word, and no sign of its parameter

  FontTable fonts_;
  DWORD document_page_ = 1252;
  int default_font_ = 0;
  std::vector<Group> outer_;
  Group group_;
  Font font_;
  int substitutes_left_ = 0;
  char16_t high_ = 0;  // half a character
};

}  // namespace rtf
