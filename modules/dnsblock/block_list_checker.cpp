/*
 * Tells from a cache, or else from DNS answers, whether a block list names one of a mail's
 * addresses. FindKnown searches the cache; after a miss PrepareLookups hands out the questions,
 * and once they have been asked TakeListing reads the results, stores a listing in the cache and
 * reports the pass to the fail-safe. LoadConfig must run first, since without its zones there is
 * nothing to ask. Only listings are remembered, so an address that no list names leads to new
 * questions with the next mail.
 */
#include "modules/dnsblock/block_list_checker.h"

#include "platform/system/clock.h"

namespace dnsblock {
namespace {

constexpr size_t kMostEntries = 3500;
// Trimming takes 15 percent at once, so that a full cache is not sorted again for each new
// listing: 3501 entries become 2976.
constexpr size_t kTrimmedEntries = 525;
// File times count in units of 100 nanoseconds, while the life of a cache entry is compared in
// milliseconds.
constexpr text::FileTime kMillisecond = 10'000;

const char16_t* NameOf(ListType type) {
  return type == ListType::kOpenRelay ? u"Open Relay" : u"Dynamic IP";
}

}  // namespace

bool CBlockListChecker::LoadConfig() {
  LogInfo(context_, u">> Load Config");
  // Load overwrites the settings, so the old lists and server are copied first to tell whether
  // they have changed.
  const Lists lists = settings_.lists;
  const std::string dns_server = settings_.dns_server;
  const bool is_read = settings_.Load(context_);
  if (settings_.lists != lists) SetUpThreads();
  // What came of other lists, or through another server, may have been the reason for the change.
  if (settings_.lists != lists || settings_.dns_server != dns_server) {
    cache_.clear();
    fail_safe_.Forget();
  }
  fail_safe_.LoadDNSFailSafeOptions();
  LogInfo(context_, u"<< Load Config");
  return is_read;
}

// Starts no thread; it fills the zones to ask. Open relay zones come before the dynamic IP zone,
// and zones that are empty or of a kind switched off are left out.
void CBlockListChecker::SetUpThreads() {
  LogInfo(context_, u">> SetUpThreads");
  lists_.clear();
  const auto add = [&](const std::string& zone, ListType type) {
    if (settings_.lists.IsOn(type) && !zone.empty()) lists_.push_back({zone, type});
  };
  for (const std::string& zone : settings_.lists.open_relay_zones) add(zone, ListType::kOpenRelay);
  add(settings_.lists.dynamic_ip_zone, ListType::kDynamicIp);

  LogInfo(context_, u"Total required threads: %d", lists_.size());
  for (size_t i = 0; i < lists_.size(); ++i) {
    LogInfo(context_, u"Thread [%d] - DNSBL [%S] - Type [%s Blacklist]", i + 1, lists_[i].zone, NameOf(lists_[i].type));
  }
  LogInfo(context_, u"<< SetUpThreads");
}

std::optional<Listing> CBlockListChecker::FindKnown(const std::vector<std::string>& addresses) const {
  LogInfo(context_, u">> SearchInCache");
  const Cache::value_type* const known = SearchInCache(addresses);
  LogInfo(context_, u"<< SearchInCache%s", known ? u" [SPAM]" : u"");
  if (!known || !settings_.lists.IsOn(known->second.type)) return std::nullopt;
  LogInfo(context_, u"IP [%S] was found in cache: [%s]", known->first, NameOf(known->second.type));
  return Listing{known->second.type, std::nullopt};
}

// A mail that leads to no question tells nothing about the name server.
com::Ptr<LookupPass> CBlockListChecker::PrepareLookups(const std::vector<std::string>& addresses, IPropertyBag* bag,
                                                       const VARIANT* channels) {
  std::vector<Address> askable = AskableAddresses(addresses);
  // The fail-safe is asked last, only when there is both an address and a list to ask about.
  if (askable.empty() || lists_.empty() || !fail_safe_.AllowsLookups(bag, channels)) return {};
  LogInfo(context_, u"Performing DNS lookups");
  return com::Make<LookupPass>(context_, settings_.dns_server, lists_, std::move(askable));
}

auto CBlockListChecker::SearchInCache(const std::vector<std::string>& addresses) const -> const Cache::value_type* {
  for (const std::string& address : addresses) {
    const auto entry = cache_.find(address);
    if (entry == cache_.end()) continue;
    // An entry of 90 seconds ago gives 900,000,000 / 10,000 = 90,000 milliseconds. If the clock
    // was set back, the difference wraps to a huge number and the entry counts as stale. Stale
    // entries stay in the map until a new listing replaces them or they are trimmed.
    if (ULONGLONG(sys::Now() - entry->second.stored_at) / kMillisecond <= settings_.cache_life) return &*entry;
    LogInfo(context_, u"Entry %s in cache is stale", address);
  }
  return nullptr;
}

// Needs at least kTrimmedEntries entries, or the loop would run past the end; its caller sees to
// that by the limit of 3500. Entries may share a time, hence the multimap, and erasing from a map
// leaves the other iterators valid.
void CBlockListChecker::CleanupCache() {
  LogInfo(context_, u">> CleanupCache");
  LogInfo(context_, u"Cleanup on cache required. Trimming %d of %d items", kTrimmedEntries, cache_.size());
  LogInfo(context_, u"Creating index of files by age");
  std::multimap<text::FileTime, Cache::iterator> by_age;
  for (auto entry = cache_.begin(); entry != cache_.end(); ++entry) by_age.emplace(entry->second.stored_at, entry);
  LogInfo(context_, u"Removed %d stale items", 0);
  std::for_each_n(by_age.begin(), kTrimmedEntries, [&](const auto& old) { cache_.erase(old.second); });
  LogInfo(context_, u"%d items removed from cache successfully.  Returning", kTrimmedEntries);
  LogInfo(context_, u"<< CleanupCache");
}

std::optional<Listing> CBlockListChecker::TakeListing(const LookupPass& lookups) {
  // The settings may have been loaded anew while the questions were out. Such answers still decide
  // this mail, but they are neither remembered nor counted by the fail-safe.
  const bool is_current = lookups.dns_server() == settings_.dns_server && lookups.lists() == lists_;
  if (!is_current) LogInfo(context_, u"The lists have changed meanwhile");
  if (cache_.size() > kMostEntries) CleanupCache();
  std::optional<Listing> listing;
  size_t answers = 0, failures = 0;
  for (const DnsLookupJob& job : lookups.jobs()) {
    if (job.result == LookupResult::kNone) continue;
    if (job.result == LookupResult::kFailed) {
      LogWarning(context_, u"Lookup on DNSBL %S returned: Time Out", job.list.zone);
      ++failures;
      continue;
    }
    ++answers;
    if (job.result == LookupResult::kListed) {
      listing = TellListing(job);
      if (is_current) cache_[job.listed_address] = {job.list.type, sys::Now()};
      // The first listing decides; later jobs are not looked at.
      break;
    }
    LogInfo(context_, u"Lookup on DNSBL %S returned: HAM", job.list.zone);
  }
  // Counts as failed only when every job failed: three failures of three do, two failures and one
  // job without a result do not. A pass without any result is not counted.
  if (is_current && answers + failures > 0) fail_safe_.CountPass(failures == lookups.jobs().size());
  return listing;
}

Listing CBlockListChecker::TellListing(const DnsLookupJob& job) const {
  if (job.list.type == ListType::kOpenRelay) {
    LogInfo(context_, u"IP [%S] was found on DNSBL [%S]: SPAM", job.listed_address, job.list.zone);
  } else {
    LogInfo(context_, u"IP [%S] was found to be a Dynamic IP: SPAM", job.listed_address);
  }
  return {job.list.type, job.list.zone};
}

}  // namespace dnsblock
