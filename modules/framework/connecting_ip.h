// The server from which a message came to the organisation.
#pragma once

#include <string>

#include "platform/com/interfaces.h"

namespace framework {

// Its address by the Received lines, or else that of the connection. Without either it throws an HResultException.
std::u16string ExtractConnectingIPW(IPropertyBag* bag);

}  // namespace framework
