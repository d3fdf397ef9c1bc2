#include "modules/hdrcheck/suspicious_url.h"

#include "platform/net/url.h"
#include "platform/text/compare.h"

namespace hdrcheck {

bool IsSuspiciousUrl(std::string_view link) {
  constexpr size_t kLongestUrl = 2084;
  std::string url = net::UnescapeUrl(text::ToLowerAscii(link.substr(0, kLongestUrl)));
  if (!url.starts_with("http:/")) url.insert(0, "http://");
  const net::UrlParts parts = net::SplitUrl(url);
  const bool is_number = std::all_of(parts.host.begin(), parts.host.end(), text::IsDigit<char>);  // or no host at all
  return !parts.user.empty() || !parts.password.empty() || is_number;
}

}  // namespace hdrcheck
