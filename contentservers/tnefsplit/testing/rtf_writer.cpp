// Writes the compressed RTF that the tests unpack.
#include <zlib.h>

#include "contentservers/tnefsplit/testing/message.h"

namespace outlook {
namespace {

constexpr size_t kDictionarySize = 4096;
constexpr size_t kFirstPosition = 207;  // behind the text that every dictionary begins with

// Eight tokens at a time stand behind a byte that tells which of them repeat what stood before.
class Content {
 public:
  void AddLiteral(char c) {
    StartToken(false);
    bytes_ += c;
    position_ = (position_ + 1) % kDictionarySize;
  }
  void AddRun(size_t from, size_t length) {
    StartToken(true);
    bytes_ += char(from >> 4);
    bytes_ += char(from << 4 | (length - 2));
    position_ = (position_ + length) % kDictionarySize;
  }
  std::string End() {
    AddRun(position_, 2);
    return bytes_;
  }
  size_t position() const { return position_; }

 private:
  void StartToken(bool is_run) {
    if (tokens_ % 8 == 0) {
      flags_ = bytes_.size();
      bytes_ += '\0';
    }
    bytes_[flags_] = char(bytes_[flags_] | is_run << tokens_ % 8);
    ++tokens_;
  }

  std::string bytes_;
  size_t position_ = kFirstPosition;
  size_t tokens_ = 0;
  size_t flags_ = 0;
};

std::string WithHeader(std::string_view content, std::string_view kind, size_t raw_size, DWORD checksum) {
  return Bytes(content.size() + 12, 4) + Bytes(raw_size, 4) + std::string(kind) + Bytes(checksum, 4) +
         std::string(content);
}

std::string Compressed(Content content, size_t raw_size) {
  const std::string bytes = content.End();
  // The format's checksum is that of zlib without its inversions.
  const DWORD checksum = ~DWORD(crc32(0xFFFFFFFF, reinterpret_cast<const Bytef*>(bytes.data()), uInt(bytes.size())));
  return WithHeader(bytes, "LZFu", raw_size, checksum);
}

}  // namespace

std::string CompressRtf(std::string_view rtf) {
  Content content;
  for (const char c : rtf) content.AddLiteral(c);
  return Compressed(content, rtf.size());
}

std::string CompressRepeated(char c, size_t count) {
  constexpr size_t kLongestRun = 17;
  Content content;
  content.AddLiteral(c);
  size_t size = 1;
  for (; size < count; size += kLongestRun) {
    content.AddRun((content.position() + kDictionarySize - 1) % kDictionarySize, kLongestRun);
  }
  return Compressed(content, size);
}

std::string StoreRtf(std::string_view rtf) {
  return WithHeader(rtf, "MELA", rtf.size(), 0);
}

}  // namespace outlook
