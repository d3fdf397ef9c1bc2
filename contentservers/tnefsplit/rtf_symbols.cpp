/*
 * Answers, from constant tables and without any state, how single RTF bytes and code pages are to
 * be treated. CRtfTextStream asks Replacement and IsLeadByte for the bytes it shows, and FamilyOf
 * when it decides whether a run of text needs conversion.
 */
#include "contentservers/tnefsplit/rtf_symbols.h"

namespace tnefsplit {

using rtf::FontKind;

namespace {

struct Pair {
  DWORD from, to;
};

// Each family is named by one of its own pages, which is listed too: 866 and 1251 both give 1251.
constexpr Pair kFamilies[] = {{437, 1252},   {850, 1252},   {860, 1252},   {861, 1252},  {863, 1252},   {865, 1252},
                              {1252, 1252},  {10000, 1252}, {10079, 1252}, {708, 1256},  {709, 1256},   {710, 1256},
                              {720, 1256},   {864, 1256},   {1256, 1256},  {737, 1253},  {851, 1253},   {869, 1253},
                              {1253, 1253},  {10006, 1253}, {775, 1257},   {1257, 1257}, {852, 1250},   {1250, 1250},
                              {10029, 1250}, {855, 1251},   {866, 1251},   {1251, 1251}, {10007, 1251}, {857, 1254},
                              {1254, 1254},  {10081, 1254}, {862, 1255},   {1255, 1255}, {874, 874},    {932, 932},
                              {942, 932},    {10001, 932},  {936, 936},    {949, 949},   {1361, 949},   {950, 950}};

struct Symbol {
  FontKind kind;
  BYTE character;
  std::string_view text;
};

// Double-byte fonts have no entry, so a lead byte such as 0x85 is not taken for an ellipsis.
constexpr Symbol kSymbols[] = {
    {FontKind::kOrdinary, 0x85, "..."},  {FontKind::kOrdinary, 0x99, "(tm)"}, {FontKind::kOrdinary, 0xA9, "(c)"},
    {FontKind::kOrdinary, 0xAE, "(r)"},  {FontKind::kWingdings, 'J', ":-)"},  {FontKind::kWingdings, 'K', ":-|"},
    {FontKind::kWingdings, 'L', ":-("},  {FontKind::kWingdings, 0xDF, "<--"}, {FontKind::kWingdings, 0xE0, "-->"},
    {FontKind::kWingdings, 0xE7, "<=="}, {FontKind::kWingdings, 0xE8, "==>"}, {FontKind::kWingdings, 0xF3, "<=>"},
    {FontKind::kSymbol, 0xB7, "*"}};

}  // namespace

// The result points into constant strings and stays valid.
std::string_view Replacement(rtf::Font font, BYTE character) {
  if (character < 0x80 && font.kind == FontKind::kOrdinary) return {};  // nearly all text
  constexpr DWORD kThai = 874;  // has letters where others have the signs of copyright and trademark
  if (font.code_page == kThai && (character == 0xA9 || character == 0xAE)) return {};
  // Thai text still gets here with 0x85, which becomes "..." as elsewhere.
  for (const Symbol& symbol : kSymbols) {
    if (symbol.kind == font.kind && symbol.character == character) return symbol.text;
  }
  return {};
}

// Meant for double-byte pages: it does not check that the page is one, and 1252 would get the
// second range. In 932, 0x83 leads a pair but 0xB1 stands alone.
bool IsLeadByte(DWORD code_page, BYTE character) {
  if (code_page == 932) return (character >= 0x81 && character <= 0x9F) || (character >= 0xE0 && character <= 0xFC);
  return character >= 0x81 && character <= 0xFE;
}

DWORD FamilyOf(DWORD code_page) {
  // Pages without a family, 65001 among them, give 0, so two zeros do not mean the same family.
  const auto* const family = std::ranges::find(kFamilies, code_page, &Pair::from);
  return family == std::end(kFamilies) ? 0 : family->to;
}

}  // namespace tnefsplit
