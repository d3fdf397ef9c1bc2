// The patterns of SQL's LIKE: "%" stands for any text, "_" for one character, "[a-f0]" for one of a set and "[!a-f0]"
// for one outside it. Case doesn't count. A wildcard in brackets stands for itself.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace ado {

// The pattern that matches that text and no other.
inline std::u16string PlainPattern(std::u16string_view text) {
  std::u16string pattern;
  for (const char16_t c : text) {
    c == u'%' || c == u'_' || c == u'[' ? pattern.append({u'[', c, u']'}) : pattern.append(1, c);
  }
  return pattern;
}

class LikePattern {
 public:
  explicit LikePattern(std::u16string_view pattern);
  bool Matches(std::u16string_view text) const;

  // In folded case, when the pattern matches no other text.
  std::optional<std::u16string> OnlyText() const;
  // A regular expression that matches the same texts, with each letter in all its forms and written as \uXXXX.
  std::string AsExpression() const;

 private:
  struct Item {
    bool any_text = false;
    bool outside = false;        // matches what is in none of the ranges
    std::u16string ranges = {};  // first and last character of each

    bool Matches(char16_t character) const;
    bool IsOneCharacter() const { return !outside && ranges.size() == 2 && ranges[0] == ranges[1]; }
    std::string AsExpression() const;
  };
  static Item SetItem(std::u16string_view set);

  std::vector<Item> items_;
};

}  // namespace ado
