// A database on a PostgreSQL server.
#pragma once

#include "platform/ado/provider.h"

namespace ado::postgres {

std::unique_ptr<Provider> Connect(std::u16string_view connection_string, const Options& options);

}  // namespace ado::postgres
