// Whole links, as the anti-phishing checks judge them.
#include "modules/links/link_finder.h"
#include "modules/links/links.h"
#include "outside/htmlreader/html_reader.h"
#include "platform/net/url.h"

namespace links {
namespace {

constexpr char kEndOfAddress[] = R"(2[0-4]\d|25[0-5]|[01]?\d?\d)";
constexpr size_t kLongestUnescaped = 511;

std::u16string UnescapeUrl(std::u16string_view url) {
  // Keeps the "&" of each "&amp;" and drops the rest in a single pass: "a&amp;b" gives "a&b", and
  // "&amp;amp;" gives "&amp;".
  constexpr std::u16string_view kAmpersand = u"&amp;";
  std::u16string plain;
  std::u16string_view rest = url;
  for (size_t at; (at = rest.find(kAmpersand)) != rest.npos; rest.remove_prefix(at + kAmpersand.size())) {
    plain += rest.substr(0, at + 1);
  }
  plain = net::UnescapeUrl(plain.append(rest));
  // The length counts after unescaping. A longer result is dropped for the link as it was passed
  // in, "&amp;" included.
  return plain.size() <= kLongestUnescaped ? plain : std::u16string(url);
}

}  // namespace

std::vector<std::u16string> ExtractUrls(std::u16string_view page) {
  static const Expression kUrl(LinkPattern("(?:~/|/)?", kTopDomain + "|" + kEndOfAddress));
  std::u16string buffer;
  const std::u16string_view text = SearchedText(page, html::ReadLinks(page), &buffer);
  std::vector<std::u16string_view> found;
  FindLinks(kUrl, text, &found);
  std::vector<std::u16string> urls;
  for (const std::u16string_view url : found) {
    const LinkParts parts = SplitLink(url);
    const auto add = [&](const std::u16string& account) {
      urls.push_back(UnescapeUrl(std::u16string(parts.scheme).append(account).append(parts.host).append(parts.rest)));
    };
    add(u"");
    if (parts.account.empty()) continue;
    // An escaped "/" must not seem to end the host.
    std::u16string account = net::UnescapeUrl(parts.account.substr(0, parts.account.size() - 1));
    // "%" goes too, because `add` unescapes the whole link once more and could turn what is left
    // into a separator.
    std::ranges::replace_if(
        account, [](char16_t c) { return std::u16string_view(u"/?#%").find(c) != std::u16string_view::npos; }, u'_');
    add(account + u"@");
  }
  std::ranges::sort(urls);
  // Only neighbours are compared, which is why the links are sorted first.
  urls.erase(std::unique(urls.begin(), urls.end()), urls.end());
  return urls;
}

}  // namespace links
