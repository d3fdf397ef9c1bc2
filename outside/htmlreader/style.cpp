/*
 * Works out from CSS declarations what matters for whether and how a text is seen: colours, size,
 * display, and lengths that push it away or leave no room. Written text goes through PlainStyle,
 * which resolves escapes and comments and marks signs in quotes, so that later steps can split it
 * at plain signs. ReadStyle cuts the result into declarations, lets Set judge each into a Style of
 * its own, and merges these in order with Style::Add. WrittenBy collects from the same plain text
 * the quoted words that a style may show. KnownStyles::Read runs all this and keeps the results.
 */
#include "outside/htmlreader/style.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string>

#include "outside/htmlreader/name.h"
#include "outside/htmlreader/named_colors.h"
#include "platform/text/starts.h"

namespace html {
namespace {

using Text = std::u16string_view;

std::optional<int> HexDigit(char16_t c) {
  if (text::IsDigit(c)) return c - '0';
  c = text::ToLowerAscii(c);
  return c >= 'a' && c <= 'f' ? std::optional(c - 'a' + 10) : std::nullopt;
}

// Of a range that has no characters.
constexpr char16_t kWithoutMeaning = 0xE000;

char16_t WithoutMeaning(char16_t c) {
  // A quoted ";" (0x3B) becomes 0xE03B, which no search for ";" finds; AsShown takes the mark off
  // again. Signs of names stay as they are, so that an escaped name still compares equal.
  return IsOfName(c) ? c : kWithoutMeaning | c;
}

// Behind the "\\".
void TakeEscaped(Text& rest, std::u16string* plain) {
  constexpr size_t kMostDigits = 6;
  char32_t code = 0;
  size_t size = 0;
  for (; size < std::min(rest.size(), kMostDigits) && HexDigit(rest[size]); ++size)
    code = code * 16 + char32_t(*HexDigit(rest[size]));
  if (rest.empty()) return;
  const char16_t c = size == 0 ? rest.front() : char16_t(code);
  const bool begins_name = plain->empty() || !IsOfName(plain->back());  // with a digit, say
  *plain += begins_name && text::IsDigit(c) ? char16_t(kWithoutMeaning | c) : WithoutMeaning(c);
  rest.remove_prefix(std::max<size_t>(size, 1));
  // One space behind the digits belongs to the escape: "\64 isplay" gives 0x64, which is "d", and
  // so "display".
  if (size > 0 && !rest.empty() && text::IsSpace(rest.front())) rest.remove_prefix(1);
}

void TakeQuoted(Text& rest, char16_t end, std::u16string* plain) {
  while (!rest.empty()) {
    const char16_t c = rest.front();
    // A string that is not closed ends with its line, an address only with its bracket. The end
    // keeps its meaning, so that later readers see where the quotes close.
    const bool is_end = c == end || (end != ')' && (c == '\n' || c == '\r' || c == '\f'));
    rest.remove_prefix(1);
    if (c == '\\')
      TakeEscaped(rest, plain);
    else
      *plain += is_end ? c : WithoutMeaning(c);
    if (is_end) return;
  }
}

// Of "url(it's.png)", where quotes are plain signs.
bool BeginsAddress(Text before, Text behind) {
  constexpr Text kStart = u"url(";
  behind = behind.substr(0, behind.find_first_not_of(u" \t\r\n\f") + 1);
  return before.size() >= kStart.size() &&
         text::EqualNoCaseAscii(before.substr(before.size() - kStart.size()), kStart) && !behind.ends_with(u'"') &&
         !behind.ends_with(u'\'');
}

bool MayNeedChange(char16_t c) {
  return c == '\\' || c == '/' || c == '"' || c == '\'' || c == '(';
}

struct Length {
  double value;
  Text unit;
};

// Splits "1.5em" into 1.5 and "em". A sign is skipped, not applied, so the value is never
// negative; ReadPixels looks at the "-" itself. Gives nothing if there is no digit, as in "auto".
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

constexpr struct {
  Name name;
  double pixels;
} kUnits[] = {{"", 1},    {"px", 1},  {"pt", 1.33}, {"em", 16}, {"rem", 16}, {"ex", 8}, {"ch", 8},
              {"pc", 16}, {"in", 96}, {"cm", 38},   {"mm", 4},  {"vw", 9},   {"vh", 8}, {"%", 5}};

// Nothing for what browsers don't understand. What depends on the size of the page or of letters is taken for an usual
// one.
std::optional<double> ReadPixels(Text text) {
  const auto length = TakeLength(text);
  const auto unit =
      std::ranges::find(kUnits, length ? Name(length->unit) : "none", [](auto& known) { return known.name; });
  // The table must have no unit "none": a text without a number ends here, before length is read.
  // Otherwise "2em" gives 32 and "-50vw" gives -450.
  if (unit == std::end(kUnits)) return std::nullopt;
  return length->value * unit->pixels * (text.starts_with(u'-') ? -1 : 1);
}

// No letter fits into it.
bool IsNothing(Text length) {
  constexpr double kLeast = 3;
  const auto pixels = ReadPixels(length);
  // What a percentage comes to depends on the page, so not even "0%" counts. "0.1em" is 1.6 and
  // does, "0.2em" is 3.2 and doesn't.
  return pixels && *pixels <= kLeast && !length.ends_with('%');
}

// Of up to four sides. "auto", and what is not said, is no number.
std::array<double, 4> ReadSides(Text lengths) {
  std::array<double, 4> sides;
  for (double& side : sides) {
    lengths.remove_prefix(std::min(lengths.find_first_not_of(u" ,"), lengths.size()));
    const Text length = lengths.substr(0, lengths.find_first_of(u" ,)"));
    // NAN makes the comparisons of the callers false, so a side that is missing or "auto" doesn't
    // count as far out or empty. The ")" is not skipped, so what stands behind it is not read as a
    // side.
    side = ReadPixels(length).value_or(NAN);
    lengths.remove_prefix(length.size());
  }
  return sides;
}

bool HasGap(Text lengths) {
  return lengths.find_first_of(u"123456789") != lengths.npos;
}

bool IsFarOut(Text lengths) {
  // "-40em" is -640 and counts, "-100px" doesn't; "-100%" comes to exactly -500 and does.
  return std::ranges::any_of(ReadSides(lengths), [](double pixels) { return pixels <= -500 || pixels >= 3000; });
}

bool HasPicture(Text background) {
  return text::FindNoCase(background, u"url(") != background.npos ||
         text::FindNoCase(background, u"gradient(") != background.npos;
}

bool IsSpread(Text space) {
  const auto pixels = ReadPixels(space);
  return !pixels || *pixels > -6;
}

// Of "scale(0)", "translateX(-999px)", "rect(9px, 9px, 9px, 9px)" and the like.
bool LeavesNothing(Text value) {
  constexpr size_t kLongestLengths = 60;
  static constexpr Name kParts[] = {"scale", "scalex", "scaley", "opacity", "circle"};
  for (size_t bracket; (bracket = value.find(u'(')) != value.npos; value.remove_prefix(bracket + 1)) {
    // The name reaches back to the last space or bracket: in "rotate(5deg) scale(0)" the second
    // round has "5deg) scale" before its bracket, and gets "scale".
    const Text before = value.substr(0, bracket), name = before.substr(before.find_last_of(u" )") + 1);
    const Text lengths = value.substr(bracket + 1, kLongestLengths);
    const auto [top, right, bottom, left] = ReadSides(lengths);
    if (IsOneOf(Name(name), kParts) && std::abs(top) < 0.1) return true;
    // All four are distances from the top left corner: "rect(9px, 9px, 9px, 9px)" leaves 9 - 9 = 0
    // in both directions.
    if (Name(name) == "rect" && (bottom - top < 1 || right - left < 1)) return true;
    if (Name(name) == "inset" && top >= 250) return true;  // 50 %
    if (text::StartsNoCaseAscii(name, u"translate") && IsFarOut(lengths)) return true;
  }
  return false;
}

// As Style::size has it; nothing for what is no size.
std::optional<float> ReadSize(Text size) {
  static constexpr Name kAround[] = {"inherit", "unset", "smaller", "larger"};
  const auto length = TakeLength(size);
  // Above zero are pixels, below zero a factor of the size around: "120%" gives -1.2, "1.5em"
  // gives -1.5. A word such as "medium" gives 16, but "inherit" and a function such as "calc(...)"
  // give -1, the size around. An unknown unit gives nothing, and SaySize then leaves the style
  // alone.
  if (!length) return IsOneOf(Name(size), kAround) ? -1 : size.find(u'(') != size.npos ? -1 : 16;
  const Name unit(length->unit);
  if (unit == "%") return float(-length->value / 100);
  if (unit == "em") return float(-length->value);
  if (unit == "ex") return float(-length->value / 2);
  const auto pixels = ReadPixels(size);
  return pixels ? std::optional(float(*pixels)) : std::nullopt;
}

// Of "bold 12px/1.5 Arial".
std::optional<float> ReadFontSize(Text font) {
  while (!font.empty()) {
    const Text word = font.substr(0, font.find_first_of(u" /"));
    font.remove_prefix(std::min(word.size() + 1, font.size()));
    const auto length = TakeLength(word);
    // "700 12px/1.5 Arial" passes over 700, which has no unit, and takes 12px; the "/" ends that
    // word, so 1.5 is not reached. A bare 0 is a size.
    if (length && (length->value == 0 || !length->unit.empty())) return ReadSize(word);  // else a weight
  }
  return 16;
}

// The value of such a property may be shown, or be named by one that is.
bool IsWritten(Text property, bool is_in_rule) {
  property = text::Trim(property);
  // "content" counts only once a "{" has been passed, as in a style sheet; among the declarations
  // of a single element it gives no text.
  return (property == u"content" && is_in_rule) || property.starts_with(u"--") || property.starts_with(u"list-style");
}

constexpr double kFaintest = 0.15;  // of what still shows

// "rgb(255, 255, 255)", "rgba(255 255 255 / 50%)", "hsl(120, 50%, 100%)"
Color ReadMixedColor(Text text) {
  const bool is_hsl = text::StartsNoCaseAscii(text, u"hsl");
  text.remove_prefix(std::min(text.find(u'('), text.size() - 1) + 1);
  std::array<double, 4> parts = {0, 0, 0, 1};
  for (double& part : parts) {
    text = text.substr(std::min(text.find_first_of(u".0123456789"), text.size()));
    const auto length = TakeLength(text);
    if (!length) break;
    const double whole = is_hsl || &part == &parts[3] ? 1 : 255;
    part = length->unit.starts_with(u'%') ? length->value / 100 * whole : length->value;
    text = length->unit;
  }
  // Asked before the change from hsl, since the assignment to parts below sets the fourth to 0. A
  // colour that is partly transparent but above the limit counts as solid.
  if (parts[3] < kFaintest) return kTransparent;
  if (is_hsl) {
    const double hue = parts[0] / 30, distance = parts[1] * std::min(parts[2], 1 - parts[2]), light = parts[2];
    // "hsl(120, 100%, 50%)" has hue 4, distance 0.5 and light 0.5. Shift 0 has at = 4 and gives 0,
    // shift 8 has at = 0 and gives 255, shift 4 has at = 8 and gives 0: pure green.
    const auto of = [=](double shift) {
      const double at = std::fmod(shift + hue, 12);
      return 255 * (light - distance * std::max(-1., std::min({at - 3, 9 - at, 1.})));
    };
    parts = {of(0), of(8), of(4)};
  }
  Color color = 0;
  for (int i = 0; i < 3; ++i) color = color << 8 | Color(std::clamp(parts[size_t(i)], 0., 255.));
  return color;
}

Color ReadBackground(Text text) {
  static constexpr Name kNone[] = {"", "0", "none", "initial", "unset", "inherit"};
  if (IsOneOf(Name(text), kNone)) return kUnsaid;
  while (!text.empty()) {
    // FindSign passes over spaces in brackets, so "rgb(0 0 0)" stays one word. The first word that
    // is a colour wins: "url(a.png) #fff" gives white.
    const size_t end = FindSign(text, u" ");
    const Color color = ReadColor(text.substr(0, end));
    if (color != kUnknownColor) return color;
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return kUnknownColor;
}

// Most properties have nothing to do with it.
bool MayCount(Text declaration) {
  // Only the first four characters are compared, so "top" may have its colon among them. A
  // property that Set learns needs its start here too, or ReadStyle skips it.
  static constexpr Name kStarts[] = {"-web", "back", "clip", "colo", "dire", "disp", "filt", "floa", "font",
                                     "heig", "left", "lett", "marg", "max-", "opac", "over", "padd", "posi",
                                     "righ", "text", "top",  "top:", "tran", "unic", "visi", "widt"};
  return IsOneOf(Name(declaration.substr(0, 4)), kStarts);
}

constexpr struct {
  Name name;
  Style::Property property;
  bool (*is_it)(Text value);
} kProperties[] = {{"left", Style::kFarLeft, IsFarOut},
                   {"right", Style::kFarLeft, IsFarOut},
                   {"top", Style::kFarUp, IsFarOut},
                   {"text-indent", Style::kFarIndented, IsFarOut},
                   {"margin", Style::kFarOut, IsFarOut},
                   {"margin-left", Style::kFarOut, IsFarOut},
                   {"margin-top", Style::kFarOut, IsFarOut},
                   {"height", Style::kNoHeight, IsNothing},
                   {"width", Style::kNoWidth, IsNothing},
                   {"max-height", Style::kNoMostHeight, IsNothing},
                   {"max-width", Style::kNoMostWidth, IsNothing},
                   {"letter-spacing", Style::kReadable, IsSpread},
                   {"background", Style::kPicture, HasPicture},
                   {"background-image", Style::kPicture, HasPicture},
                   {"transform", Style::kFaint, LeavesNothing},
                   {"clip", Style::kFaint, LeavesNothing},
                   {"clip-path", Style::kFaint, LeavesNothing},
                   {"filter", Style::kFaint, LeavesNothing}};

constexpr Name kFillColor = "-webkit-text-fill-color";  // whatever "color" says

// "block", "inline flex"
void SetDisplay(Text value, Style* style) {
  static constexpr Name kInLine[] = {"inline", "contents", "initial", "unset", "ruby"};
  static constexpr Name kBoxes[] = {"inline-block", "inline-flex", "inline-grid", "inline-table", "-webkit-inline-box"};
  static constexpr Name kBlocks[] = {"block", "flex", "grid", "list-item", "flow-root", "-webkit-box", "-webkit-flex"};
  static constexpr Name kTables[] = {"table",           "table-row",          "table-cell",        "table-caption",
                                     "table-row-group", "table-header-group", "table-footer-group"};
  static constexpr Name kAsBefore[] = {"inherit", "revert", "revert-layer"};
  const Name word(value.substr(0, value.find(u' '))), all(value);
  if (all == "none") {
    style->Say(Style::kDisplayed, false);
  } else if (all == word || all == "inline flex" || all == "inline flow" || all == "block flow") {
    const bool is_block = IsOneOf(word, kBlocks) || IsOneOf(word, kTables);
    if (!is_block && !IsOneOf(word, kInLine) && !IsOneOf(word, kBoxes) && !IsOneOf(word, kAsBefore)) return;
    style->Say(Style::kDisplayed, true);
    if (IsOneOf(word, kAsBefore)) return;
    style->Say(Style::kBlock, is_block);
    style->Say(Style::kBox, IsOneOf(word, kBlocks) || IsOneOf(word, kBoxes));
    if (word == "table-cell") style->Say(Style::kBeside, true);
    style->Say(Style::kRow, word == "flex" || word == "inline-flex");
  }
}

void SaySize(std::optional<float> size, Style* style) {
  if (!size) return;
  style->said |= Style::kSize;
  style->size = *size;
}

void Set(Name property, Text value, Style* style) {
  const Name word(value);
  // A match doesn't end the work: "background" and "margin" have an entry in the table and more to
  // say in the branches below.
  for (const auto& [name, said, is_it] : kProperties) {
    if (property == name) style->Say(said, is_it(value));
  }
  if (property == "display") {
    SetDisplay(value, style);
  } else if (property == "visibility") {
    if (word == "hidden" || word == "collapse" || word == "visible" || word == "initial")
      style->Say(Style::kVisible, word == "visible" || word == "initial");
    // Said, but neither yes nor no: this takes back an earlier "hidden" without claiming
    // "visible".
    if (word == "inherit" || word == "unset") style->Say(Style::kVisible, {});
  } else if (property == "opacity") {
    const auto opacity = TakeLength(value);
    if (opacity && opacity->unit.empty()) style->Say(Style::kFaint, opacity->value < kFaintest);
    if (opacity && opacity->unit == u"%") style->Say(Style::kFaint, opacity->value < 100 * kFaintest);
  } else if (property == "font-size") {
    SaySize(ReadSize(value), style);
  } else if (property == "font") {
    SaySize(ReadFontSize(value), style);
  } else if (property == "color") {
    style->SayColor(Style::kColor, ReadColor(value));
  } else if (property == kFillColor) {
    if (const Color color = ReadColor(value); color <= kTransparent) style->SayColor(Style::kColor, color);
  } else if (property == "background" || property == "background-color") {
    style->SayColor(Style::kBackground, ReadBackground(value));
  } else if (property == "overflow" || property == "overflow-x" || property == "overflow-y") {
    const bool cuts_off = !value.starts_with('v') && word != "inherit" && word != "initial";
    if (cuts_off || property == "overflow") style->Say(Style::kCutOff, cuts_off);  // one side does so for both
  } else if (property == "position") {
    const bool is_loose = word == "absolute" || word == "fixed";
    style->Say(Style::kPlaced, word != "static");
    style->Say(Style::kLoose, is_loose);
    if (is_loose) style->Say(Style::kGap, true);
  } else if (property == "float") {
    if (word == "left" || word == "right") style->Say(Style::kBeside, true);
  } else if (property == "direction") {
    style->Say(Style::kToLeft, word == "rtl");
  } else if (property == "unicode-bidi") {
    style->Say(Style::kForced, value.ends_with(u"override"));
  }
  static constexpr Name kAround[] = {"padding", "padding-left", "padding-right",
                                     "margin",  "margin-left",  "margin-right"};
  // A zero leaves the flag as it is, since another side or "position" may have set it: "padding: 0
  // 4px" has a gap, "padding: 0" says nothing.
  if (IsOneOf(property, kAround) && HasGap(value)) style->Say(Style::kGap, true);
}

}  // namespace

Color ReadColor(Text text) {
  text = text::Trim(text);
  const Name said(text);
  if (said == "transparent") return kTransparent;
  if (said == "inherit" || said == "currentcolor" || said == "unset") return kUnsaid;
  if (text::StartsNoCaseAscii(text, u"rgb") || text::StartsNoCaseAscii(text, u"hsl")) return ReadMixedColor(text);
  if (!text.starts_with(u'#')) {
    if (const auto named = NamedColor(text)) return *named;
  }
  if (text.starts_with(u'#')) text.remove_prefix(1);
  const bool is_short = text.size() == 3 || text.size() == 4;
  if (!is_short && text.size() != 6 && text.size() != 8) return kUnknownColor;
  std::uint64_t color = 0;
  for (const char16_t c : text) {
    const auto digit = HexDigit(c);
    if (!digit) return kUnknownColor;
    color = color << 4 | std::uint64_t(*digit);
    // Each digit counts twice: "#abc" becomes 0xAABBCC.
    if (is_short) color = color << 4 | std::uint64_t(*digit);
  }
  if (text.size() != 4 && text.size() != 8) return Color(color);
  // The last two digits are the opacity, and the limit is 0.15 * 255 = 38.25: 0x26 (38) is
  // transparent, 0x27 (39) keeps its colour.
  return (color & 0xFF) < kFaintest * 0xFF ? kTransparent : Color(color >> 8);
}

std::u16string PlainStyle(Text written) {
  std::u16string plain;
  while (true) {
    const Text unchanged(written.begin(), std::ranges::find_if(written, MayNeedChange));
    plain += unchanged;
    written.remove_prefix(unchanged.size());
    if (written.empty()) return plain;
    const bool is_comment = written.starts_with(u"/*");
    // A space stands for the comment, so that the words on both sides of it stay apart.
    const char16_t c = is_comment ? u' ' : written.front();
    written.remove_prefix(is_comment ? std::min(written.find(u"*/", 2), written.size() - 2) + 2 : 1);
    if (c == '\\') {
      TakeEscaped(written, &plain);
      continue;
    }
    plain += c;
    if (c == '"' || c == '\'') TakeQuoted(written, c, &plain);
    if (c == '(' && BeginsAddress(plain, written)) TakeQuoted(written, ')', &plain);
  }
}

std::u16string AsShown(Text plain) {
  std::u16string shown(plain);
  for (char16_t& c : shown) {
    if ((c & ~0x7F) == kWithoutMeaning) c &= 0x7F;
  }
  return shown;
}

// yes and no never share a bit. Without a value both are cleared, but the property stays in said,
// so that Add still lets it replace an older answer.
void Style::Say(Property property, std::optional<bool> value) {
  said |= property;
  yes = value == true ? yes | property : yes & ~property;
  no = value == false ? no | property : no & ~property;
}

void Style::SayColor(Property property, Color value) {
  said |= property;
  (property == kColor ? color : background) = value;
}

bool Style::IsFarOut(bool is_in_line) const {
  // "left" and "top" move only what has a position other than "static", and an indent has no
  // effect on what stands within a line.
  return Is(kFarOut) || (Is(kFarIndented) && !is_in_line) || (Is(kPlaced) && (Is(kFarLeft) || Is(kFarUp)));
}

bool Style::CutsOff() const {
  // A box without height hides nothing by itself, since text runs over its edge; only "overflow"
  // cuts it off.
  return Is(kCutOff) && (Is(kNoHeight) || Is(kNoWidth) || Is(kNoMostHeight) || Is(kNoMostWidth));
}

void Style::Add(const Style& stronger) {
  // Bit by bit, what stronger says is taken unless it is important here and not there. After
  // "color: red !important", "color: blue" changes nothing; of two equals the later wins.
  const std::uint32_t taken = stronger.said & (stronger.important | ~important);
  said |= taken;
  important |= stronger.important & taken;
  yes = (yes & ~taken) | (stronger.yes & taken);
  no = (no & ~taken) | (stronger.no & taken);
  if (taken & kColor) color = stronger.color;
  if (taken & kBackground) background = stronger.background;
  if (taken & kSize) size = stronger.size;
}

// Gives the place of the first of the signs outside all brackets, or the size of the text: in
// "url(a;b);top:0" the ";" at 8. The signs must not be ones that a name can have, as these are
// passed over. A bracket that stays open hides all that follows.
size_t FindSign(Text text, Text signs) {
  std::u16string open;  // the ends of the brackets that are open
  size_t at = 0;
  for (; at < text.size(); ++at) {
    const char16_t c = text[at];
    if (IsOfName(c)) continue;  // most of them
    if (open.empty() && signs.find(c) != signs.npos) break;
    if (c == '(' || c == '[' || c == '{')
      open += c == '(' ? u')' : c == '[' ? u']' : u'}';
    else if (!open.empty() && c == open.back())
      open.pop_back();
  }
  return at;
}

Style ReadStyle(Text declarations) {
  Style style;
  for (size_t end; !declarations.empty(); declarations.remove_prefix(std::min(end + 1, declarations.size()))) {
    while (!declarations.empty() && text::IsSpace(declarations.front())) declarations.remove_prefix(1);
    end = FindSign(declarations, u";");
    const Text declaration = declarations.substr(0, end);
    if (!MayCount(declaration)) continue;
    const size_t colon = declaration.find(u':');
    if (colon == declaration.npos) continue;
    const Text value = declaration.substr(colon + 1);
    const size_t mark = std::min(value.rfind(u'!'), value.size());
    const bool is_important = mark < value.size();
    if (is_important && Name(text::Trim(value.substr(mark + 1))) != "important") continue;
    // A Style of its own, so that importance falls on just what this declaration says.
    Style said;
    const Name property(text::Trim(declaration.substr(0, colon)));
    Set(property, text::Trim(value.substr(0, mark)), &said);
    // The fill counts as important, so that a later plain "color" doesn't replace it.
    if (is_important || property == kFillColor) said.important = said.said;
    style.Add(said);
  }
  return style;
}

// Needs the result of PlainStyle: a ";" or "}" in quotes is marked there and doesn't cut a value
// short. Strings of one declaration are joined directly, those of different ones with a space.
std::u16string WrittenBy(Text rules) {
  const auto until = [](Text text, auto ends) { return Text(text.begin(), std::ranges::find_if(text, ends)); };
  const auto is_quote = [](char16_t c) { return c == '"' || c == '\''; };
  std::u16string all;
  if (std::ranges::none_of(rules, is_quote)) return all;
  for (bool is_in_rule = false; !rules.empty();) {
    Text value = until(rules, [](char16_t c) { return c == '{' || c == '}' || c == ';'; });
    const size_t next = std::min(value.size() + 1, rules.size());
    const Text property = until(value, [](char16_t c) { return c == ':'; });
    const bool is_written = IsWritten(property, is_in_rule);
    is_in_rule |= rules[next - 1] == '{';
    rules.remove_prefix(next);
    if (!is_written) continue;
    value.remove_prefix(property.size());
    if (!all.empty()) all += ' ';
    while (value.remove_prefix(until(value, is_quote).size()), !value.empty()) {
      const Text text = until(value.substr(1), [quote = value.front()](char16_t c) { return c == quote; });
      all += text;
      value.remove_prefix(std::min(text.size() + 2, value.size()));
    }
  }
  return AsShown(all);
}

const KnownStyles::Entry& KnownStyles::Read(Text written) {
  size_t place = written.size();
  // Only each sixteenth character goes into the place, which keeps long texts cheap. Texts that
  // differ elsewhere share an entry, and the comparison of the whole text tells them apart.
  for (size_t at = 0; at < written.size(); at += 16) place = place * 31 + written[at];
  Entry& entry = entries_[place % entries_.size()];
  if (entry.written == written) return entry;
  const std::u16string plain = PlainStyle(written);
  // The new text replaces the one in this entry, so a returned reference holds its content only
  // until a later Read lands on the same place.
  return entry = {std::u16string(written), ReadStyle(plain), WrittenBy(plain)};
}

}  // namespace html
