#include "common/blocklist/store.h"

#include <endian.h>

#include <fstream>

#include "platform/system/error.h"
#include "platform/system/file.h"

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

// The keys are sorted by their first bytes as a number, which mostly spares the way to their text.
bool orvelBDB::Save(const std::string& path) const {
  struct Line {
    ULONGLONG start;
    const decltype(entries_)::value_type* entry;
  };
  std::vector<Line> lines;
  lines.reserve(entries_.size());
  size_t size = 0;
  for (const auto& entry : entries_) {
    ULONGLONG start = 0;
    entry.first.copy(reinterpret_cast<char*>(&start), sizeof start);
    lines.push_back({be64toh(start), &entry});
    size += entry.first.size() + entry.second.size() + 3;
  }
  std::ranges::sort(lines, [](const Line& a, const Line& b) {
    return a.start != b.start ? a.start < b.start : a.entry->first < b.entry->first;
  });

  std::string content;
  content.reserve(size);
  for (const Line& line : lines)
    content.append(line.entry->first).append(1, '\t').append(line.entry->second).append("\r\n");
  return sys::ReplaceFile(path, content, sys::kGroupFile);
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
