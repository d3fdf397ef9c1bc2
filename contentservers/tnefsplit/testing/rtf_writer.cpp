#include <zlib.h>

#include "contentservers/tnefsplit/testing/message.h"

namespace outlook {
namespace {

constexpr size_t kDictionarySize = 4096;
constexpr size_t kFirstPosition = 207;  // behind the text that every dictionary begins with

std::string WithHeader(std::string_view content, std::string_view kind, size_t raw_size, DWORD checksum) {
  return Bytes(content.size() + 12, 4) + Bytes(raw_size, 4) + std::string(kind) + Bytes(checksum, 4) +
         std::string(content);
}

}  // namespace

std::string CompressRtf(std::string_view rtf) {
  std::string content;
  for (size_t at = 0; at < rtf.size(); at += 8) {
    const std::string_view literals = rtf.substr(at, 8);
    // The group that is not full has room for the end.
    content += literals.size() < 8 ? char(1 << literals.size()) : '\0';
    content += literals;
  }
  if (rtf.size() % 8 == 0) content += '\1';
  const size_t end = (kFirstPosition + rtf.size()) % kDictionarySize;
  content += char(end >> 4);
  content += char(end << 4);
  // The format's checksum is that of zlib without its inversions.
  const auto* const bytes = reinterpret_cast<const Bytef*>(content.data());
  return WithHeader(content, "LZFu", rtf.size(), ~DWORD(crc32(0xFFFFFFFF, bytes, uInt(content.size()))));
}

std::string StoreRtf(std::string_view rtf) {
  return WithHeader(rtf, "MELA", rtf.size(), 0);
}

}  // namespace outlook
