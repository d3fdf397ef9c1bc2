// Brings the mail archive's database from an earlier version of its schema to the latest. Each step is one transaction
// with its version, so an upgrade that was cut off goes on where it stopped.
#pragma once

#include "datalog/schema/schema_connection.h"

namespace datalog::archive {

// Stops at the first step that fails, which is logged.
bool Upgrade(const SchemaConnection& database, const Group& group, LONG stored_version);

}  // namespace datalog::archive
