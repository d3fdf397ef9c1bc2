// The line about a mail that an administrator finds in a CSV file: date, time, sender, recipients, subject, module,
// block report and action.
#pragma once

#include "outside/scanfw/request.h"

namespace scanfw {

std::string MakeCsvRecord(const Request& request);

}  // namespace scanfw
