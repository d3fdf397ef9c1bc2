#include "platform/ado/value.h"

#include "platform/ado/ado.h"
#include "platform/com/error.h"
#include "platform/com/safearray.h"
#include "platform/system/sqlite.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace ado {
namespace {

constexpr VARTYPE kBytesType = VT_ARRAY | VT_UI1;

constexpr std::pair<std::string_view, VARTYPE> kDeclarations[] = {
    {"LONG", VT_I4},    {"INTEGER", VT_I4},    {"SHORT", VT_I2},      {"BYTE", VT_UI1},
    {"YESNO", VT_BOOL}, {"BIGINT", VT_I8},     {"DOUBLE", VT_R8},     {"CURRENCY", VT_CY},
    {"TEXT", VT_BSTR},  {"LONGTEXT", VT_BSTR}, {"DATETIME", VT_DATE}, {"LONGBINARY", kBytesType},
};

bool FitsLong(LONGLONG number) {
  return number == LONG(number);
}

bool IsReal(VARTYPE type) {
  return type == VT_R4 || type == VT_R8 || type == VT_CY || type == VT_DATE || type == VT_DECIMAL;
}

}  // namespace

VARTYPE TypeOfColumn(std::string_view declaration) {
  const std::string_view name = text::Trim(declaration.substr(0, declaration.find('(')));
  for (const auto& [declared, type] : kDeclarations) {
    if (text::EqualNoCaseAscii(name, declared)) return type;
  }
  return VT_EMPTY;
}

com::Variant ToVariant(const Value& value, VARTYPE type) {
  com::Variant stored;
  switch (value.kind) {
    case Value::kNull:
      stored.vt = VT_NULL;
      return stored;
    case Value::kInteger:
      if ((type == VT_I4 || type == VT_EMPTY) && FitsLong(value.integer)) return com::Variant(LONG(value.integer));
      if (type == VT_EMPTY) return com::Variant(double(value.integer));
      stored.vt = VT_I8;
      stored.llVal = value.integer;
      break;
    case Value::kReal:
      stored = com::Variant(value.real);
      break;
    case Value::kText:
      if (type == kBytesType) return com::BytesToVariant(value.View());
      stored = com::Variant(text::FromUtf8(value.View()));
      break;
    case Value::kBytes:
      stored = com::BytesToVariant(value.View());
      break;
  }
  return ConvertTo(type, std::move(stored));
}

com::Variant ConvertTo(VARTYPE type, com::Variant value) {
  if (type == VT_EMPTY || value.vt == type || value.vt == VT_NULL) return value;
  const HRESULT result = VariantChangeType(&value, &value, 0, type);
  if (FAILED(result)) throw _com_error(result, u"The value has no form in the type of its column.");
  return value;
}

void Bind(sqlite3_stmt* statement, int index, const VARIANT& value) {
  int result;
  if (value.vt == VT_NULL || value.vt == VT_EMPTY) {
    result = sqlite3_bind_null(statement, index);
  } else if (value.vt == VT_BSTR) {
    const std::string text = text::ToUtf8(com::View(value.bstrVal));
    result = sqlite3_bind_text64(statement, index, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
  } else if (value.vt == kBytesType) {
    const std::string bytes = com::BytesOf(value);
    result = sqlite3_bind_blob64(statement, index, bytes.data(), bytes.size(), SQLITE_TRANSIENT);
  } else if (IsReal(value.vt)) {
    result = sqlite3_bind_double(statement, index, com::Variant(value).As(VT_R8).dblVal);
  } else {
    result = sqlite3_bind_int64(statement, index, com::Variant(value).As(VT_I8).llVal);
  }
  if (result != SQLITE_OK) throw sqlite::Error(sqlite3_db_handle(statement));
}

void BindParameters(sqlite3_stmt* statement, const std::vector<com::Variant>& values) {
  std::vector<std::string> names;
  for (int i = 1; i <= sqlite3_bind_parameter_count(statement); ++i) {
    const std::string name = text::ToLowerAscii(text::View(sqlite3_bind_parameter_name(statement, i)));
    auto known = name.empty() ? names.end() : std::find(names.begin(), names.end(), name);
    if (known == names.end()) known = names.insert(known, name);
    const size_t value = known - names.begin();
    if (value < values.size()) Bind(statement, i, values[value]);
  }
  if (names.size() != values.size()) {
    throw _com_error(kInvalidArgument, u"The number of values is not that of the statement's parameters.");
  }
}

}  // namespace ado
