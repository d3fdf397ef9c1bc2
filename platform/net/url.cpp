#include "platform/net/url.h"

#include <charconv>

namespace net {
namespace {

// The text in front of the first of these characters, or all of it.
std::string_view UpTo(std::string_view text, std::string_view ends) {
  return text.substr(0, text.find_first_of(ends));
}

}  // namespace

std::string UnescapeUrl(std::string_view url) {
  std::string text;
  text.reserve(url.size());
  while (!url.empty()) {
    BYTE byte = 0;
    const char* const digits = url.data() + 1;
    if (url.size() > 2 && url[0] == '%' && std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
      if (byte == 0) break;
      text += char(byte);
      url.remove_prefix(3);
    } else {
      text += url[0];
      url.remove_prefix(1);
    }
  }
  return text;
}

UrlParts SplitUrl(std::string_view url) {
  constexpr std::string_view kBehindScheme = "://";
  UrlParts parts;
  const size_t scheme = url.find(kBehindScheme);
  if (scheme == url.npos || UpTo(url, "/?#").size() <= scheme) return parts;
  parts.host = UpTo(url.substr(scheme + kBehindScheme.size()), "/?#");
  if (const size_t at = parts.host.rfind('@'); at != parts.host.npos) {
    const std::string_view account = parts.host.substr(0, at);
    parts.user = UpTo(account, ":");
    parts.password = account.substr(std::min(parts.user.size() + 1, account.size()));
    parts.host.remove_prefix(at + 1);
  }
  const size_t bracket = parts.host.starts_with('[') ? parts.host.find(']') : parts.host.npos;
  parts.host = parts.host.substr(0, parts.host.find(':', bracket == parts.host.npos ? 0 : bracket));
  return parts;
}

}  // namespace net
