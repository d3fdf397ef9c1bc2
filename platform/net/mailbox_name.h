// The names of mailboxes, as IMAP servers speak and keep them.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace net {

// Modified UTF-7 (RFC 3501, 5.1.3).
PLATFORM_API std::string EncodeMailboxName(std::u16string_view name);
PLATFORM_API bool IsMailboxName(std::string_view text);  // as that makes them

}  // namespace net
