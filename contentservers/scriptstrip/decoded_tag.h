// A tag as its reader takes it: references to letters are letters, and line breaks are gone. It brings disguised words
// to light.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace scriptstrip {

class DecodedTag {
 public:
  // The tag stands in `text` from `begin` to the end.
  void Read(std::string_view text, size_t begin);

  const std::string& text() const { return text_; }
  // Where a character comes from. Later ones are asked for later.
  size_t PlaceOf(size_t at);

 private:
  // Up to the next piece the text is that of the document.
  struct Piece {
    size_t at;
    size_t place;
  };

  std::string text_;
  std::vector<Piece> pieces_;
  size_t asked_ = 0;  // the piece that was asked for last
};

}  // namespace scriptstrip
