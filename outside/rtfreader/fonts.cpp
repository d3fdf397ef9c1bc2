#include "outside/rtfreader/fonts.h"

namespace rtf {
namespace {

constexpr size_t kLongestName = 20;  // a longer one is none of those that matter
constexpr int kHighestNumber = 0xFFFF;

const std::unordered_map<int, Font> kFontsOfCharset = {{0, {1252}},
                                                       {2, {1252, FontKind::kSymbolSet}},
                                                       {77, {10000}},
                                                       {128, {932, FontKind::kDoubleByte}},
                                                       {129, {949, FontKind::kDoubleByte}},
                                                       {134, {936, FontKind::kDoubleByte}},
                                                       {136, {950, FontKind::kDoubleByte}},
                                                       {161, {1253}},
                                                       {162, {1254}},
                                                       {163, {1258}},
                                                       {177, {1255}},
                                                       {178, {1256}},
                                                       {186, {1257}},
                                                       {204, {1251}},
                                                       {222, {874}},
                                                       {238, {1250}},
                                                       {255, {437}}};

}  // namespace

FontKind KindOfFontName(std::string_view name) {
  if (name == "Wingdings") return FontKind::kWingdings;
  return name == "Symbol" ? FontKind::kSymbol : FontKind::kOrdinary;
}

void FontTable::StartEntry(int number) {
  FinishEntry();
  number_ = number;
  font_ = {};
  name_.clear();
}

void FontTable::SetCharset(int charset) {
  const auto font = kFontsOfCharset.find(charset);
  font_ = font == kFontsOfCharset.end() ? Font() : font->second;
}

void FontTable::AddToName(char c) {
  if (name_.size() < kLongestName && !name_.ends_with(';')) name_ += c;
}

void FontTable::FinishEntry() {
  const FontKind named = KindOfFontName(name_.substr(0, name_.find(';')));
  if (named != FontKind::kOrdinary) font_.kind = named;
  if (number_ >= 0 && number_ <= kHighestNumber) fonts_[number_] = font_;
  number_ = -1;
}

Font FontTable::Find(int number) const {
  const auto font = fonts_.find(number);
  return font == fonts_.end() ? Font() : font->second;
}

}  // namespace rtf
