// Values between PostgreSQL's text forms and ours.
#pragma once

#include <postgresql/libpq-fe.h>

#include <memory>
#include <optional>
#include <string>

#include "platform/ado/rows.h"

namespace ado::postgres {

std::optional<std::string> ToText(const com::Variant& value);  // nothing for NULL

// `table` is where the columns are stored, for rows to which records will be appended.
std::unique_ptr<Rows> RowsOf(const PGresult* result, const std::string& table);

}  // namespace ado::postgres
