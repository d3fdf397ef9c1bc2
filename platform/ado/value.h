// Values between SQLite's five kinds and VARIANTs.
#pragma once

#include <string_view>
#include <vector>

#include "platform/com/variant.h"

struct sqlite3_stmt;

namespace ado {

// A value as the database has it. Text (in UTF-8) and bytes belong to somebody else.
struct Value {
  enum Kind : BYTE { kNull, kInteger, kReal, kText, kBytes };

  union {
    LONGLONG integer = 0;
    double real;
    const char* data;
  };
  ULONG size = 0;  // of the data
  Kind kind = kNull;

  std::string_view View() const { return {data, size}; }
};

// The type in which the values of a column are read and written. VT_EMPTY for a computed column and a declaration that
// says nothing about it: each value then has a type of its own.
VARTYPE TypeOfColumn(std::string_view declaration);

com::Variant ToVariant(const Value& value, VARTYPE type);

// As a value for a column of that type; NULL stays NULL.
com::Variant ConvertTo(VARTYPE type, com::Variant value);

void Bind(sqlite3_stmt* statement, int index, const VARIANT& value);

// One value for each name, in the order of their first appearance, and for each "?".
void BindParameters(sqlite3_stmt* statement, const std::vector<com::Variant>& values);

}  // namespace ado
