/*
 * Files the fonts of an RTF document that change how its bytes are read, and finds short texts for
 * signs that plain text lacks. StartEntry, SetCharset and AddToName fill one pending entry, which
 * FinishEntry stores under its number. StartEntry also stores the entry before it, so just the
 * last one needs a FinishEntry of its own. Find then answers from what was stored.
 */
#include "contentservers/tnefsplit/rtf_fonts.h"

namespace tnefsplit {

namespace {

constexpr size_t kLongestName = 10;
// Keeps the map to 65,536 entries at most, whatever numbers a document uses.
constexpr LONGLONG kHighestNumber = 0xFFFF;

struct Pair {
  DWORD from;
  DWORD to;
};

// A charset that is not listed, such as 2, gives code page 0, which means unknown.
constexpr Pair kCodePageOfCharset[] = {{0, 1252},   {128, 932},  {129, 949},  {134, 936},  {136, 950},
                                       {161, 1253}, {162, 1254}, {177, 1255}, {178, 1256}, {186, 1257},
                                       {204, 1251}, {222, 874},  {238, 1250}};

// The second number names the family: 850 and 1252 both give 1252. UTF-8 (65001) has none.
constexpr Pair kFamilies[] = {{437, 1252},   {850, 1252},   {860, 1252},   {861, 1252},  {863, 1252},   {865, 1252},
                              {1252, 1252},  {10000, 1252}, {10079, 1252}, {708, 1256},  {709, 1256},   {710, 1256},
                              {720, 1256},   {864, 1256},   {1256, 1256},  {737, 1253},  {851, 1253},   {869, 1253},
                              {1253, 1253},  {10006, 1253}, {775, 1257},   {1257, 1257}, {852, 1250},   {1250, 1250},
                              {10029, 1250}, {855, 1251},   {866, 1251},   {1251, 1251}, {10007, 1251}, {857, 1254},
                              {1254, 1254},  {10081, 1254}, {862, 1255},   {1255, 1255}, {874, 874},    {932, 932},
                              {942, 932},    {10001, 932},  {936, 936},    {949, 949},   {1361, 949},   {950, 950}};

// Takes 64 bits so that a huge number from the document is not cut down to a listed one:
// 4294967500 would become 204.
DWORD Look(std::span<const Pair> table, LONGLONG from) {
  for (const Pair& pair : table) {
    if (pair.from == from) return pair.to;
  }
  return 0;
}

struct Symbol {
  FontKind kind;
  BYTE character;
  std::string_view text;
};

constexpr Symbol kSymbols[] = {
    {FontKind::kOrdinary, 0x85, "..."},  {FontKind::kOrdinary, 0x99, "(tm)"}, {FontKind::kOrdinary, 0xA9, "(c)"},
    {FontKind::kOrdinary, 0xAE, "(r)"},  {FontKind::kWingdings, 'J', ":-)"},  {FontKind::kWingdings, 'K', ":-|"},
    {FontKind::kWingdings, 'L', ":-("},  {FontKind::kWingdings, 0xDF, "<--"}, {FontKind::kWingdings, 0xE0, "-->"},
    {FontKind::kWingdings, 0xE7, "<=="}, {FontKind::kWingdings, 0xE8, "==>"}, {FontKind::kWingdings, 0xF3, "<=>"},
    {FontKind::kSymbol, 0xB7, "*"}};

}  // namespace

std::string_view Replacement(Font font, BYTE character) {
  // No ordinary sign in the table lies below 0x80, so leaving here changes no result.
  if (character < 0x80 && font.kind == FontKind::kOrdinary) return {};  // nearly all text
  constexpr DWORD kThai = 874;  // has letters where others have the signs of copyright and trademark
  if (font.code_page == kThai && (character == 0xA9 || character == 0xAE)) return {};
  for (const Symbol& symbol : kSymbols) {
    if (symbol.kind == font.kind && symbol.character == character) return symbol.text;
  }
  return {};
}

FontKind KindOfFontName(std::string_view name) {
  if (name == "Wingdings") return FontKind::kWingdings;
  return name == "Symbol" ? FontKind::kSymbol : FontKind::kOrdinary;
}

bool IsLeadByte(DWORD code_page, BYTE character) {
  if (code_page == 932) return (character >= 0x81 && character <= 0x9F) || (character >= 0xE0 && character <= 0xFC);
  return character >= 0x81 && character <= 0xFE;
}

DWORD FamilyOf(DWORD code_page) {
  return Look(kFamilies, code_page);
}

void FontTable::StartEntry(LONGLONG number) {
  // Must come first, since it stores the old entry under number_, which the next line overwrites.
  FinishEntry();
  number_ = number;
  font_ = {1252, FontKind::kOrdinary};
}

void FontTable::SetCharset(LONGLONG charset) {
  // Replaces the whole font, kind included: 128 gives page 932 here and kDoubleByte below.
  font_ = {Look(kCodePageOfCharset, charset), FontKind::kOrdinary};
  if (charset == 2) font_.kind = FontKind::kSymbolSet;
  if (charset == 128 || charset == 129 || charset == 134 || charset == 136) font_.kind = FontKind::kDoubleByte;
}

// A longer name is none of those that matter.
void FontTable::AddToName(char c) {
  if (c == ';') name_ended_ = true;
  if (name_ended_) return;
  if (name_.size() == kLongestName)
    name_.clear();
  else
    name_ += c;
}

void FontTable::FinishEntry() {
  const FontKind named = KindOfFontName(name_);
  // The name wins over the charset: charset 2 with the name Wingdings ends as kWingdings.
  if (named != FontKind::kOrdinary) font_.kind = named;
  const bool is_ordinary = font_.kind == FontKind::kOrdinary;
  // With output in 1252, an entry with charset 0 (page 1252) is left out, and one with charset 204
  // (page 1251) is kept.
  const bool changes_nothing = is_ordinary && (font_.code_page == 0 || FamilyOf(font_.code_page) == output_family_);
  if (number_ >= 0 && number_ <= kHighestNumber && !changes_nothing) fonts_[number_] = font_;
  // From here on no entry is open, so a second call in a row stores nothing.
  number_ = kNone;
  name_.clear();
  name_ended_ = false;
}

Font FontTable::Find(LONGLONG number) const {
  const auto font = fonts_.find(number);
  return font == fonts_.end() ? Font() : font->second;
}

}  // namespace tnefsplit
