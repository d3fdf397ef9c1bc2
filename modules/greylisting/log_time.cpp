/*
 * Writes moments as text of a fixed width, reads them back, and tells their age in minutes.
 * Reading checks the length and the form first, so that the numbers can be cut out at fixed
 * places, and leaves the calendar to the conversion into a FileTime.
 */
#include "modules/greylisting/log_time.h"

#include "platform/system/clock.h"
#include "platform/text/compare.h"
#include "platform/text/format.h"

namespace greylisting {
namespace {

// A letter stands for one digit; a space or a colon stands for itself.
constexpr std::u16string_view kForm = u"dd mm yyyy hh:mm:ss zzz";
constexpr text::FileTime kMinute = 600'000'000;

// The number that stands in these places, of which each has to be a digit.
int NumberAt(std::u16string_view text, size_t begin, size_t size) {
  int number = 0;
  // "2011" gives 2, 20, 201 and 2011 in turn.
  for (const char16_t digit : text.substr(begin, size)) number = number * 10 + (digit - u'0');
  return number;
}

}  // namespace

std::u16string FormatLogTime(text::FileTime utc) {
  const text::DateTime time = text::FromFileTime(utc);
  return text::Format(u"%02hu %02hu %04hu %02hu:%02hu:%02hu %03hu", time.day, time.month, time.year, time.hour,
                      time.minute, time.second, time.millisecond);
}

std::optional<text::FileTime> ParseLogTime(std::u16string_view text) {
  if (text.size() != kForm.size()) return std::nullopt;
  for (size_t i = 0; i < text.size(); ++i) {
    const bool is_digit = text::IsLetter(kForm[i]);
    if (is_digit ? !text::IsDigit(text[i]) : text[i] != kForm[i]) return std::nullopt;
  }
  return text::ToFileTime({.year = NumberAt(text, 6, 4),
                           .month = NumberAt(text, 3, 2),
                           .day = NumberAt(text, 0, 2),
                           .hour = NumberAt(text, 11, 2),
                           .minute = NumberAt(text, 14, 2),
                           .second = NumberAt(text, 17, 2),
                           .millisecond = NumberAt(text, 20, 3)});
}

ULONGLONG MinutesSince(text::FileTime utc) {
  // The subtraction is unsigned: a moment one tick ahead wraps round and gives about
  // 30,000,000,000 minutes.
  return (sys::Now() - utc) / kMinute;
}

}  // namespace greylisting
