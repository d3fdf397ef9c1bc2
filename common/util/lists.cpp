#include "common/util/lists.h"

#include <algorithm>

#include "common/util/text.h"

namespace util {
namespace {

bool IsQuote(char16_t c) {
  return c == '"' || c == '\'';
}

// What stands between the quotes at the start of the text, or before the first character that `ends` names.
template <class Ends>
std::u16string_view TakeValue(std::u16string_view text, Ends ends) {
  if (!text.empty() && IsQuote(text.front())) return text.substr(1, text.find(text.front(), 1) - 1);
  return text.substr(0, std::ranges::find_if(text, ends) - text.begin());
}

// The place behind the switch, or npos. `rest` is what must follow the name.
size_t FindSwitch(std::u16string_view text, const TextArg& name, const TextArg& rest, bool ignore_case) {
  for (const char16_t mark : {u'-', u'/'}) {
    const std::u16string pattern = mark + name.Wide() + rest.Wide();
    for (size_t at = 0;; ++at) {
      at = ignore_case ? text::FindNoCase(text, pattern, at) : text.find(pattern, at);
      if (at == text.npos) break;
      if (at == 0 || text::IsSpace(text[at - 1])) return at + pattern.size();
    }
  }
  return text.npos;
}

}  // namespace

int HlpGetToken(const TextArg& text, size_t index, char16_t separator, TextOut item) {
  const std::u16string wide = text.Wide();
  size_t start = wide.empty() ? wide.npos : 0;
  for (; index > 0 && start != wide.npos; --index) {
    const size_t end = wide.find(separator, start);
    start = end == wide.npos ? end : end + 1;
  }
  const bool found = start != wide.npos;
  item.Set(found ? std::u16string_view(wide).substr(start, wide.find(separator, start) - start) : u"");
  return found;
}

int HlpGetListItem(const TextArg& list, size_t number, TextOut item) {
  const std::u16string wide = list.Wide();
  std::u16string_view rest = wide;
  while (!rest.empty() && number > 0) {
    rest.remove_prefix(std::min(rest.find_first_not_of(u' '), rest.size()));
    const std::u16string_view value = TakeValue(rest, [](char16_t c) { return c == ','; });
    if (--number == 0) {
      item.Set(value);
      return 1;
    }
    const size_t comma = rest.find(u',', value.data() + value.size() - rest.data());
    rest = comma == rest.npos ? std::u16string_view() : rest.substr(comma + 1);
  }
  return 0;
}

int HlpMatchWildcard(const TextArg& text, const TextArg& pattern) {
  return std::ranges::equal(text.Wide(), pattern.Wide(), [](char16_t c, char16_t p) { return p == '?' || p == c; });
}

int HlpGetSwitch(const TextArg& text, const TextArg& name, TextOut value, bool ignore_case, const TextArg& separator) {
  const std::u16string wide = text.Wide();
  const size_t end = FindSwitch(wide, name, separator, ignore_case);
  if (end == wide.npos) return 0;
  value.Set(TakeValue(std::u16string_view(wide).substr(end), text::IsSpace<char16_t>));
  return 1;
}

int HlpGetSwitchNumber(const TextArg& text, const TextArg& name, DWORD& number, bool ignore_case,
                       const TextArg& separator) {
  std::u16string value;
  if (!HlpGetSwitch(text, name, &value, ignore_case, separator)) return 0;
  number = HlpToNumber(value);
  return 1;
}

int HlpHasSwitch(const TextArg& text, const TextArg& name, bool ignore_case) {
  return FindSwitch(text.Wide(), name, u"", ignore_case) != std::u16string::npos;
}

}  // namespace util
