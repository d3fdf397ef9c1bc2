// Reads one character reference: "&eacute;", "&#233;" or "&#xE9;", also without the semicolon where browsers accept
// that.
#pragma once

#include <string>
#include <string_view>

namespace html {

class Reference {
 public:
  // In an address, "&copy=1" is a parameter and no sign.
  enum class Place { kText, kAddress };

  // Behind the "&".
  void Begin(Place place);
  // Takes what belongs to the reference from the front of the text. True when it is complete.
  bool Take(std::u16string_view& rest);
  // What it stands for; what is no reference stands for itself. Also at the page's end, for one that is not complete.
  std::u16string Text() const;

 private:
  bool Accept(char16_t c);
  bool AcceptDigit(char16_t c);
  std::u16string TextOfName() const;

  Place place_ = Place::kText;
  std::string name_;  // for a number "#" or "#x"
  char32_t number_ = 0;
  bool has_digits_ = false;
  char16_t next_ = 0;  // the character that ended it
};

}  // namespace html
