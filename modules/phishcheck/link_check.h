// The two checks of one mail's links. By keywords: its sender speaks of a brand, and a link does too but leads
// elsewhere. By the block list: a link is a known phishing address.
#pragma once

#include "common/blocklist/lookup.h"
#include "modules/phishcheck/settings.h"

namespace phishcheck {

enum class Hit { kNone, kKeyword, kBlocklist };

class LinkCheck {
 public:
  // `from` is the whole From field. Without a store there is only the check by keywords.
  LinkCheck(const framework::CModuleContext& context, const Settings& settings, std::u16string_view from,
            const orvelBerkelyDB::orvelBDB* store);

  Hit CheckUrls(const std::vector<std::u16string>& urls);  // that of the first link that has one

 private:
  bool CheckKeywords(std::u16string_view url) const;
  bool CheckBlocklist(std::u16string_view url);

  const framework::CModuleContext& context_;
  const Settings& settings_;
  const orvelBerkelyDB::orvelBDB* const store_;
  bool sender_has_keyword_ = false;
  std::optional<blocklist::BlocklistLookup> lookup_;  // when the block list is asked
};

}  // namespace phishcheck
