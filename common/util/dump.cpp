#include "common/util/dump.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <vector>

#include "common/util/utf8.h"
#include "platform/text/format.h"

namespace util {
namespace {

constexpr int kUnreadable = -1;

// Copies memory of which nobody knows whether it is there. The kernel refuses to write into a pipe what cannot be read,
// where a direct read would end the process. What can be read changes only from page to page.
std::vector<int> TryToRead(const void* data, size_t length) {
  constexpr size_t kPage = 4096;
  std::vector<int> bytes(length, kUnreadable);
  int ends[2];
  if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0) return bytes;
  const auto* const from = static_cast<const std::uint8_t*>(data);
  for (size_t at = 0; at < length;) {
    const size_t to_page_end = kPage - reinterpret_cast<std::uintptr_t>(from + at) % kPage;
    const size_t size = std::min(length - at, to_page_end);
    std::uint8_t copy[kPage];
    if (write(ends[1], from + at, size) == ssize_t(size) && read(ends[0], copy, size) == ssize_t(size))
      std::copy_n(copy, size, bytes.begin() + at);
    at += size;
  }
  close(ends[0]);
  close(ends[1]);
  return bytes;
}

std::string Row(size_t offset, std::span<const int> bytes) {
  std::string row = text::Format(" %08X  ", offset);
  std::string characters;
  for (size_t place = 0; place < 16; ++place) {
    if (place == 8) row += ' ';
    if (place >= bytes.size()) {
      row += ".. ";
    } else if (const int byte = bytes[place]; byte == kUnreadable) {
      row += "?? ";
      characters += ' ';
    } else {
      constexpr char kDigits[] = "0123456789ABCDEF";
      row += {kDigits[byte >> 4], kDigits[byte & 15], ' '};
      characters += byte < 0x20 || byte == 0x7F ? '.' : static_cast<char>(byte);
    }
  }
  row += ' ';
  HlpUtf8AppendLatin1(row, characters);
  return row + "\r\n";
}

}  // namespace

std::string DumpRows(const void* data, size_t length) {
  const std::vector<int> bytes = TryToRead(data, length);
  std::string rows;
  for (size_t offset = 0; offset < length; offset += 16)
    rows += Row(offset, std::span(bytes).subspan(offset, std::min<size_t>(16, length - offset)));
  return rows;
}

}  // namespace util
