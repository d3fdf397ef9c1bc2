// What the service looks up in config.mdb. The debug log tells why a look-up has failed.
#pragma once

#include <optional>
#include <string>

#include "platform/ado/ado.h"

namespace pullsvc {

// A table or a statement. A failure is raised as a _com_error.
com::Ptr<_Recordset> OpenConfigRecords(std::u16string_view source);

// Empty when there is none; nothing after a failure.
std::optional<std::string> GetQLAdministrator();
std::optional<LONG> GetExchangeMode();

}  // namespace pullsvc
