// What of style sheets counts: whatever decides whether people see the text of an element. That is
// - display, visibility, opacity, and a height or width of nothing that cuts off what is too much;
// - the size of letters, and whether they stand on one another;
// - a colour that is all but that of the background;
// - a place far beside the page or above it.
// And whether it is written backwards, or stands beside other texts.
// What a picture covers, for example, does not count.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/text/compare.h"

namespace html {

// Red, green and blue; or one of these.
using Color = std::uint32_t;
constexpr Color kUnsaid = 0xFF000000;
constexpr Color kUnknownColor = 0xFE000000;  // a picture, or a form that the reader does not know
constexpr Color kTransparent = 0xFD000000;
constexpr Color kWhite = 0xFFFFFF, kBlack = 0, kLinkColor = 0xEE;

// "#fff", "white", "rgb(255, 255, 255)".
Color ReadColor(std::u16string_view text);

// Each property is said or not, and a stronger style says it anew. An important one yields only to another.
struct Style {
  enum Property : std::uint32_t {
    kDisplayed = 1 << 0,
    kVisible = 1 << 1,
    kReadable = 1 << 2,  // by the space between its letters
    kBlock = 1 << 3,     // rather than a part of the line
    kToLeft = 1 << 4,    // as Arabic is written
    kForced = 1 << 5,    // into that direction, whatever its letters are
    kBeside = 1 << 6,    // others, such as a cell or a floating box
    kGap = 1 << 7,       // around it
    kRow = 1 << 8,       // those in it stand beside each other
    kFaint = 1 << 9,
    kCutOff = 1 << 10,  // what is too much for its height or width
    kNoHeight = 1 << 11,
    kNoWidth = 1 << 12,
    kNoMostHeight = 1 << 13,
    kNoMostWidth = 1 << 14,
    kPlaced = 1 << 15,  // by the next two
    kFarLeft = 1 << 16,
    kFarUp = 1 << 17,
    kFarIndented = 1 << 18,
    kFarOut = 1 << 19,
    kBox = 1 << 20,    // that has a height and a width
    kLoose = 1 << 21,  // a box around it that isn't placed does not cut it off
    kSize = 1 << 22,
    kPicture = 1 << 23,  // behind it
    kColor = 1 << 24,
    kBackground = 1 << 25
  };
  std::uint32_t said = 0, important = 0;
  std::uint32_t yes = 0, no = 0;  // neither for one that is as it is around the element
  Color color = kUnsaid, background = kUnsaid;
  float size = -1;  // of the letters, in pixels; negative: so many times that around the element

  bool operator==(const Style&) const = default;
  void Say(Property property, std::optional<bool> value);
  void SayColor(Property property, Color value);
  bool Is(Property property, bool around = false) const { return (yes & property) || (around && !(no & property)); }
  bool IsFarOut(bool is_in_line) const;
  bool CutsOff() const;  // all that is in it, if it is a box
  void Add(const Style& stronger);
};

// A style sheet or its declarations without comments and escapes: "d\69splay" is "display". Signs that mean nothing,
// since they were escaped or stand in quotes or in an address, become other characters, and AsShown has them back. All
// below take plain text.
std::u16string PlainStyle(std::u16string_view written);
std::u16string AsShown(std::u16string_view plain);

// What rules write before or behind elements: "content: 'cheap'".
std::u16string WrittenBy(std::u16string_view rules);

// What declarations say: "display: none; color: #fff".
Style ReadStyle(std::u16string_view declarations);

// Where the next one of these signs stands, or the text's end. One in brackets does not count.
size_t FindSign(std::u16string_view text, std::u16string_view signs);

constexpr bool IsOfName(char16_t c) {
  return text::IsLetter(c) || text::IsDigit(c) || c == '-' || c == '_' || c >= 0x80;
}

// Pages repeat a few long texts in most of their elements.
class KnownStyles {
 public:
  struct Entry {
    std::u16string written;
    Style style;
    std::u16string text;  // that it writes
  };
  const Entry& Read(std::u16string_view written);

 private:
  std::array<Entry, 32> entries_;
};

}  // namespace html
