/*
 * Turns an address as a page writes it into the one that a program goes to. Followed is the way in
 * for a link: Completed puts the base in front of what lacks a scheme or host, and AsFollowed then
 * settles slashes, account and host. A link that takes its host from the base skips that second
 * step, since the base has been through AsFollowed already.
 */
#include "outside/htmlreader/followed_address.h"

#include <algorithm>

#include "platform/net/url.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"

namespace html {
namespace {

// Whoever follows an address passes over these characters of its host.
std::u16string HostAsMeant(std::u16string_view written) {
  static constexpr std::u16string_view kWithoutWidth = u"\u00AD\u034F\u200B\u2060\u2064\uFEFF";
  std::u16string host = written.find(u'%') == written.npos ? std::u16string(written) : net::UnescapeUrl(written);
  std::erase_if(host, [](char16_t c) {
    return c >= 0x80 && (kWithoutWidth.find(c) != kWithoutWidth.npos || (c >= 0xFE00 && c <= 0xFE0F));
  });
  return host;
}

bool IsSlash(std::u16string_view text, size_t at) {
  return text.size() > at && (text[at] == '/' || text[at] == '\\');
}

// A colon counts only in front of the first slash, "?" or "#", so "a/b:c" has no scheme. Without a
// colon, find gives npos, which is less than nothing else.
bool HasScheme(std::u16string_view address) {
  return address.find(u':') < address.find_first_of(u"/\\?#");
}

}  // namespace

// Programs take "\" for "/" there, any number of both behind the scheme, and every form of a letter or dot in the host.
std::u16string AsFollowed(std::u16string_view address) {
  constexpr std::u16string_view kSchemes[] = {u"http", u"https", u"ftp", u"ftps"};
  const std::u16string_view scheme = address.substr(0, address.find(u':'));
  const auto is_it = [&](std::u16string_view known) { return text::EqualNoCaseAscii(scheme, known); };
  if (scheme.size() == address.size() || std::ranges::none_of(kSchemes, is_it)) return {};
  address.remove_prefix(scheme.size() + 1);
  address.remove_prefix(std::min(address.find_first_not_of(u"/\\"), address.size()));
  const std::u16string_view authority = address.substr(0, address.find_first_of(u"/\\?#"));
  // The last "@" counts, so "a@b@host" has the account "a@b@". Without one, npos + 1 is 0 and the
  // account is empty.
  const size_t host = authority.rfind(u'@') + 1;
  std::u16string account(authority.substr(0, host));
  std::ranges::replace_if(
      account,
      [](char16_t c) {
        return !text::IsLetter(c) && !text::IsDigit(c) && kAccountSigns.find(char(c)) == kAccountSigns.npos;
      },
      u'_');
  std::u16string rest(address.substr(authority.size()));
  if (rest.starts_with(u'\\')) rest[0] = u'/';
  const size_t port = std::min(authority.rfind(u':'), authority.size());
  // A colon in front of the host belongs to the account, as in "user:pw@host", and those in
  // "[::1]" belong to the host; but "[::1]:80" has a port.
  const size_t end = port < host || authority.ends_with(u']') ? authority.size() : port;
  const text::Domain name(HostAsMeant(authority.substr(host, end - host)));
  if (name.empty()) return {};
  return std::u16string(scheme).append(u"://").append(account).append(name.text()).append(authority.substr(end)) + rest;
}

std::u16string Completed(std::u16string_view address, std::u16string_view base) {
  if (HasScheme(address)) return std::u16string(address);
  if (IsSlash(address, 0) && IsSlash(address, 1))
    return std::u16string(base.empty() ? u"http" : base.substr(0, base.find(u':'))).append(u":").append(address);
  if (base.empty()) return {};

  base = base.substr(0, base.find_first_of(u"?#"));
  const size_t host = base.find(u"//") + 2, root = std::min(base.find(u'/', host), base.size());
  if (IsSlash(address, 0)) return std::u16string(base.substr(0, root)).append(address);
  if (address.starts_with(u'?') || address.starts_with(u'#')) return std::u16string(base).append(address);
  base = base.substr(0, std::max(root, base.rfind(u'/')));
  while (true) {
    if (address.starts_with(u"../")) {
      base = base.substr(0, std::max(root, base.rfind(u'/')));
      address.remove_prefix(3);
    } else if (address.starts_with(u"./")) {
      address.remove_prefix(2);
    } else {
      return std::u16string(base).append(u"/").append(address);
    }
  }
}

std::u16string Followed(std::u16string_view address, std::u16string_view base) {
  const bool has_host = HasScheme(address) || (IsSlash(address, 0) && IsSlash(address, 1));
  const std::u16string whole = Completed(address, base);
  return has_host ? AsFollowed(whole) : whole;
}

}  // namespace html
