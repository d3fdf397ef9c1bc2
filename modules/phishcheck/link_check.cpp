/*
 * Looks at a mail's links one by one until the first that is a hit. What depends only on the mail
 * is settled in the constructor: whether the sender has a keyword, and whether there is a list to
 * ask. Both checks of a link return at once where that says no.
 */
#include "modules/phishcheck/link_check.h"

#include "platform/net/url.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace phishcheck {
namespace {

constexpr size_t kLongestHost = 511;

bool Contains(std::u16string_view text, std::u16string_view part) {
  return text.find(part) != text.npos;
}

}  // namespace

LinkCheck::LinkCheck(const framework::CModuleContext& context, const Settings& settings, std::u16string_view from,
                     const orvelBerkelyDB::orvelBDB* store)
    : context_(context), settings_(settings), store_(store) {
  if (settings.checks_keywords) {
    // The sender is put into lower case but the keywords are not, so they have to be in lower case
    // already.
    sender_has_keyword_ = std::ranges::any_of(settings.keywords, std::bind_front(Contains, text::ToLowerAscii(from)));
  }
  if (settings.checks_blocklist && store) lookup_.emplace(*store, settings.key_string);
}

Hit LinkCheck::CheckUrls(const std::vector<std::u16string>& urls) {
  LogInfo(context_, u"URLs Extracted [%d]", urls.size());
  LogInfo(context_, u"Phishing Keywords Check [%s]", settings_.checks_keywords ? u"enabled" : u"disabled");
  LogInfo(context_, u"Phishing Blocklist Check [%s]", settings_.checks_blocklist ? u"enabled" : u"disabled");
  for (const std::u16string& url : urls) {
    // The block list is asked only about a link that the keywords let pass.
    const Hit hit = CheckKeywords(url) ? Hit::kKeyword : CheckBlocklist(url) ? Hit::kBlocklist : Hit::kNone;
    if (hit == Hit::kNone) continue;
    LogInfo(context_, u">> spammy: [%s]", url);
    return hit;
  }
  return Hit::kNone;
}

bool LinkCheck::CheckKeywords(std::u16string_view url) const {
  if (!sender_has_keyword_) return false;
  LogInfo(context_, u"Phishing keyword found in mime from ...");
  const std::u16string lower = text::ToLowerAscii(url);
  const std::u16string_view host = net::SplitUrl(lower).host;
  if (host.empty() || host.size() > kLongestHost) return false;
  return std::ranges::any_of(settings_.keywords, [&](const std::u16string& keyword) {
    // With the keyword mybank, the host evil.example with the path /mybank/login is a hit, while
    // the host mybank.example is not, whatever its path. Each keyword is judged by itself, and it
    // need not be the one that the sender has.
    return !Contains(host, keyword) && Contains(lower, keyword);
  });
}

bool LinkCheck::CheckBlocklist(std::u16string_view url) {
  if (!lookup_) return false;
  const std::string bytes = text::WideToNarrow(url);
  const auto labels = lookup_->SplitHost(bytes);
  const auto patterns = lookup_->CollectPatterns(labels);
  LogInfo(context_, u"[%s] [%d] hpts: %d  pats: %d", url, store_->size(), labels.size(), patterns.size());
  try {
    return lookup_->is_phish(bytes, patterns);
  } catch (const blocklist::LookupFailure& failure) {
    // A failed look-up counts as no hit for this link, and the next one is still checked. Other
    // exceptions go on to the caller.
    LogError(context_, u"is_phish() failed: %S", failure.what());
    return false;
  }
}

}  // namespace phishcheck
