#include "update/frame/rows.h"

#include "update/frame/failure.h"

namespace update {
namespace {

[[noreturn]] void FailAtField(const char16_t* column, const char* what, HRESULT result) {
  if (what) Fail("Failed to get %s field: %#x", what, result);
  Fail("Failed to get field: %S: %#x", column, result);
}

// The result is 0 when only the type is wrong.
[[noreturn]] void FailAtValue(const char16_t* column, const char* what, HRESULT result) {
  if (what) Fail("Failed to get %s value: %#x", what, result);
  Fail("Failed to get field: value %S: %#x", column, result);
}

com::Variant ValueOf(_Recordset& records, const char16_t* column, const char* what) {
  try {
    return records.Field(column).Value();
  } catch (const _com_error& error) {
    if (error.Error() == ado::kItemNotFound) FailAtField(column, what, error.Error());
    FailAtValue(column, what, error.Error());
  }
}

}  // namespace

Rows::Rows(_Connection& database, std::u16string_view query, const char* what) {
  try {
    records_ = database.Execute(query);
  } catch (const _com_error& error) {
    Fail("Failed to get %s: %#x", what, error.Error());
  }
}

com::Variant Rows::GetFieldValue(const char16_t* column, VARTYPE type, const char* what) const {
  com::Variant value = ValueOf(*records_, column, what);
  if (value.vt != type) FailAtValue(column, what, S_OK);
  return value;
}

std::u16string Rows::TextOrNull(const char16_t* column, const char* what) const {
  return ValueOf(*records_, column, what).vt == VT_NULL ? u"" : Text(column, what);
}

}  // namespace update
