/*
 * Keeps each option's text and turns those that matter to the engine into typed settings.
 * Options::Set looks the name up among the known ones, runs the effect that kEffects has for it,
 * and stores the text only if that accepted it, so text and settings agree. Options without an
 * effect are just kept and handed back by Find. DomainList brings domains to one form both when
 * they are added and when they are looked up, so that spellings compare equal.
 */
#include "outside/scoring/options.h"

#include "outside/scoring/option_names.h"
#include "outside/scoring/words.h"
#include "platform/system/installation.h"
#include "platform/system/path.h"
#include "platform/text/address.h"

namespace scoring {
namespace {

constexpr std::string_view kSeparators = ",; \t\r\n";
constexpr int kLongestTimeout = 3600;

// Each of these takes a value into the settings, or answers false and leaves them.
using Effect = bool (*)(std::string_view value, Settings* settings);

template <IPList Settings::*kList>
bool SetAddresses(std::string_view value, Settings* settings) {
  // Filled apart and moved in at the end: one bad entry refuses the whole value and leaves the
  // former list.
  IPList list;
  for (const std::string_view entry : Split(value, kSeparators)) {
    if (!AddIPEntry(entry, &list)) return false;
  }
  settings->*kList = std::move(list);
  return true;
}

template <DomainList Settings::*kList>
bool SetDomains(std::string_view value, Settings* settings) {
  DomainList list;
  for (const std::string_view entry : Split(value, kSeparators)) {
    if (!list.Add(entry)) return false;
  }
  settings->*kList = std::move(list);
  return true;
}

bool SetRuleFiles(std::string_view value, Settings* settings) {
  // May be cleared at once, as no path is refused here. Commas alone part the paths, so that these
  // may contain blanks.
  settings->custom_rule_files.clear();
  for (const std::string_view path : Split(value, ",")) {
    settings->custom_rule_files.emplace_back(path.starts_with('/') ? path
                                                                   : sys::JoinPath(sys::InstallationFolder(), path));
  }
  return true;
}

bool SetRulesEnabled(std::string_view value, Settings* settings) {
  const bool is_on = text::EqualNoCaseAscii(value, "yes");
  if (!is_on && !text::EqualNoCaseAscii(value, "no")) return false;
  settings->enable_rules = is_on;
  return true;
}

// It is the callers who compare.
bool CheckThreshold(std::string_view value, Settings*) {
  // Only the range is checked and no setting changes; the text is kept for getOption.
  return NumberIn(value, 1, kHighestScore).has_value();
}

bool SetLivefeed(std::string_view value, Settings* settings) {
  settings->livefeed = value;
  return true;
}

bool SetTimeout(std::string_view value, Settings* settings) {
  // From 1 to 3600: "0" or "3601" is refused, and the former timeout stays.
  const std::optional<int> seconds = NumberIn(value, 1, kLongestTimeout);
  if (seconds) settings->download.timeout = std::chrono::seconds(*seconds);
  return seconds.has_value();
}

template <std::string net::Proxy::*kText>
bool SetProxy(std::string_view value, Settings* settings) {
  settings->download.proxy.*kText = value;
  return true;
}

bool SetProxyScheme(std::string_view value, Settings* settings) {
  using enum net::Proxy::Scheme;
  if (value != "basic" && value != "digest" && value != "auto" && !value.empty()) return false;
  // An empty text, with which the option starts, means the same as "auto".
  settings->download.proxy.scheme = value == "basic" ? kBasic : value == "digest" ? kDigest : kAny;
  return true;
}

constexpr std::pair<std::string_view, Effect> kEffects[] = {
    {"approved_domain_list", SetDomains<&Settings::approved_domains>},
    {"approved_ip_list", SetAddresses<&Settings::approved_addresses>},
    {"blocked_domain_list", SetDomains<&Settings::blocked_domains>},
    {"blocked_ip_list", SetAddresses<&Settings::blocked_addresses>},
    {"custom_rules_list", SetRuleFiles},
    {"enable_rules", SetRulesEnabled},
    {"livefeed", SetLivefeed},
    {"proxy_authtype", SetProxyScheme},
    {"proxy_host", SetProxy<&net::Proxy::address>},
    {"proxy_userpwd", SetProxy<&net::Proxy::credentials>},
    {"sntimeout", SetTimeout},
    {"spam_threshold", CheckThreshold},
};

}  // namespace

bool DomainList::Add(std::string_view domain) {
  // Wildcards, mail addresses and ports are refused. "*.example.com" isn't needed, as
  // "example.com" already covers "mail.example.com".
  if (domain.starts_with('.') || domain.find_first_of("*?@/:") != domain.npos) return false;
  domains_.insert(text::Domain(domain).utf8());
  return true;
}

bool DomainList::Contains(std::string_view domain) const {
  const std::string whole = text::Domain(domain).utf8();
  // Drops one part at a time from the front: "mail.example.com", "example.com", "com". Since it
  // cuts at dots only, "notexample.com" is not below "example.com".
  for (std::string_view rest = whole; !rest.empty(); TakeUntil(&rest, ".")) {
    if (domains_.contains(rest)) return true;
  }
  return false;
}

Options::Options() {
  // Makes an empty entry for each known name. Set refuses a name without one, so this has to
  // precede the defaults. The keys are views of the constant names, not copies.
  for (const std::string_view name : kPublicOptions) values_[name];
  for (const std::string_view name : kProgramOptions) values_[name];
  Set("enable_rules", "yes");
  Set("sntimeout", "10");
  Set("spam_threshold", std::to_string(kDefaultThreshold));
}

Status Options::Set(std::string_view name, std::string_view value) {
  const auto option = values_.find(name);
  if (option == values_.end()) return kInvalidKey;
  for (const auto& [of, effect] : kEffects) {
    if (of == name && !effect(value, &settings_)) return kInvalidValue;
  }
  option->second = value;
  return kSuccess;
}

const std::string* Options::Find(std::string_view name) const {
  const auto option = values_.find(name);
  return option == values_.end() ? nullptr : &option->second;
}

}  // namespace scoring
