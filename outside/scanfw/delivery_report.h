// The report that tells a sender that the mail was not delivered.
#pragma once

#include "outside/scanfw/request.h"

namespace scanfw {

// A whole mail, without an envelope. `header` is that of the mail it reports on.
std::string MakeDeliveryReport(const Request& request, std::string_view header);

}  // namespace scanfw
