// How a server groups archived messages into conversations: those whose thread indexes begin alike get one thread id,
// and their thread is queued for the procedure Maintenance, which links replies to their parents.
#pragma once

#include <string_view>

#include "datalog/schema/schema_connection.h"

namespace datalog::archive {

constexpr std::u16string_view kMessageTable = u"arc";
constexpr std::u16string_view kThreadQueue = u"maintenance_threads";

// The thread id, as an expression over a column with the thread index.
std::string ThreadIdOf(std::string_view column);

// For all messages that arrive from now on, in the place of one that is there. A failure is logged.
bool CreateThreadTrigger(const SchemaConnection& database);

}  // namespace datalog::archive
