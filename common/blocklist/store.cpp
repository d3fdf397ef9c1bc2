#include "common/blocklist/store.h"

#include <fstream>

#include "platform/system/error.h"

namespace orvelBerkelyDB {
namespace {

constexpr size_t kLongestLine = 6142;  // a longer one counts as several

}  // namespace

bool orvelBDB::Load(const std::string& path, const std::atomic<bool>& stop) {
  std::ifstream file(path, std::ios::binary);
  for (std::string line; std::getline(file, line);) {
    if (stop) return false;
    if (!file.eof() && line.ends_with('\r')) line.pop_back();
    for (size_t at = 0; at < line.size(); at += kLongestLine) TakeLine(std::string_view(line).substr(at, kLongestLine));
  }
  return file.eof() || sys::FailWithErrno(path);
}

void orvelBDB::TakeLine(std::string_view line) {
  const size_t tab = line.find('\t');
  if (tab == line.npos) return;
  std::string key(line.substr(0, tab));
  if (const std::string_view value = line.substr(tab + 1); value.empty()) {
    entries_.erase(key);
  } else {
    entries_[std::move(key)] = value;
  }
}

const std::string* orvelBDB::Get(const std::string& key) const {
  const auto entry = entries_.find(key);
  return entry == entries_.end() ? nullptr : &entry->second;
}

}  // namespace orvelBerkelyDB
