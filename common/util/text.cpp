#include "common/util/text.h"

#include <limits>

#include "platform/system/error.h"

namespace util {

int HlpCountChar(const TextArg& text, char16_t c) {
  return static_cast<int>(std::ranges::count(text.Wide(), c));
}

int HlpHasLetter(const TextArg& text) {
  return std::ranges::any_of(text.Wide(), text::IsLetter<char16_t>);
}

DWORD HlpToNumber(const TextArg& text) {
  constexpr ULONGLONG kMost = std::numeric_limits<DWORD>::max();
  ULONGLONG number = 0;
  for (const char16_t c : text.Wide()) {
    if (text::IsDigit(c)) number = std::min(number * 10 + (c - '0'), kMost);
  }
  return static_cast<DWORD>(number);
}

void HlpFormatTime(const text::DateTime& time, TextOut text) {
  text.Set(text::FormatTimeForUser(time));
}

void HlpFormatDate(const text::DateTime& date, TextOut text, bool long_form) {
  text.Set(text::FormatDateForUser(date, long_form));
}

void HlpFormatDateTime(const text::DateTime& date, TextOut text, bool long_form) {
  text.Set(text::FormatDateForUser(date, long_form) + u' ' + text::FormatTimeForUser(date));
}

int HlpFormatSystemError(DWORD error, TextOut text, const sys::Module* module) {
  std::u16string found;
  if (const auto own = module ? module->Text(error) : std::nullopt)
    found = text::FromUtf8(*own);
  else if (sys::HasErrorText(error))
    found = sys::ErrorText(error);
  HlpRemoveChars(found, u"\r\n");
  text.Set(found);
  return !found.empty();
}

}  // namespace util
