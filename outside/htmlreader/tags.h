// Tells markup from text, as browsers do: a page is a row of texts, tags, comments, and elements without markup.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "outside/htmlreader/name.h"

namespace html {

constexpr bool IsBlank(char16_t c) {
  return c == ' ' || c == '\n' || c == '\t' || c == '\r' || c == '\f';
}

struct Attribute {
  Name name;
  std::u16string_view written;  // its value, with references
};

// One with very many attributes comes in several parts, and one in which the page ends has no last part.
struct Tag {
  Name name;
  bool is_end = false, closes_itself = false;
  bool begins = true, ends = false;
  std::vector<Attribute> attributes = {};
};

enum class Piece { kNone, kText, kTag, kComment, kStyle, kUnseen };

class PieceReader {
 public:
  // Takes the next piece from the front of a page. None where only more of the page tells what it is, if there is more.
  Piece Take(std::u16string_view& rest, bool is_in_foreign, bool is_last);
  const Tag& tag() const { return tag_; }
  std::u16string_view text() const { return text_; }  // of any other piece
  // What the one is, or seems to be, whose end hasn't come.
  Piece begun() const { return begun_; }

  // The last tag began an element of HTML; in some of these no tag counts but for their own end.
  void BeginElement();
  bool is_in_element() const { return element_; }

 private:
  using Text = std::u16string_view;
  struct Element;
  static const Element kElements[];

  Piece TakeElement(Text& rest, bool is_last);
  Piece TakeReference(Text& rest, bool is_last);
  Piece TakeTag(Text& rest, bool is_last);
  Piece TakeTo(size_t end, size_t end_size, Text& rest, bool is_last, Piece piece);

  const Element* element_ = nullptr;
  bool is_in_tag_ = false;
  Piece begun_ = Piece::kNone;
  Tag tag_;
  Text text_;
  std::u16string plain_;  // the text, where references were resolved
};

}  // namespace html
