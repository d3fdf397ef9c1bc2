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
  const bool stands_for_itself = size == 0;
  if (stands_for_itself && rest.empty()) return;
  *plain += Escaped(stands_for_itself ? rest.front() : char16_t(code), plain->empty() || !IsOfName(plain->back()));
  rest.remove_prefix(std::max<size_t>(size, 1));
  if (!stands_for_itself && !rest.empty() && text::IsSpace(rest.front())) rest.remove_prefix(1);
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

// Nothing for what browsers don't understand.
std::optional<Length> ReadLength(Text text) {
  static constexpr Name kUnits[] = {"",   "px", "pt", "em", "rem", "ex", "ch", "pc",
                                    "in", "cm", "mm", "q",  "vw",  "vh", "%"};
  const auto length = TakeLength(text);
  return length && std::ranges::count(kUnits, Name(length->unit)) > 0 ? length : std::nullopt;
}

// No letter fits into it.
bool IsNothing(Text length) {
  const auto read = ReadLength(length);
  return read && (read->value == 0 || (read->value == 1 && Name(read->unit) == "px"));
}

bool HasGap(Text lengths) {
  return lengths.find_first_of(u"123456789") != lengths.npos;
}

bool IsFarOut(Text length) {
  constexpr double kScreen = 500;
  const auto read = ReadLength(length);
  return read && length.starts_with(u'-') && read->value >= kScreen;
}

// Nothing for a size that depends on that of the element around it.
std::optional<bool> IsReadable(Text size) {
  const auto length = ReadLength(size);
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
  static constexpr Name kNone[] = {"", "0", "none", "initial", "unset", "inherit"};
  if (text.find(u'(') != text.npos && text::FindNoCase(text, u"rgb") == text.npos) return kUnknownColor;
  if (text::FindNoCase(text, u"url(") != text.npos) return kUnknownColor;
  if (std::ranges::find(kNone, Name(text)) != std::end(kNone)) return kUnsaid;
  while (!text.empty()) {
    const size_t end = Find(text, ' ');
    const Color color = ReadColor(text.substr(0, end));
    if (color != kUnknownColor) return color;
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return kUnknownColor;
}

// Most properties have nothing to do with it.
bool MayCount(Text declaration) {
  static constexpr Name kStarts[] = {"back", "colo", "dire", "disp", "floa", "font", "heig", "left", "marg", "max-",
                                     "opac", "over", "padd", "posi", "text", "top:", "unic", "visi", "widt"};
  const Name start(declaration.substr(0, 4));
  return std::ranges::find(kStarts, start) != std::end(kStarts);
}

constexpr struct {
  Name name;
  Style::Property property;
  bool (*is_it)(Text length);
} kLengths[] = {{"left", Style::kFarLeft, IsFarOut},
                {"top", Style::kFarUp, IsFarOut},
                {"text-indent", Style::kFarIndented, IsFarOut},
                {"height", Style::kNoHeight, IsNothing},
                {"width", Style::kNoWidth, IsNothing},
                {"max-height", Style::kNoMostHeight, IsNothing},
                {"max-width", Style::kNoMostWidth, IsNothing}};

void SetDisplay(Name value, Style* style) {
  static constexpr Name kInLine[] = {"inline", "inline-block", "inline-flex", "inline-table", "contents", "initial"};
  static constexpr Name kBlock[] = {"block", "flex", "grid", "table", "list-item", "table-row", "table-cell"};
  if (value == "none") {
    style->Say(Style::kDisplayed, false);
  } else if (std::ranges::count(kInLine, value) + std::ranges::count(kBlock, value) > 0) {
    style->Say(Style::kDisplayed, true);
    style->Say(Style::kBlock, std::ranges::count(kBlock, value) > 0);
    if (value == "table-cell") style->Say(Style::kBeside, true);
    style->Say(Style::kRow, value == "flex" || value == "inline-flex");
  }
}

void Set(Name property, Text value, Style* style) {
  const Name word(value);
  if (property == "display") {
    SetDisplay(word, style);
  } else if (property == "visibility") {
    if (word == "hidden" || word == "collapse" || word == "visible") style->Say(Style::kVisible, word == "visible");
    if (word == "inherit") style->Say(Style::kVisible, {});
  } else if (property == "opacity") {
    const auto opacity = ReadLength(value);
    if (opacity) style->Say(Style::kFaint, opacity->value < 0.1);
  } else if (property == "font-size") {
    style->Say(Style::kReadable, IsReadable(value));
  } else if (property == "font") {
    style->Say(Style::kReadable, IsFontReadable(value));
  } else if (property == "color") {
    style->SayColor(Style::kColor, ReadColor(value));
  } else if (property == "background" || property == "background-color") {
    style->SayColor(Style::kBackground, ReadBackground(value));
  } else if (property == "background-image") {
    if (word != "none") style->SayColor(Style::kBackground, kUnknownColor);
  } else if (property == "overflow") {
    style->Say(Style::kCutOff, word == "hidden" || word == "clip");
  } else if (property == "position") {
    style->Say(Style::kPlaced, word != "static");
    if (word == "absolute" || word == "fixed") style->Say(Style::kGap, true);
  } else if (property == "float") {
    if (word == "left" || word == "right") style->Say(Style::kBeside, true);
  } else if (property == "padding" || property == "padding-left" || property == "padding-right" ||
             property == "margin" || property == "margin-left" || property == "margin-right") {
    if (HasGap(value)) style->Say(Style::kGap, true);
  } else if (property == "direction") {
    style->Say(Style::kToLeft, word == "rtl");
  } else if (property == "unicode-bidi") {
    style->Say(Style::kForced, value.ends_with(u"override"));
  } else {
    for (const auto& [name, said, is_it] : kLengths) {
      if (property == name) style->Say(said, is_it(value));
    }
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

constexpr char16_t kEscaped = 0xE000;  // of a range that has no characters

char16_t Escaped(char16_t c, bool begins_name) {
  return !IsOfName(c) || (begins_name && text::IsDigit(c)) ? kEscaped | c : c;
}

std::u16string Plain(Text escaped) {
  std::u16string plain(escaped);
  for (char16_t& c : plain) {
    if ((c & ~0x7F) == kEscaped) c &= 0x7F;
  }
  return plain;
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

void Style::Say(Property property, std::optional<bool> value) {
  said |= property;
  yes = value == true ? yes | property : yes & ~property;
  no = value == false ? no | property : no & ~property;
}

void Style::SayColor(Property property, Color value) {
  said |= property;
  (property == kColor ? color : background) = value;
}

bool Style::IsOutOfSight() const {
  const bool has_no_room = Is(kNoHeight) || Is(kNoWidth) || Is(kNoMostHeight) || Is(kNoMostWidth);
  return Is(kFaint) || Is(kFarIndented) || (Is(kCutOff) && has_no_room) ||
         (Is(kPlaced) && (Is(kFarLeft) || Is(kFarUp)));
}

void Style::Add(const Style& stronger) {
  const std::uint32_t taken = stronger.said & (stronger.important | ~important);
  said |= taken;
  important |= stronger.important & taken;
  yes = (yes & ~taken) | (stronger.yes & taken);
  no = (no & ~taken) | (stronger.no & taken);
  if (taken & kColor) color = stronger.color;
  if (taken & kBackground) background = stronger.background;
}

Style ReadStyle(Text declarations) {
  std::u16string plain;
  if (std::ranges::any_of(declarations, MayNeedChange)) declarations = plain = WithoutComments(declarations);
  Style style;
  for (size_t end; !declarations.empty(); declarations.remove_prefix(std::min(end + 1, declarations.size()))) {
    while (!declarations.empty() && text::IsSpace(declarations.front())) declarations.remove_prefix(1);
    end = Find(declarations, ';');
    const Text declaration = declarations.substr(0, end);
    if (!MayCount(declaration)) continue;
    const size_t colon = declaration.find(u':');
    if (colon == declaration.npos) continue;
    const Text value = declaration.substr(colon + 1);
    const size_t mark = value.rfind(u'!');
    Style said;
    Set(Name(text::Trim(declaration.substr(0, colon))), text::Trim(value.substr(0, mark)), &said);
    if (mark != value.npos) said.important = said.said;
    style.Add(said);
  }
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
