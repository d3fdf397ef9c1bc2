// Whether the database server that is to have the records of verdicts and mail can be used. The library is
// records_server.
#pragma once

#include <string>

namespace datalog {

// Why not. Empty when it can, and while the records go into a file. Waits for the server.
std::string FaultOfRecordsServer();

}  // namespace datalog
