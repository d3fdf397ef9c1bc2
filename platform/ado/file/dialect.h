// Statements in the suite's dialect, as SQLite takes them.
#pragma once

#include <string>
#include <string_view>

#include "platform/ado/sql_text.h"

namespace ado {

// The name of a table stands for all its rows.
std::string ToSqlite(SqlText sql);

// A query with the id of each row as one more column at the end; "" for anything but a plain query. `columns`, where
// they are given, take the place of the query's own.
std::string WithRowId(std::string_view query, std::string_view columns = {});

}  // namespace ado
