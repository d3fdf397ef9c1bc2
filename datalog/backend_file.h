// A logging database that is a file: finding it and making it. `stored_path` may stand in quotes.
#pragma once

#include <string>
#include <string_view>

#include "datalog/log_context.h"

namespace datalog {

std::string BackendFilePath(std::u16string_view stored_path);

// A missing one is logged.
bool BackendFileExists(const CDatalogLogContext& log, LONG database_id, std::u16string_view stored_path);

// An empty database, with the folders that it needs. A failure is logged.
bool CreateBackendFile(const CDatalogLogContext& log, std::u16string_view stored_path);

}  // namespace datalog
