// Statements in the suite's dialect, as SQLite takes them.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace ado {

// The one step of translation. `source` is a statement or the name of a table, which stands for all its rows.
std::string ToSqlite(std::u16string_view source);

// A name as SQL writes it, whatever characters it has.
PLATFORM_API std::string Quote(std::string_view name);

// A query with the id of each row as one more column at the end; "" for anything but a plain query.
std::string WithRowId(std::string_view query);

}  // namespace ado
