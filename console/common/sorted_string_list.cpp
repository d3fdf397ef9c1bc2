/*
 * Sets up a list of texts by giving the general List a key, an order and rules for new rows. The
 * key and the order both go through Upper, so texts that differ only in the case of A to Z have
 * one key and compare as equal.
 */
#include "console/common/sorted_string_list.h"

namespace console {
namespace {

char16_t Upper(char16_t c) {
  return c >= u'a' && c <= u'z' ? char16_t(c - (u'a' - u'A')) : c;
}

std::u16string KeyOfText(std::u16string text) {
  std::ranges::transform(text, text.begin(), Upper);
  return text;
}

int CompareTexts(const std::u16string& a, const std::u16string& b, int) {
  const auto [in_a, in_b] = std::ranges::mismatch(a, b, {}, Upper, Upper);
  // A text that has ended counts as -1, so "AB" comes before "abc": -1 - 67 is negative.
  return (in_a == a.end() ? -1 : Upper(*in_a)) - (in_b == b.end() ? -1 : Upper(*in_b));
}

ui::ListRules RulesOf(SortedStringList::Mode mode) {
  if (mode == SortedStringList::Mode::kUnsorted) return {.new_row = ui::Place::kLastUntilSorted};
  // The rows are in ascending order already, so the first click turns them round.
  return {.first_click = ui::Direction::kDescending, .new_row = ui::Place::kInOrder};
}

}  // namespace

SortedStringList::SortedStringList(ui::Dialog& dialog, int id, Mode mode)
    : List(dialog, id,
           {.text = [](const std::u16string& text, int) { return text; },
            .key = KeyOfText,
            .rules = RulesOf(mode),
            .compare = CompareTexts}) {}

bool SortedStringList::Replace(size_t position, std::u16string text) {
  return !Contains(text) && List::Replace(position, std::move(text));
}

size_t SortedStringList::Append(std::vector<std::u16string> texts) {
  std::erase(texts, u"");
  return AddAll(std::move(texts));
}

}  // namespace console
