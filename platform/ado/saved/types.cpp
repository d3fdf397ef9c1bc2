/*
 * Converts between the texts of a saved recordset and the values of rows, using a table that pairs
 * variant types with type names. Reading finds a column's type by name and sends each text through
 * Parse; writing finds it by variant type and sends each value through Spell. Texts and bytes are
 * copied into the given Rows, so the values that Parse and Keep return must not outlive it.
 */
#include "platform/ado/saved/types.h"

#include <charconv>

#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/date.h"
#include "platform/text/format.h"

namespace ado::saved {
namespace {

// The first that fits is taken.
constexpr Type kTypes[] = {
    {VT_BSTR, "string", 255}, {VT_I4, "int", 4},   {VT_I4, "i4", 4},          {VT_I2, "i2", 2},
    {VT_BOOL, "boolean", 2},  {VT_R8, "float", 8}, {VT_DATE, "dateTime", 16},
};

// The order of the table matters: VT_I4 finds "int", while "i4" is found only by name. What is
// unknown gets the first entry, so "string" has to stay there.
template <class Condition>
const Type& FindType(Condition condition) {
  const Type* const found = std::find_if(std::begin(kTypes), std::end(kTypes), condition);
  return found == std::end(kTypes) ? kTypes[0] : *found;
}

template <class Number>
std::optional<Number> NumberOf(std::string_view text) {
  Number number;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
  // from_chars stops at the first character that doesn't fit, so without the check of `end` "12a"
  // would pass as 12.
  return error == std::errc() && end == text.end() ? std::optional(number) : std::nullopt;
}

// VARIANT_TRUE is -1, so "1" is kept as -1.
std::optional<LONGLONG> FlagOf(std::string_view text) {
  if (text == "1" || text == "-1" || text::EqualNoCaseAscii(text, "true")) return VARIANT_TRUE;
  if (text == "0" || text::EqualNoCaseAscii(text, "false")) return VARIANT_FALSE;
  return std::nullopt;
}

// "2004-05-06T07:08:09.5" is parsed as "2004-05-06 07:08:09".
std::optional<double> DateOf(std::string_view text) {
  std::u16string date = text::FromUtf8(text.substr(0, text.find('.')));  // without a fraction of a second
  std::replace(date.begin(), date.end(), u'T', u' ');
  return text::ParseDate(date);
}

}  // namespace

const Type& TypeNamed(std::string_view name) {
  return FindType([&](const Type& known) { return known.name == name; });
}

const Type& TypeFor(VARTYPE type) {
  return FindType([&](const Type& known) { return known.type == type; });
}

Value Parse(std::string_view text, VARTYPE type, Rows* rows) {
  // Text keeps its outer blanks; for the other types " 42 " is read as 42.
  if (type == VT_BSTR) return rows->Keep(Value::kText, text);
  const std::string_view bare = text::Trim(text);
  if (IsReal(type)) {
    const std::optional<double> real = type == VT_DATE ? DateOf(bare) : NumberOf<double>(bare);
    if (real) return {.real = *real, .kind = Value::kReal};
  } else if (const std::optional<LONGLONG> integer = type == VT_BOOL ? FlagOf(bare) : NumberOf<LONGLONG>(bare)) {
    return {.integer = *integer, .kind = Value::kInteger};
  }
  // Keeps the untrimmed text, so that Spell can write it back unchanged.
  return rows->Keep(Value::kBytes, text);
}

// A database may hold any kind of value in any column. What does not fit is written as it is.
std::string Spell(const Value& value, VARTYPE type) {
  if (value.kind == Value::kInteger && type == VT_BOOL) return value.integer ? "True" : "False";
  if (value.kind != Value::kInteger && value.kind != Value::kReal) return std::string(value.View());
  // A whole number in a date column counts as days: 2 is written as 1900-01-01T00:00:00.
  if (type == VT_DATE) {
    const text::DateTime date = text::FromOleDate(value.kind == Value::kReal ? value.real : double(value.integer));
    return text::Format("%04d-%02d-%02dT%02d:%02d:%02d", date.year, date.month, date.day, date.hour, date.minute,
                        date.second);
  }
  if (value.kind == Value::kInteger) return std::to_string(value.integer);
  char digits[32];
  // Without a precision to_chars writes the shortest form that reads back as the same double, at
  // most 24 characters, so 32 are enough.
  return {digits, std::to_chars(std::begin(digits), std::end(digits), value.real).ptr};
}

Value Keep(const com::Variant& value, Rows* rows) {
  if (value.vt == VT_NULL) return {};
  if (value.vt == VT_BSTR) return rows->Keep(Value::kText, text::ToUtf8(com::View(value.bstrVal)));
  // Stored as a double whatever the real type, which is the form Parse gives them too.
  if (IsReal(value.vt)) return {.real = value.As(VT_R8).dblVal, .kind = Value::kReal};
  return {.integer = value.Number(), .kind = Value::kInteger};
}

}  // namespace ado::saved
