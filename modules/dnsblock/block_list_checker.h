// Whether a block list names one of a mail's addresses: by what earlier mails have brought to light, or else by asking.
//
//   std::optional<Listing> listing = checker.FindKnown(addresses);
//   if (!listing) questions = checker.PrepareLookups(addresses, bag, channels);
//   if (questions) questions->Ask(), listing = checker.TakeListing(*questions);
#pragma once

#include "modules/dnsblock/lookup_pass.h"
#include "modules/dnsfailsafe/dns_fail_safe.h"
#include "platform/text/date.h"

namespace dnsblock {

struct Listing {
  ListType type;
  std::optional<std::string> zone;  // nothing for one that was remembered
};

class CBlockListChecker {
 public:
  explicit CBlockListChecker(framework::CModuleContext& context) : context_(context), fail_safe_(context) {}

  bool LoadConfig();  // false when the database itself could not be read
  const Settings& settings() const { return settings_; }

  std::optional<Listing> FindKnown(const std::vector<std::string>& addresses) const;
  // Null when there is nothing to ask. The bag and the channels are for a notice to the administrator.
  com::Ptr<LookupPass> PrepareLookups(const std::vector<std::string>& addresses, IPropertyBag* bag,
                                      const VARIANT* channels);
  std::optional<Listing> TakeListing(const LookupPass& lookups);

 private:
  struct BlockListCacheEntry {
    ListType type;
    text::FileTime stored_at;  // the tick count would make an entry fresh again after seven weeks
  };
  using Cache = std::map<std::string, BlockListCacheEntry>;

  void SetUpThreads();
  const Cache::value_type* SearchInCache(const std::vector<std::string>& addresses) const;
  void CleanupCache();
  Listing TellListing(const DnsLookupJob& job) const;

  framework::CModuleContext& context_;
  Settings settings_;
  std::vector<BlockList> lists_;  // that are asked, in the order in which they count
  Cache cache_;
  dnsfailsafe::PassFailSafe fail_safe_;
};

}  // namespace dnsblock
