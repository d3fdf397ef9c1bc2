// Archives as a test wants them, also such that no sound program would write. Nothing in them is compressed.
#pragma once

#include <sys/stat.h>

#include <string>
#include <vector>

#include "platform/text/types.h"

namespace zipfile {

struct TestEntry {
  std::string name;
  std::string content;
  // The type bits of a Unix mode. With S_IFLNK the content is the target of the link.
  DWORD type = S_IFREG;
  int size_error = 0;  // added to the size that it declares
  DWORD checksum_error = 0;
};

// Writes the entries with their headers, then the directory, then the closing record that tells
// where the directory begins.
inline std::string Zipped(const std::vector<TestEntry>& entries) {
  // The lowest byte comes first: number(7, 4) gives 7, 0, 0, 0.
  const auto number = [](size_t value, int size) {
    std::string bytes;
    for (int i = 0; i < size; ++i) bytes += char(value >> 8 * i);
    return bytes;
  };
  std::string files, directory;
  for (const TestEntry& entry : entries) {
    // CRC-32 bit by bit, from all ones and inverted at the end.
    DWORD checksum = ~0u;
    for (const BYTE c : entry.content) {
      checksum ^= c;
      for (int bit = 0; bit < 8; ++bit) checksum = checksum >> 1 ^ (checksum & 1 ? 0xEDB88320 : 0);
    }
    // Both headers of an entry share these facts, so an error in them is told twice alike. The
    // stored size stays true; only the unpacked size is changed.
    const std::string facts = number(10, 6) + number(0x00210000, 4) + number(~checksum + entry.checksum_error, 4) +
                              number(entry.content.size(), 4) + number(entry.content.size() + entry.size_error, 4) +
                              number(entry.name.size(), 4);
    // Has to come before the entry joins `files`, whose length is still the entry's offset here.
    directory += "PK\1\2\x1E\3" + facts + number(0, 6) + number((entry.type | 0644) << 16, 4) +
                 number(files.size(), 4) + entry.name;
    files += "PK\3\4" + facts + entry.name + entry.content;
  }
  return files + directory + "PK\5\6" + number(0, 4) + number(entries.size(), 2) + number(entries.size(), 2) +
         number(directory.size(), 4) + number(files.size(), 6);
}

}  // namespace zipfile
