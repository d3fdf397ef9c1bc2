/*
 * Entries are views into the texts that texts_ owns, and a hash table of entry numbers finds them
 * by key. Load and SetValue both end in TakeLine, which adds, replaces or removes; Get probes the
 * table in the same way, and Save writes a sorted copy. No text is dropped while the store lives,
 * because entries point into it. A removed key keeps its entry and slot, without a value.
 */
#include "common/blocklist/store.h"

#include <algorithm>
#include <cstring>
#include <random>

#include "platform/system/file.h"

namespace orvelBerkelyDB {
namespace {

// A line of 7000 bytes is taken as pieces of 6142 and 858, and the second counts only if it has a
// tab of its own.
constexpr size_t kLongestLine = 6142;  // a longer one counts as several

// A polynomial of the key's pieces, at a place that only this process knows: nobody can publish keys that collide.
DWORD HashOf(std::string_view key) {
  constexpr std::uint64_t kPrime = (std::uint64_t(1) << 61) - 1;
  static const std::uint64_t place = [] {
    std::random_device random;
    return ((std::uint64_t(random()) << 32) + random()) % kPrime;
  }();
  // Starting with the size tells apart keys that differ only in zero bytes at the end, since the
  // last piece is filled up with zeros.
  std::uint64_t hash = key.size();
  while (!key.empty()) {
    std::uint64_t piece = 0;
    // Seven bytes stay below 2^56, so adding a piece to the hash cannot overflow 64 bits.
    const size_t size = std::min<size_t>(key.size(), 7);
    std::memcpy(&piece, key.data(), size);
    key.remove_prefix(size);
    const auto product = static_cast<unsigned __int128>(hash + piece) * place;
    // 2^61 is 1 modulo the prime, so adding the high bits to the low ones reduces the product
    // without a division.
    hash = std::uint64_t(product & kPrime) + std::uint64_t(product >> 61);
    if (hash >= kPrime) hash -= kPrime;
  }
  return DWORD(hash);
}

}  // namespace

bool orvelBDB::Load(const std::string& path, const std::atomic<bool>& stop) {
  std::optional<std::string> text = sys::ReadWholeFile(path);
  if (!text) return false;
  // The text moves into texts_ before it is cut, as the entries will point there. A list never
  // moves its strings when it grows.
  for (std::string_view rest = texts_.emplace_back(std::move(*text)); !rest.empty();) {
    // The lines taken so far stay in the store.
    if (stop) return false;
    std::string_view line = rest.substr(0, rest.find('\n'));
    const bool has_end = line.size() < rest.size();
    rest.remove_prefix(line.size() + has_end);
    if (has_end && line.ends_with('\r')) line.remove_suffix(1);
    for (size_t at = 0; at < line.size(); at += kLongestLine) TakeLine(line.substr(at, kLongestLine));
  }
  return true;
}

// What comes from a saved file is sorted already.
bool orvelBDB::Save(const std::string& path) const {
  std::vector<Entry> sorted;
  sorted.reserve(size_);
  std::ranges::copy_if(entries_, std::back_inserter(sorted), &Entry::value_size);
  // Only the tail behind the sorted start is sorted, then merged: 100 keys added to a million
  // sorted ones cost a sort of 100.
  const auto unsorted = std::ranges::is_sorted_until(sorted, {}, &Entry::key);
  std::ranges::sort(unsorted, sorted.end(), {}, &Entry::key);
  std::ranges::inplace_merge(sorted, unsorted, {}, &Entry::key);

  size_t bytes = 0;
  // The 3 bytes are the tab, the carriage return and the line feed.
  for (const Entry& entry : sorted) bytes += entry.key_size + entry.value_size + 3;
  std::string content;
  content.reserve(bytes);
  for (const Entry& entry : sorted) content.append(entry.line, entry.key_size + 1 + entry.value_size).append("\r\n");
  return sys::ReplaceFile(path, content, sys::kGroupFile);
}

// The key must hold no tab, as the line is cut at its first one. An empty value removes the key.
void orvelBDB::SetValue(const std::string& key, const std::string& value) {
  TakeLine(texts_.emplace_back(key + '\t' + value));
}

std::string_view orvelBDB::Get(std::string_view key) const {
  const DWORD number = slots_[FindSlot(key, HashOf(key))].number;
  return number == 0 ? std::string_view() : entries_[number - 1].value();
}

void orvelBDB::TakeLine(std::string_view line) {
  const size_t tab = line.find('\t');
  if (tab == line.npos) return;
  const Entry entry = {line.data(), DWORD(tab), DWORD(line.size() - tab - 1)};
  const DWORD hash = HashOf(entry.key());
  Slot& slot = slots_[FindSlot(entry.key(), hash)];
  if (slot.number != 0) {
    // The new entry takes the old one's place, so order and slot stay. size_ counts entries with a
    // value: "a\t1" followed by "a\t" brings it from 1 to 0.
    const Entry replaced = std::exchange(entries_[slot.number - 1], entry);
    size_ = size_ - (replaced.value_size > 0) + (entry.value_size > 0);
  } else if (entry.value_size > 0) {
    entries_.push_back(entry);
    slot = {hash, DWORD(entries_.size())};
    ++size_;
    // Comes last, because it replaces the table that `slot` refers to. With 16 slots, the ninth
    // entry doubles them.
    if (entries_.size() > slots_.size() / 2) GrowSlots();
  }
}

// The mask needs a power of two, which 16 and its doublings are. The loop ends because free slots
// always remain.
size_t orvelBDB::FindSlot(std::string_view key, DWORD hash) const {
  const size_t mask = slots_.size() - 1;
  for (size_t at = hash & mask;; at = (at + 1) & mask) {
    const Slot& slot = slots_[at];
    if (slot.number == 0 || (slot.hash == hash && entries_[slot.number - 1].key() == key)) return at;
  }
}

void orvelBDB::GrowSlots() {
  const std::vector<Slot> old = std::exchange(slots_, std::vector<Slot>(2 * slots_.size()));
  const size_t mask = slots_.size() - 1;
  for (const Slot& slot : old) {
    if (slot.number == 0) continue;
    // The keys are known to differ, so the stored hash is enough to find a free slot and no key is
    // read.
    size_t at = slot.hash & mask;
    while (slots_[at].number != 0) at = (at + 1) & mask;
    slots_[at] = slot;
  }
}

}  // namespace orvelBerkelyDB
