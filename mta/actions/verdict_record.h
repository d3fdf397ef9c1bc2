// The record of a module's verdict in the data log.
#pragma once

#include "mta/imta_context.h"
#include "mta/message_info.h"
#include "platform/com/interfaces.h"

// The module has written its number and its reasons into the message's property holder. `details` says where the mail
// went to. May raise a _com_error.
HRESULT LogToDatalog(const OperationLog& log, const VARIANT* channels, IPropertyBag* message, const CIMessageInfo& info,
                     DWORD actions, const std::u16string& details);
