// The addresses of links, as mails write them.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace net {

// Each %XX becomes one byte. A broken escape stays as it is; an escaped NUL ends the text.
PLATFORM_API std::string UnescapeUrl(std::string_view url);
PLATFORM_API std::u16string UnescapeUrl(std::u16string_view url);  // one unit

// Views into the address; empty for what it does not name.
template <class Char>
struct BasicUrlParts {
  std::basic_string_view<Char> user;
  std::basic_string_view<Char> password;
  std::basic_string_view<Char> host;  // without the port
};
using UrlParts = BasicUrlParts<char>;

// They stand behind "scheme://", in front of the first "/", "?" or "#".
PLATFORM_API UrlParts SplitUrl(std::string_view url);
PLATFORM_API BasicUrlParts<char16_t> SplitUrl(std::u16string_view url);

}  // namespace net
