// Puts the text of a page together from its pieces and its elements: where blanks stand, and where lines end.
#pragma once

#include <string>
#include <string_view>

namespace html {

class Layout {
 public:
  explicit Layout(std::u16string* text) : text_(*text) {}

  // Goes on with a line as another one would, in the text of this one.
  void GoOnLike(const Layout& other);
  bool is_at_line_start() const { return at_line_start_; }
  bool has_blank() const { return blank_; }  // before what is added next

  void Add(std::u16string_view text, bool is_preformatted = false);
  void AddBlank() { blank_ = true; }
  void SetBlank(bool blank) { blank_ = blank; }
  void Break();
  void StartLine();

 private:
  void Show(std::u16string_view text);
  void AddSpecial(char16_t c, bool is_preformatted);

  std::u16string& text_;
  bool at_line_start_ = true;
  bool blank_ = false;  // white space that shows only when text follows in the same line
};

}  // namespace html
