#include "platform/ado/like_pattern.h"

#include "platform/text/compare.h"

namespace ado {

LikePattern::LikePattern(std::u16string_view pattern) {
  const std::u16string folded = text::FoldCase(pattern);
  for (size_t at = 0; at < folded.size(); ++at) {
    const char16_t character = folded[at];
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
      item = after_any;
      at = ++retry_at;
    } else {
      return false;
    }
  }
  while (item < items_.size() && items_[item].any_text) ++item;
  return item == items_.size();
}

}  // namespace ado
