// Statements in the suite's dialect, as PostgreSQL takes them.
#pragma once

#include "platform/ado/postgres/link.h"
#include "platform/ado/provider.h"

namespace ado::postgres {

struct Statement {
  std::string text;  // "" when there is nothing to send
  Parameters parameters = {};
};

Statement ToPostgres(const Request& request);

}  // namespace ado::postgres
