// Puts the text of a page together from its pieces and its elements: where blanks stand, and where lines end.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "outside/htmlreader/name.h"

namespace html {

class Layout {
 public:
  static constexpr size_t kBlockElements = 38;

  explicit Layout(std::u16string* text) : text_(*text) {}

  static bool IsBlock(Name element);  // which begins and ends a line

  // Goes on with a line as another one would, in the text of this one.
  void GoOnLike(const Layout& other);
  bool is_at_line_start() const { return at_line_start_; }

  void Start(Name element);
  void End(Name element);
  void Add(std::u16string_view text);
  void StartLine();

 private:
  void Show(std::u16string_view text);
  void AddSpecial(char16_t c);
  void Break();

  std::u16string& text_;
  std::array<size_t, kBlockElements> open_ = {};  // how many of each kind
  bool at_line_start_ = true;
  bool blank_ = false;  // white space that shows only when text follows in the same line
};

}  // namespace html
