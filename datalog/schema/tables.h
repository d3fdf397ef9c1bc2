// Creating and checking one table of the catalogue. Both succeed for a table that the kind of database doesn't have,
// and log a failure under the table's word, as in "CreateT_LOG_IN function failed.".
#pragma once

#include "datalog/schema/schema_connection.h"

namespace datalog {

bool CreateTable(const SchemaConnection& database, const Table& table);  // with its indexes and its trigger
bool CheckTable(const SchemaConnection& database, const Table& table);   // the names and types of its columns

}  // namespace datalog
