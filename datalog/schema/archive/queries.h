// Stores the mail archive's named queries in its database, looks for them and drops them.
#pragma once

#include "datalog/schema/schema_connection.h"

namespace datalog::archive {

enum class Missing { kNone = 0, kSome = 1, kAll = 2 };

bool CreateArchiverQueries(const SchemaConnection& database);
Missing CheckArchiverQueries(const SchemaConnection& database);
bool DeleteArchiverQueries(const SchemaConnection& database);  // those that are there

}  // namespace datalog::archive
