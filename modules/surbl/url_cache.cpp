/*
 * Keeps entries in order of arrival, with a map from each domain to its newest; adding and
 * removing at a deque's ends leaves the map's pointers valid.
 */
#include "modules/surbl/url_cache.h"

namespace surbl {

const url_cache_entry* UrlCache::Find(std::u16string_view domain) const {
  const auto found = latest_.find(domain);
  return found == latest_.end() ? nullptr : found->second;
}

void UrlCache::Add(const url_cache_entry& entry) {
  latest_[entry.domain] = &entries_.emplace_back(entry);
}

void UrlCache::DropStale(DWORD now, DWORD life) {
  for (; !entries_.empty() && !entries_.front().IsFresh(now, life); entries_.pop_front()) {
    // A domain added again already points to its newer entry, which must stay.
    if (Find(entries_.front().domain) == &entries_.front()) latest_.erase(entries_.front().domain);
  }
}

}  // namespace surbl
