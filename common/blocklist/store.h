// The anti-phishing block list in memory. Its file has an entry a line: a key, a tab and a value.
#pragma once

#include <atomic>
#include <string>
#include <unordered_map>

namespace orvelBerkelyDB {

constexpr char kRevisionKey[] = "_revision";

// Any number of threads may read one that no longer changes.
class orvelBDB {
 public:
  // A later line replaces an earlier one, and one without a value removes its key. False when the file cannot be read,
  // which sets sys::LastError, and when `stop` has become true.
  bool Load(const std::string& path, const std::atomic<bool>& stop = false);
  // Replaces the file whole, with the entries in the order of their keys' bytes. A failure sets sys::LastError.
  bool Save(const std::string& path) const;

  void SetValue(std::string key, std::string value) { entries_[std::move(key)] = std::move(value); }
  const std::string* Get(const std::string& key) const;  // null without the key
  size_t size() const { return entries_.size(); }

 private:
  void TakeLine(std::string_view line);

  std::unordered_map<std::string, std::string> entries_;
};

}  // namespace orvelBerkelyDB
