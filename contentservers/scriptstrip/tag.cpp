#include "contentservers/scriptstrip/tag.h"

#include <charconv>
#include <optional>

#include "contentservers/scriptstrip/characters.h"
#include "platform/text/compare.h"

namespace scriptstrip {
namespace {

// The value of "106" or "x6A"; nothing for other words.
std::optional<DWORD> ParseNumber(std::string_view word) {
  const bool hexadecimal = text::ToLowerAscii(word.front()) == 'x';
  if (hexadecimal) word.remove_prefix(1);
  const char* const end = word.data() + word.size();
  DWORD value = 0;
  const auto result = std::from_chars(word.data(), end, value, hexadecimal ? 16 : 10);
  if (result.ec != std::errc() || result.ptr != end) return std::nullopt;
  return value;
}

}  // namespace

void CTag::Read(std::string_view document, size_t begin, size_t end, FilterLevel level) {
  const size_t most = level == FilterLevel::kElements ? 3 : document.size();
  text_ = document;
  starts_ = {begin};
  size_t at = begin + 1;
  for (; at < end && starts_.size() < most; ++at) {
    starts_.push_back(at);
    const CharacterClass kind = ClassOf(document[at]);
    if (kind == CharacterClass::kPunctuation) continue;
    while (at + 1 < end && ClassOf(document[at + 1]) == kind) ++at;
  }
  starts_.push_back(at);
}

bool CTag::Decode(CTag* copy) const {
  std::string letter;
  size_t first = 0;
  while (first < Count() && SkipHidden(first, &letter) == 0) ++first;
  if (first == Count()) return false;

  std::string& text = copy->decoded_;
  bool in_word = false;
  const auto append = [&](std::string_view token, size_t place, bool is_word) {
    if (!is_word || !in_word) {
      copy->starts_.push_back(text.size());
      copy->places_.push_back(place);
    }
    text += token;
    in_word = is_word;
  };
  for (size_t i = 0; i < Count();) {
    letter.clear();
    if (const size_t hidden = SkipHidden(i, &letter)) {
      if (!letter.empty()) append(letter, starts_[i + 1], true);
      i += hidden;
    } else {
      append(Token(i), starts_[i], ClassOf(First(i)) == CharacterClass::kWord && Token(i) != "<");
      ++i;
    }
  }
  copy->starts_.push_back(text.size());
  copy->text_ = text;
  return true;
}

// How many tokens from this one on are no tokens to a reader: a line break, or a reference to a letter or to a control
// character.
size_t CTag::SkipHidden(size_t i, std::string* letter) const {
  if (!IsGraphic(First(i))) return Token(i).find(' ') == std::string_view::npos;
  if (First(i) != '&' || i + 4 >= Count() || Token(i + 1) != "#" || Token(i + 3) != ";") return 0;
  const DWORD value = ParseNumber(Token(i + 2)).value_or(0);
  if (value == 0 || value > 'z') return 0;
  if (value < ' ') return 4;
  if (!text::IsLetter(char(value))) return 0;
  *letter = char(value);
  return 4;
}

}  // namespace scriptstrip
