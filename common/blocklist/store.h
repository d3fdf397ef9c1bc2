// The anti-phishing block list in memory. Its file has an entry a line: a key, a tab and a value.
//
// A list may have millions of entries, so none is an object of its own: they point into the text of the files that were
// loaded, and stay in the order of those.
#pragma once

#include <atomic>
#include <list>
#include <string>
#include <vector>

#include "platform/text/types.h"

namespace orvelBerkelyDB {

constexpr char kRevisionKey[] = "_revision";

// Any number of threads may read one that no longer changes.
class orvelBDB {
 public:
  orvelBDB() = default;
  orvelBDB(const orvelBDB&) = delete;
  orvelBDB& operator=(const orvelBDB&) = delete;

  // A later line replaces an earlier one, and one without a value removes its key. False when the file cannot be read,
  // which sets sys::LastError, and when `stop` has become true.
  bool Load(const std::string& path, const std::atomic<bool>& stop = false);
  // Replaces the file whole, with the entries in the order of their keys' bytes. A failure sets sys::LastError.
  bool Save(const std::string& path) const;

  void SetValue(const std::string& key, const std::string& value);
  std::string_view Get(std::string_view key) const;  // empty without the key
  size_t size() const { return size_; }

 private:
  struct Entry {
    const char* line;
    DWORD key_size;
    DWORD value_size;  // 0 for one that was removed

    std::string_view key() const { return {line, key_size}; }
    std::string_view value() const { return {line + key_size + 1, value_size}; }
  };
  // Of a hash table with open addressing, which is at most half full.
  struct Slot {
    DWORD hash = 0;
    DWORD number = 0;  // of its entry, from 1; 0 for a free one
  };

  void TakeLine(std::string_view line);
  size_t FindSlot(std::string_view key, DWORD hash) const;  // the key's, or the free one that it would get
  void GrowSlots();

  std::list<std::string> texts_;
  std::vector<Entry> entries_;
  std::vector<Slot> slots_ = std::vector<Slot>(16);
  size_t size_ = 0;
};

}  // namespace orvelBerkelyDB
