/*
 * Keeps the answers in a map and, in a list, pointers to the map's keys by their last use. Find
 * moves an entry to the front, Keep adds one and drops from the back until the sizes fit, and Drop
 * takes an entry out of both. The pointers hold because a map never moves its nodes. Drop relies
 * on the lock that Find and Keep hold.
 */
#include "platform/net/dns_cache.h"

#include "platform/system/clock.h"

namespace net {
namespace {

constexpr size_t kMostBytes = 8 << 20;
constexpr DWORD kLongestSeconds = 24 * 60 * 60;
constexpr text::FileTime kSecond = 10'000'000;

size_t BytesOf(const DnsAnswer& answer) {
  size_t bytes = 0;
  for (const DnsRecord& record : answer.records) {
    bytes += sizeof record + record.name.size();
    for (const std::string& field : record.fields) bytes += sizeof field + field.size();
  }
  return bytes;
}

}  // namespace

DnsCache& DnsCache::OfProcess() {
  static DnsCache& cache = *new DnsCache;  // threads may ask until the very end of the process
  return cache;
}

std::optional<DnsAnswer> DnsCache::Find(const Key& key) {
  const std::lock_guard hold(lock_);
  const auto found = entries_.find(key);
  if (found == entries_.end()) return std::nullopt;
  const Entry& entry = found->second;
  const ULONGLONG age = (sys::Now() - entry.stored_at) / kSecond;  // huge when the clock was set back
  if (age >= entry.seconds) {
    Drop(found);
    return std::nullopt;
  }
  uses_.splice(uses_.begin(), uses_, entry.use);
  DnsAnswer answer = entry.answer;
  // Doesn't go below zero as long as the caller keeps an answer no longer than its shortest record
  // lives.
  for (DnsRecord& record : answer.records) record.time_to_live -= DWORD(age);
  return answer;
}

void DnsCache::Keep(const Key& key, const DnsAnswer& answer, DWORD seconds) {
  const std::lock_guard hold(lock_);
  if (const auto old = entries_.find(key); old != entries_.end()) Drop(old);
  if (seconds == 0) return;
  const size_t bytes = sizeof(Entries::value_type) + key.server.size() + key.name.size() + BytesOf(answer);
  const auto entry =
      entries_.emplace(key, Entry{answer, sys::Now(), std::min(seconds, kLongestSeconds), bytes, {}}).first;
  entry->second.use = uses_.insert(uses_.begin(), &entry->first);
  // An answer larger than the whole limit drops everything, itself last.
  bytes_ += bytes;
  while (bytes_ > kMostBytes) Drop(entries_.find(*uses_.back()));
}

void DnsCache::Drop(Entries::iterator entry) {
  bytes_ -= entry->second.bytes;
  // Comes before the entry is erased, since this iterator is stored in it.
  uses_.erase(entry->second.use);
  entries_.erase(entry);
}

}  // namespace net
