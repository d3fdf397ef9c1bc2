// Values and rows between SQLite's statements and ours.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "platform/ado/rows.h"
#include "platform/system/sqlite.h"

namespace ado {

// The type in which the values of a column are read and written. VT_EMPTY for a computed column and a declaration that
// says nothing about it: each value then has a type of its own.
VARTYPE TypeOfColumn(std::string_view declaration);
LONG IndicatorOfColumn(std::string_view declaration);  // its DATA_TYPE in a schema look-up

[[noreturn]] void Fail(sqlite3* database);  // with its last error
bool Step(sqlite3_stmt* statement);         // false at the end

void Bind(sqlite3_stmt* statement, int index, const VARIANT& value);
// One value for each name, in the order of their first appearance, and for each "?".
void BindParameters(sqlite3_stmt* statement, const std::vector<com::Variant>& values);

std::vector<Column> ColumnsOf(sqlite3_stmt* statement);
// A value of the statement's current row, kept as long as the rows.
Value Keep(sqlite3_stmt* statement, int column, Rows* rows);

}  // namespace ado
