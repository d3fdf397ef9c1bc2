// Reading a date, a time or both from text.
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/date.h"

namespace text {
namespace {

// Each step takes what it knows off the front of rest_ and notes it in fields_. A step that fails
// may have taken something already, so Read gives up then, and a reader serves for one text.
class DateReader {
 public:
  explicit DateReader(std::u16string_view text) : rest_(Trim(text)) {}

  std::optional<OleDate> Read() {
    if (rest_.empty()) return std::nullopt;
    // A time alone has its first colon at index 1 or 2, as in "9:05" and "12:30". Without a colon,
    // find returns npos, which is not below 3.
    const bool only_time = rest_.find(u':') < 3;
    if (!only_time && !(IsLetter(rest_.front()) ? ReadLongDate() : ReadShortDate())) return std::nullopt;
    // The text was trimmed at the start, so blanks behind a date mean that more follows, and that
    // has to be a time.
    const bool has_time = only_time || Blanks();
    if (has_time && !ReadTime()) return std::nullopt;
    return rest_.empty() ? ToOleDate(fields_) : std::nullopt;
  }

 private:
  bool Take(char16_t c) {
    if (rest_.empty() || rest_.front() != c) return false;
    rest_.remove_prefix(1);
    return true;
  }

  bool Blanks() {
    const size_t before = rest_.size();
    rest_ = Trim(rest_);
    return rest_.size() < before;
  }

  // One to four digits. Returns how many there were.
  size_t Number(int* number) {
    // A fifth digit stays in rest_, where the next step stumbles over it.
    size_t digits = 0;
    for (*number = 0; digits < 4 && digits < rest_.size() && IsDigit(rest_[digits]); ++digits) {
      *number = *number * 10 + (rest_[digits] - u'0');
    }
    rest_.remove_prefix(digits);
    return digits;
  }

  bool Word(std::string_view word) {
    if (!EqualNoCaseAscii(rest_.substr(0, word.size()), NarrowToWide(word))) return false;
    rest_.remove_prefix(word.size());
    return true;
  }

  bool Year() {
    const size_t digits = Number(&fields_.year);
    // 29 becomes 2029 and 30 becomes 1930.
    if (digits <= 2) fields_.year += fields_.year < 30 ? 2000 : 1900;
    return digits == 2 || digits == 4;
  }

  // 12/26/2026 or 2026-12-26.
  bool ReadShortDate() {
    // The first number is read just to count its digits: four mean that the year comes first. Then
    // rest_ is set back and the number is read again into its field.
    const std::u16string_view start = rest_;
    int first = 0;
    const bool year_first = Number(&first) == 4;
    const char16_t separator = year_first ? u'-' : u'/';
    rest_ = start;
    if (year_first && !(Year() && Take(separator))) return false;
    if (Number(&fields_.month) == 0 || !Take(separator) || Number(&fields_.day) == 0) return false;
    return year_first || (Take(separator) && Year());
  }

  // Saturday, December 26, 2026, with or without the day of the week.
  bool ReadLongDate() {
    for (int day = 0; day < 7; ++day) {
      if (!Word(DayName(day))) continue;
      if (!Take(u',') || !Blanks()) return false;
      break;
    }
    for (int month = 1; month <= 12 && fields_.month == 0; ++month) {
      if (Word(MonthName(month))) fields_.month = month;
    }
    return fields_.month != 0 && Blanks() && Number(&fields_.day) > 0 && Take(u',') && Blanks() && Year();
  }

  // 9:05, 9:05:00, 9:05:00 AM.
  bool ReadTime() {
    // Month 0 shows that no date was read. The time then belongs to day 0 of OLE dates, December
    // 30, 1899.
    if (fields_.month == 0) fields_ = FromOleDate(0);
    if (Number(&fields_.hour) == 0 || !Take(u':') || Number(&fields_.minute) == 0) return false;
    if (Take(u':') && Number(&fields_.second) == 0) return false;
    Blanks();
    const bool morning = Word("AM");
    if (!morning && !Word("PM")) return true;
    if (fields_.hour < 1 || fields_.hour > 12) return false;
    // 12 AM becomes 0, 12 PM stays 12, and 1 PM becomes 13.
    fields_.hour = fields_.hour % 12 + (morning ? 0 : 12);
    return true;
  }

  std::u16string_view rest_;
  DateTime fields_;
};

}  // namespace

std::optional<OleDate> ParseDate(std::u16string_view text) {
  return DateReader(text).Read();
}

}  // namespace text
