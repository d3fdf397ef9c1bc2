#include "outside/htmlreader/style.h"

#include <algorithm>
#include <array>
#include <string>

#include "outside/htmlreader/name.h"
#include "platform/text/starts.h"

namespace html {
namespace {

using Text = std::u16string_view;

constexpr double kSmallestLetters = 2;  // pixels

// The place of a sign, or the text's size. One in quotes or brackets does not count.
size_t Find(Text text, char16_t sign, size_t at = 0) {
  char16_t quote = 0;
  size_t brackets = 0;
  for (; at < text.size(); ++at) {
    const char16_t c = text[at];
    if (c > ';') continue;  // most of them
    if (c == sign && brackets == 0 && !quote) break;
    if (c == '"' || c == '\'')
      quote = quote == c ? 0 : quote ? quote : c;
    else if (!quote && c == '(')
      ++brackets;
    else if (!quote && c == ')')
      brackets -= brackets > 0;
  }
  return at;
}

std::optional<int> HexDigit(char16_t c) {
  if (text::IsDigit(c)) return c - '0';
  c = text::ToLowerAscii(c);
  return c >= 'a' && c <= 'f' ? std::optional(c - 'a' + 10) : std::nullopt;
}

// It begins an escape or a comment.
bool MayNeedChange(char16_t c) {
  return c == '\\' || c == '/';
}

// Behind the "\\".
void TakeEscaped(Text& rest, std::u16string* plain) {
  constexpr size_t kMostDigits = 6;
  char32_t code = 0;
  size_t size = 0;
  for (; size < std::min(rest.size(), kMostDigits) && HexDigit(rest[size]); ++size)
    code = code * 16 + char32_t(*HexDigit(rest[size]));
  if (size == 0) return;  // the character behind it stands for itself
  *plain += char16_t(code);
  rest.remove_prefix(size);
  if (!rest.empty() && text::IsSpace(rest.front())) rest.remove_prefix(1);
}

struct Length {
  double value;
  Text unit;
};

std::optional<Length> TakeLength(Text text) {
  const size_t size = std::min(text.find_first_not_of(u"+-.0123456789"), text.size());
  if (std::ranges::none_of(text.substr(0, size), text::IsDigit<char16_t>)) return std::nullopt;
  double value = 0, place = 1;
  bool is_fraction = false;
  for (const char16_t c : text.substr(0, size)) {
    if (c == '.') is_fraction = true;
    if (!text::IsDigit(c)) continue;
    if (is_fraction) place /= 10;
    value = is_fraction ? value + (c - '0') * place : value * 10 + (c - '0');
  }
  return Length{value, text.substr(size)};
}

// No letter fits into it.
bool IsNothing(Text length) {
  const auto read = TakeLength(length);
  return read && (read->value == 0 || (read->value == 1 && Name(read->unit) == "px"));
}

bool HasGap(Text lengths) {
  return lengths.find_first_of(u"123456789") != lengths.npos;
}

bool IsFarOut(Text length) {
  constexpr double kScreen = 500;
  const auto read = TakeLength(length);
  return read && length.starts_with(u'-') && read->value >= kScreen;
}

// Nothing for a size that depends on that of the element around it.
std::optional<bool> IsReadable(Text size) {
  const auto length = TakeLength(size);
  if (!length) return Name(size) == "smaller" || Name(size) == "larger" ? std::nullopt : std::optional(true);
  if (length->value == 0) return false;
  const bool is_relative = length->unit.starts_with(u'%') || Name(length->unit) == "em" || Name(length->unit) == "ex";
  if (is_relative) return length->value < 0.1 ? std::optional(false) : std::nullopt;
  const bool is_in_pixels = length->unit.empty() || Name(length->unit) == "px" || Name(length->unit) == "pt";
  return !is_in_pixels || length->value >= kSmallestLetters;
}

// Of "bold 12px/1.5 Arial".
std::optional<bool> IsFontReadable(Text font) {
  while (!font.empty()) {
    const Text word = font.substr(0, font.find_first_of(u" /"));
    font.remove_prefix(std::min(word.size() + 1, font.size()));
    const auto length = TakeLength(word);
    if (length && (length->value == 0 || !length->unit.empty())) return IsReadable(word);  // else a weight
  }
  return std::nullopt;
}

Color ReadBackground(Text text) {
  if (text.find(u'(') != text.npos && text::FindNoCase(text, u"rgb") == text.npos) return kUnknownColor;
  if (text::FindNoCase(text, u"url(") != text.npos) return kUnknownColor;
  while (!text.empty()) {
    const size_t end = Find(text, ' ');
    const Color color = ReadColor(text.substr(0, end));
    if (color != kUnknownColor) return color;
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return kUnsaid;
}

class Reader {
 public:
  explicit Reader(Style* style) : style_(*style) {}
  void Read(Text declarations, bool important);

 private:
  void Set(Name property, Text value);
  void SetDisplay(Name value);

  Style& style_;
  bool cuts_off_ = false, has_no_room_ = false;
  bool is_placed_ = false, is_far_out_ = false;
};

// Most properties have nothing to do with it.
bool MayCount(Text declaration) {
  static constexpr Name kStarts[] = {"back", "colo", "dire", "disp", "floa", "font", "heig", "left", "marg", "max-",
                                     "opac", "over", "padd", "posi", "text", "top:", "unic", "visi", "widt"};
  const Name start(declaration.substr(0, 4));
  return std::ranges::find(kStarts, start) != std::end(kStarts);
}

void Reader::Read(Text declarations, bool important) {
  for (size_t end; !declarations.empty(); declarations.remove_prefix(std::min(end + 1, declarations.size()))) {
    while (!declarations.empty() && text::IsSpace(declarations.front())) declarations.remove_prefix(1);
    end = Find(declarations, ';');
    const Text declaration = declarations.substr(0, end);
    if (!MayCount(declaration)) continue;
    const size_t colon = declaration.find(u':');
    if (colon == declaration.npos) continue;
    const Text value = declaration.substr(colon + 1);
    const size_t mark = value.rfind(u'!');
    if ((mark != value.npos) == important)
      Set(Name(text::Trim(declaration.substr(0, colon))), text::Trim(value.substr(0, mark)));
  }
  style_.is_cut_off |= (cuts_off_ && has_no_room_) || (is_placed_ && is_far_out_);
}

void Reader::Set(Name property, Text value) {
  if (property == "display") {
    SetDisplay(Name(value));
  } else if (property == "visibility") {
    const Name word(value);
    if (word == "hidden" || word == "collapse" || word == "visible") style_.is_visible = word == "visible";
  } else if (property == "opacity") {
    const auto opacity = TakeLength(value);
    if (opacity) style_.is_cut_off = opacity->value < 0.1;
  } else if (property == "font-size") {
    style_.is_readable = IsReadable(value);
  } else if (property == "font") {
    style_.is_readable = IsFontReadable(value);
  } else if (property == "color") {
    style_.color = ReadColor(value);
  } else if (property == "background" || property == "background-color") {
    style_.background = ReadBackground(value);
  } else if (property == "background-image") {
    if (Name(value) != "none") style_.background = kUnknownColor;
  } else if (property == "overflow") {
    cuts_off_ = Name(value) == "hidden" || Name(value) == "clip";
  } else if (property == "position") {
    is_placed_ = Name(value) != "static";
    style_.has_gap |= Name(value) == "absolute" || Name(value) == "fixed";
  } else if (property == "left" || property == "top") {
    is_far_out_ |= IsFarOut(value);
  } else if (property == "float") {
    style_.is_beside |= Name(value) == "left" || Name(value) == "right";
  } else if (property == "padding" || property == "padding-left" || property == "padding-right" ||
             property == "margin" || property == "margin-left" || property == "margin-right") {
    style_.has_gap |= HasGap(value);
  } else if (property == "direction") {
    style_.is_to_left = Name(value) == "rtl";
  } else if (property == "unicode-bidi") {
    style_.is_forced = value.ends_with(u"override");
  } else if (property == "text-indent") {
    style_.is_cut_off |= IsFarOut(value);
  } else if (property == "height" || property == "width" || property == "max-height" || property == "max-width") {
    has_no_room_ |= IsNothing(value);
  }
}

void Reader::SetDisplay(Name value) {
  static constexpr Name kInLine[] = {"inline", "inline-block", "inline-flex", "inline-table", "contents", "initial"};
  static constexpr Name kBlock[] = {"block", "flex", "grid", "table", "list-item", "table-row", "table-cell"};
  if (value == "none") {
    style_.is_displayed = false;
  } else if (std::ranges::count(kInLine, value) + std::ranges::count(kBlock, value) > 0) {
    style_.is_displayed = true;
    style_.is_block = std::ranges::count(kBlock, value) > 0;
    style_.is_beside |= value == "table-cell";
    style_.holds_row = value == "flex" || value == "inline-flex";
  }
}

}  // namespace

Color ReadColor(Text text) {
  static constexpr struct {
    Name name;
    Color color;
  } kNames[] = {{"white", kWhite},        {"black", kBlack},        {"transparent", kTransparent},
                {"inherit", kUnsaid},     {"snow", 0xFFFAFA},       {"ivory", 0xFFFFF0},
                {"ghostwhite", 0xF8F8FF}, {"whitesmoke", 0xF5F5F5}, {"floralwhite", 0xFFFAF0},
                {"azure", 0xF0FFFF},      {"mintcream", 0xF5FFFA},  {"seashell", 0xFFF5EE},
                {"red", 0xFF0000},        {"blue", 0xFF},           {"green", 0x8000},
                {"gray", 0x808080},       {"grey", 0x808080},       {"silver", 0xC0C0C0},
                {"yellow", 0xFFFF00},     {"navy", 0x80},           {"orange", 0xFFA500}};
  text = text::Trim(text);
  if (!text.starts_with(u'#')) {
    const Name said(text);
    for (const auto& [name, color] : kNames) {
      if (said == name) return color;
    }
  }
  if (text::StartsNoCaseAscii(text, u"rgb")) {
    text.remove_prefix(std::min(text.find(u'('), text.size() - 1) + 1);
    std::array<double, 4> parts = {0, 0, 0, 1};
    for (double& part : parts) {
      text = text.substr(std::min(text.find_first_of(u".0123456789"), text.size()));
      const auto length = TakeLength(text);
      if (!length) break;
      part = length->value * (length->unit.starts_with(u'%') ? 2.55 : 1);
      text = length->unit;
    }
    if (parts[3] == 0) return kTransparent;
    return Color(std::min(parts[0], 255.)) << 16 | Color(std::min(parts[1], 255.)) << 8 |
           Color(std::min(parts[2], 255.));
  }
  if (text.starts_with(u'#')) text.remove_prefix(1);
  if (text.size() != 3 && text.size() != 6) return kUnknownColor;
  Color color = 0;
  for (const char16_t c : text) {
    const auto digit = HexDigit(c);
    if (!digit) return kUnknownColor;
    color = color << 4 | Color(*digit);
    if (text.size() == 3) color = color << 4 | Color(*digit);
  }
  return color;
}

std::u16string WithoutComments(Text style) {
  std::u16string plain;
  while (!style.empty()) {
    const Text unchanged(style.begin(), std::ranges::find_if(style, MayNeedChange));
    plain += unchanged;
    style.remove_prefix(unchanged.size());
    if (style.starts_with(u"/*")) {
      const size_t end = style.find(u"*/", 2);
      style.remove_prefix(end == style.npos ? style.size() : end + 2);
    } else if (!style.empty()) {
      if (style.front() == '/') plain += '/';
      const bool is_escape = style.front() == '\\';
      style.remove_prefix(1);
      if (is_escape) TakeEscaped(style, &plain);
    }
  }
  return plain;
}

void Style::Add(const Style& stronger) {
  const auto add = [](auto& known, const auto& said) {
    if (said) known = said;
  };
  add(is_displayed, stronger.is_displayed);
  add(is_visible, stronger.is_visible);
  add(is_readable, stronger.is_readable);
  add(is_block, stronger.is_block);
  add(is_to_left, stronger.is_to_left);
  is_beside |= stronger.is_beside;
  has_gap |= stronger.has_gap;
  holds_row |= stronger.holds_row;
  is_cut_off |= stronger.is_cut_off;
  is_forced |= stronger.is_forced;
  if (stronger.color != kUnsaid) color = stronger.color;
  if (stronger.background != kUnsaid) background = stronger.background;
}

Style ReadStyle(Text declarations) {
  std::u16string plain;
  const bool is_simple =  // as most are
      std::ranges::none_of(declarations, [](char16_t c) { return MayNeedChange(c) || c == '!'; });
  if (!is_simple) declarations = plain = WithoutComments(declarations);
  Style style;
  Reader reader(&style);
  reader.Read(declarations, false);
  if (!is_simple) reader.Read(declarations, true);
  return style;
}

const Style& KnownStyles::Read(Text declarations) {
  size_t place = declarations.size();
  for (size_t at = 0; at < declarations.size(); at += 16) place = place * 31 + declarations[at];
  Entry& entry = entries_[place % entries_.size()];
  if (entry.declarations != declarations) entry = {std::u16string(declarations), ReadStyle(declarations)};
  return entry.style;
}

}  // namespace html
