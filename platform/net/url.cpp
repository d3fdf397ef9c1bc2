/*
 * Takes links apart and resolves their escapes, with one template each for bytes and for UTF-16.
 * Split returns views into the caller's text, which must outlive them, and leaves escapes alone.
 * So split first and unescape the parts, or an escaped "@" or "/" would cut in the wrong place.
 */
#include "platform/net/url.h"

#include "platform/text/compare.h"
#include "platform/text/hex.h"

namespace net {
namespace {

template <class Char>
using View = std::basic_string_view<Char>;

template <class Char>
std::basic_string<Char> Unescape(View<Char> url) {
  std::basic_string<Char> text;
  text.reserve(url.size());
  while (!url.empty()) {
    if (url.size() > 2 && url[0] == '%' && text::HexDigit(url[1]) >= 0 && text::HexDigit(url[2]) >= 0) {
      const int value = text::HexDigit(url[1]) << 4 | text::HexDigit(url[2]);
      if (value == 0) break;
      text += Char(value);
      url.remove_prefix(3);
    } else {
      text += url[0];
      url.remove_prefix(1);
    }
  }
  return text;
}

template <class Char>
BasicUrlParts<Char> Split(View<Char> url) {
  static constexpr Char kBehindScheme[] = {':', '/', '/', 0};
  static constexpr Char kBehindHost[] = {'/', '?', '#', 0};
  BasicUrlParts<Char> parts;
  const size_t scheme = url.find(kBehindScheme);
  if (scheme == url.npos || url.find_first_of(kBehindHost) <= scheme) return parts;
  url.remove_prefix(scheme + View<Char>(kBehindScheme).size());
  parts.host = url.substr(0, url.find_first_of(kBehindHost));
  if (const size_t at = parts.host.rfind('@'); at != parts.host.npos) {
    const View<Char> account = parts.host.substr(0, at);
    parts.user = account.substr(0, account.find(':'));
    // Without a colon the user is the whole account, and substr would throw for a start one behind
    // its end.
    parts.password = account.substr(std::min(parts.user.size() + 1, account.size()));
    parts.host.remove_prefix(at + 1);
  }
  const size_t bracket = parts.host.starts_with('[') ? parts.host.find(']') : parts.host.npos;
  // In "[2001:db8::1]:443" the search starts at "]", so only the port's colon counts.
  parts.host = parts.host.substr(0, parts.host.find(':', bracket == parts.host.npos ? 0 : bracket));
  return parts;
}

}  // namespace

std::string UnescapeUrl(std::string_view url) {
  return Unescape(url);
}

std::u16string UnescapeUrl(std::u16string_view url) {
  return Unescape(url);
}

UrlParts SplitUrl(std::string_view url) {
  return Split(url);
}

BasicUrlParts<char16_t> SplitUrl(std::u16string_view url) {
  return Split(url);
}

}  // namespace net
