// What of style sheets counts: whatever decides whether people see the text of an element. That is
// - display, visibility, opacity, and a height or width of nothing that cuts off what is too much;
// - the size of letters;
// - a colour that is all but that of the background;
// - a place to the left of the page or above it.
// And whether it is written backwards, or stands beside other texts.
// What a picture covers, for example, does not count.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace html {

// Red, green and blue; or one of these.
using Color = std::uint32_t;
constexpr Color kUnsaid = 0xFF000000;
constexpr Color kUnknownColor = 0xFE000000;  // a picture, or a form that the reader does not know
constexpr Color kTransparent = 0xFD000000;
constexpr Color kWhite = 0xFFFFFF, kBlack = 0, kLinkColor = 0xEE;

// "#fff", "white", "rgb(255, 255, 255)".
Color ReadColor(std::u16string_view text);

struct Style {
  std::optional<bool> is_displayed;
  std::optional<bool> is_visible;
  std::optional<bool> is_readable;  // by the size of its letters
  std::optional<bool> is_block;     // rather than a part of the line
  std::optional<bool> is_to_left;   // as Arabic is written
  bool is_beside = false;           // others, such as a cell or a floating box
  bool has_gap = false;             // around it
  bool holds_row = false;           // those in it stand beside each other
  bool is_cut_off = false;
  bool is_forced = false;  // into that direction, whatever its letters are
  Color color = kUnsaid, background = kUnsaid;

  bool operator==(const Style&) const = default;
  void Add(const Style& stronger);
};

// What declarations say: "display: none; color: #fff".
Style ReadStyle(std::u16string_view declarations);

// Escapes are undone, too: "d\69splay" is "display".
std::u16string WithoutComments(std::u16string_view style);

// Pages repeat a few long texts in most of their elements.
class KnownStyles {
 public:
  const Style& Read(std::u16string_view declarations);

 private:
  struct Entry {
    std::u16string declarations;
    Style style;
  };
  std::array<Entry, 32> entries_;
};

}  // namespace html
