// The addresses of links, as mails write them.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace net {

// Each %XX becomes one byte. A broken escape stays as it is; an escaped NUL ends the text.
PLATFORM_API std::string UnescapeUrl(std::string_view url);

// Views into the address; empty for what it does not name.
struct UrlParts {
  std::string_view user;
  std::string_view password;
  std::string_view host;  // without the port
};
// They stand behind "scheme://", in front of the first "/", "?" or "#".
PLATFORM_API UrlParts SplitUrl(std::string_view url);

}  // namespace net
