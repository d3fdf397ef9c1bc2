// The hosts of links and their parent domains, as URL block lists are asked for them.
#include "common/ipaddress/ip_address.h"
#include "modules/links/link_finder.h"
#include "modules/links/links.h"
#include "outside/htmlreader/html_reader.h"
#include "platform/net/url.h"
#include "platform/text/address.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/format.h"
#include "platform/text/less_by_size.h"

namespace links {
namespace {

const std::string kNames = "tel|pro|coop|cat|com|org|net|gov|mil|biz|info|mobi|name|aero|jobs|museum|travel";
constexpr char kAddress[] = R"([0-2]?[0-9]{0,2}(?:\.[0-2]?[0-9]{0,2}){3})";
constexpr size_t kLongestUrl = 2083;
// Of a host: whoever has a domain can put any number of labels in front of it.
constexpr ptrdiff_t kMostCandidates = 4;

std::u16string AsAsked(std::u16string_view written) {
  const std::u16string host = net::UnescapeUrl(written);
  IPParts parts;
  if (!SplitIPv4(text::WideToNarrow(host), &parts)) return host;
  return text::Format(u"%S.%S.%S.%S", parts[3], parts[2], parts[1], parts[0]);
}

// "invoice.zip" or "setup.sh:12" is a file, though such domains exist. A host has a scheme or "www." in front of it, a
// path behind it, or somebody's mailbox ("ann@firm.md").
bool IsFile(std::u16string_view url) {
  static const Expression kFile(
      R"((?:[-\w]+\.(?:md|ps|py|rs|sh)|(?:[-\w]+\.)+(?:7z|avi|bat|bin|bmp|cab|cfg|conf|cpp|css|csv|docx?|eml|exe|gif|gz|)"
      R"(html?|ics|ini|iso|jar|java|jpe?g|js|json|log|mov|mp[34]|msg|od[st]|pdf|php|png|pptx?|pub|rar|rtf|sql|svg|tar|)"
      R"(tgz|tiff?|txt|wav|webp|xlsx?|xml|ya?ml|zip))(?::\d+)?[?#]?)");
  return kFile.MatchesWhole(url) && !text::EqualNoCaseAscii(url.substr(0, 4), u"www.");
}

// With the addresses that may name another host behind their own, or somebody's mailbox.
std::u16string WordsOf(const html::Content& page) {
  std::u16string words = page.text + u'\n' + page.hidden;
  for (const std::u16string& link : page.links) {
    if (link.find(u':') != link.npos) words.append(1, u'\n').append(link);
  }
  return words;
}

}  // namespace

void ExtractUrlHosts(std::u16string_view source, TextKind kind, std::set<std::u16string>* hosts) {
  static const Expression kUrl(LinkPattern("@?", kTopDomain));
  static const Expression kAddressUrl(kSchemeAndAccount + kAddress);
  const html::Content page = kind == TextKind::kHtml ? html::Read(source) : html::ReadLinks(source);
  std::u16string buffer, words;
  const std::u16string_view text = SearchedText(source, page, &buffer);
  std::vector<std::u16string_view> urls;
  FindLinks(kUrl, text, &urls);
  if (kind == TextKind::kHtml) {
    words = WordsOf(page);
    std::erase_if(urls, [](std::u16string_view url) { return SplitLink(url).scheme.empty(); });
    FindLinks(kUrl, words, &urls);
  }
  std::erase_if(urls, IsFile);
  kAddressUrl.FindAll(text, &urls);

  std::set<std::u16string_view, text::LessBySize> written;
  for (const std::u16string_view url : urls) written.insert(SplitLink(url.substr(0, kLongestUrl)).host);
  for (const std::u16string_view host : written) {
    const std::u16string asked = AsAsked(host);
    if (!asked.empty() && asked.size() <= text::Domain::kLongest) hosts->insert(asked);
  }
}

void AddDomainCandidates(std::u16string_view host, std::vector<std::u16string_view>* candidates) {
  static const Expression kPublicSuffix("(?:" + kNames + R"(|edu|co)*\.*(?:)" + kNames + "|edu|[a-z]{2})");
  const size_t first = candidates->size();
  while (!host.empty() && !kPublicSuffix.MatchesWhole(host)) {
    candidates->push_back(host);
    host.remove_prefix(std::min(host.find(u'.'), host.size() - 1) + 1);
  }
  const auto begin = candidates->begin() + ptrdiff_t(first);
  if (candidates->end() - begin > kMostCandidates) candidates->erase(begin, candidates->end() - kMostCandidates);
}

}  // namespace links
