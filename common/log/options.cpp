/*
 * Pairs the names of an option list with the values passed beside it, and answers typed questions
 * about them. The constructor cleans the list once and files names and values by position. The
 * getters go through Find, which compares exactly, and check a value's kind before they read it.
 */
#include "common/log/options.h"

#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace logging {
namespace {

constexpr size_t kLongestText = 512;

std::string Clean(std::string_view list) {
  std::string cleaned;
  for (const char c : list) {
    const char lower = text::ToLowerAscii(c);
    // Anything else is dropped, so "%CSV Log_Path" becomes "%csvlogpath".
    if ((lower >= 'a' && lower <= 'z') || text::IsDigit(lower) || lower == '%' || lower == ';') cleaned += lower;
  }
  return cleaned;
}

}  // namespace

Options::Options(std::string_view list, text::Args values) {
  const std::string cleaned = Clean(list);
  size_t start = 0;
  // An unknown name is kept like the others: it takes its value too.
  for (const text::Arg& value : values) {
    // In "%a;%b" the first name ends at 2 and the next starts at 3; there no semicolon is found,
    // so the size, 5, is the end and the loop stops. Names without a value are left out.
    const size_t end = std::min(cleaned.find(';', start), cleaned.size());
    const std::string name = cleaned.substr(start, end - start);
    if (name == "%stop") return;
    options_.emplace_back(name, value);
    if (end == cleaned.size()) return;
    start = end + 1;
  }
}

const text::Arg* Options::Find(std::string_view name) const {
  for (const auto& [option, value] : options_) {
    // Of a name given twice, the first one counts.
    if (option == name) return &value;
  }
  return nullptr;
}

std::optional<DWORD> Options::Number(std::string_view name, DWORD missing) const {
  const text::Arg* value = Find(name);
  if (!value) return missing;
  if (value->kind() != text::Arg::Kind::kNumber) return std::nullopt;
  return DWORD(value->number());
}

const void* Options::Pointer(std::string_view name) const {
  const text::Arg* value = Find(name);
  return value && value->kind() == text::Arg::Kind::kPointer ? value->pointer() : nullptr;
}

std::optional<std::u16string> Options::Text(std::string_view name) const {
  const text::Arg* value = Find(name);
  if (!value || value->is_null()) return std::nullopt;
  std::u16string result;
  if (value->kind() == text::Arg::Kind::kNarrow) {
    result = text::FromAnsi(value->narrow());
  } else if (value->kind() == text::Arg::Kind::kWide) {
    result = value->wide();
  } else {
    return std::nullopt;
  }
  // Counted in UTF-16 units after the conversion: 512 still pass, 513 do not.
  if (result.size() > kLongestText) return std::nullopt;
  return result;
}

}  // namespace logging
