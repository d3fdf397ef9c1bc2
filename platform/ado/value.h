// Values between a database's few kinds and VARIANTs.
#pragma once

#include <string_view>

#include "platform/com/variant.h"

namespace ado {

constexpr VARTYPE kBytesType = VT_ARRAY | VT_UI1;

// A value as the database has it. Text (in UTF-8) and bytes belong to somebody else. Of bytes that were left out there
// is only the size.
struct Value {
  enum Kind : BYTE { kNull, kInteger, kReal, kText, kBytes, kLeftOut };

  union {
    LONGLONG integer = 0;
    double real;
    const char* data;
  };
  ULONG size = 0;  // of the data
  Kind kind = kNull;

  std::string_view View() const { return {data, size}; }
};

// With the type VT_EMPTY each value has a type of its own.
com::Variant ToVariant(const Value& value, VARTYPE type);

// As a value for a column of that type; NULL stays NULL.
com::Variant ConvertTo(VARTYPE type, com::Variant value);

bool IsReal(VARTYPE type);

}  // namespace ado
