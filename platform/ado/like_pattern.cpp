/*
 * Parses a LIKE pattern once into a list of items in folded case and answers from that list: by
 * matching a text, by giving the one text it stands for, or by writing a regular expression.
 * Matching folds the text as well, so both sides compare in one form. The expression can't fold
 * what it is held against, so it lists the unfolded characters too.
 */
#include "platform/ado/like_pattern.h"

#include <set>

#include "platform/text/compare.h"
#include "platform/text/format.h"

namespace ado {
namespace {

bool IsSurrogate(char16_t unit) {
  return (unit & 0xF800) == 0xD800;
}

char16_t Folded(char16_t unit) {
  return text::FoldCase({&unit, 1}).front();
}

// The characters that folding changes, each with what it becomes.
const std::vector<std::pair<char16_t, char16_t>>& OtherForms() {
  static const auto forms = [] {
    std::vector<std::pair<char16_t, char16_t>> all;
    // The counter wraps from 0xFFFF to 0, and that ends the loop.
    for (char16_t unit = 1; unit != 0; ++unit) {
      if (Folded(unit) != unit) all.emplace_back(unit, Folded(unit));
    }
    return all;
  }();
  return forms;
}

}  // namespace

LikePattern::LikePattern(std::u16string_view pattern) {
  const std::u16string folded = text::FoldCase(pattern);
  for (size_t at = 0; at < folded.size(); ++at) {
    const char16_t character = folded[at];
    // A "[" without a "]" behind it finds no end and stands for itself. "[]" adds no item, so
    // "a[]b" means "ab".
    const size_t end = character == '[' ? folded.find(u']', at) : std::u16string::npos;
    if (character == '%') {
      items_.push_back({.any_text = true});
    } else if (character == '_') {
      items_.push_back({.outside = true});
    } else if (end != std::u16string::npos) {
      if (end > at + 1) items_.push_back(SetItem(std::u16string_view(folded).substr(at + 1, end - at - 1)));
      at = end;
    } else {
      items_.push_back({.ranges = {character, character}});
    }
  }
}

LikePattern::Item LikePattern::SetItem(std::u16string_view set) {
  Item item;
  item.outside = set.size() > 1 && set[0] == '!';
  for (size_t at = item.outside; at < set.size(); ++at) {
    // A hyphen needs a character on either side to make a range: "a-f0" gives the pairs "af" and
    // "00", but "a-" gives "aa" and "--".
    const bool is_range = at + 2 < set.size() && set[at + 1] == '-';
    item.ranges += set[at];
    if (is_range) at += 2;
    item.ranges += set[at];
  }
  return item;
}

bool LikePattern::Item::Matches(char16_t character) const {
  for (size_t at = 0; at < ranges.size(); at += 2) {
    if (character >= ranges[at] && character <= ranges[at + 1]) return !outside;
  }
  return outside;
}

// Goes back only to the last "%": whatever an earlier one could take, the last one can take too.
bool LikePattern::Matches(std::u16string_view text) const {
  const std::u16string folded = text::FoldCase(text);
  size_t at = 0, item = 0;
  size_t after_any = 0, retry_at = 0;
  while (at < folded.size()) {
    if (item < items_.size() && items_[item].any_text) {
      after_any = ++item;
      retry_at = at;
    } else if (item < items_.size() && items_[item].Matches(folded[at])) {
      ++item;
      ++at;
    } else if (after_any > 0) {
      // Tries again one character further on. For "%ab" and "aab", the "b" fails at the second
      // "a"; the retry starts there and succeeds.
      item = after_any;
      at = ++retry_at;
    } else {
      return false;
    }
  }
  while (item < items_.size() && items_[item].any_text) ++item;
  return item == items_.size();
}

std::optional<std::u16string> LikePattern::OnlyText() const {
  std::u16string text;
  for (const Item& item : items_) {
    if (!item.IsOneCharacter()) return std::nullopt;
    text += item.ranges[0];
  }
  return text;
}

std::string LikePattern::AsExpression() const {
  std::string expression = "^";
  for (auto item = items_.begin(); item != items_.end(); ++item) {
    const auto is_half = [&](auto at) {
      return at != items_.end() && at->IsOneCharacter() && IsSurrogate(at->ranges[0]);
    };
    if (is_half(item) && is_half(item + 1)) {
      // Both halves of a pair are one character to the expression: D83D and DE00 become
      // \U0001F600. The high half must be read first, since reading the low one moves the
      // iterator.
      const DWORD high = item->ranges[0] & 0x3FF, low = (++item)->ranges[0] & 0x3FF;
      expression += text::Format("\\U%08X", 0x10000 + (high << 10 | low));
    } else {
      expression += item->AsExpression();
    }
  }
  return expression + "$";
}

std::string LikePattern::Item::AsExpression() const {
  if (any_text) return ".*";
  std::set<DWORD> members;
  for (size_t at = 0; at < ranges.size(); at += 2) {
    for (DWORD unit = ranges[at]; unit <= ranges[at + 1]; ++unit) members.insert(unit);
  }
  for (const auto& [unit, folded] : OtherForms()) {
    // For an outside item the members are the characters to exclude, so a form that matches has to
    // leave the set; otherwise it has to join.
    if (Matches(folded) == outside) {
      members.erase(unit);
    } else {
      members.insert(unit);
    }
  }
  if (members.empty()) return outside ? "." : "(?!.).";

  std::string set = outside ? "[^" : "[";
  for (const DWORD unit : members) {
    // Each run of neighbours is written as one range, and a single character as a range from
    // itself to itself.
    if (!members.contains(unit - 1)) set += text::Format("\\u%04X-", unit);
    if (!members.contains(unit + 1)) set += text::Format("\\u%04X", unit);
  }
  return set + "]";
}

}  // namespace ado
