// Fonts of an RTF document, as far as they decide which characters its bytes mean.
#pragma once

#include <string>
#include <unordered_map>

#include "platform/text/types.h"

namespace rtf {

enum class FontKind : BYTE { kOrdinary, kWingdings, kSymbolSet, kSymbol, kDoubleByte };
FontKind KindOfFontName(std::string_view name);

struct Font {
  DWORD code_page = 0;  // 0 when the document does not say
  FontKind kind = FontKind::kOrdinary;
};

// The document's font table, filled entry by entry.
class FontTable {
 public:
  void StartEntry(int number);
  void SetCharset(int charset);
  void SetCodePage(int code_page) { font_.code_page = DWORD(code_page); }
  void AddToName(char c);
  void FinishEntry();

  Font Find(int number) const;

 private:
  std::unordered_map<int, Font> fonts_;
  int number_ = -1;
  Font font_;
  std::string name_;
};

}  // namespace rtf
