// Fonts of an RTF document, as far as they decide which characters its bytes mean.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>

#include "platform/text/types.h"

namespace tnefsplit {

enum class FontKind : BYTE { kOrdinary, kWingdings, kSymbolSet, kSymbol, kDoubleByte };

struct Font {
  DWORD code_page = 0;  // 0 when unknown
  FontKind kind = FontKind::kOrdinary;
};

// Text instead of a character that plain text does not have; empty for all others.
std::string_view Replacement(Font font, BYTE character);
FontKind KindOfFontName(std::string_view name);
bool IsLeadByte(DWORD code_page, BYTE character);

// Code pages of one family need no conversion between each other. 0 for those without a family.
DWORD FamilyOf(DWORD code_page);

// The document's font table, filled entry by entry.
class FontTable {
 public:
  explicit FontTable(DWORD output_code_page) : output_family_(FamilyOf(output_code_page)) {}

  void StartEntry(LONGLONG number);
  void SetCharset(LONGLONG charset);
  void AddToName(char c);
  void FinishEntry();

  Font Find(LONGLONG number) const;

 private:
  static constexpr LONGLONG kNone = -1;

  const DWORD output_family_;
  std::unordered_map<LONGLONG, Font> fonts_;  // without those that change nothing
  LONGLONG number_ = kNone;
  Font font_;
  std::string name_;
  bool name_ended_ = false;
};

}  // namespace tnefsplit
