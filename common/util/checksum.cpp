/*
 * Computes CRC-32 byte by byte with a table that the constructor fills for its polynomial.
 * HlpFileChecksum feeds a file through it in blocks of 64 KB and sets the checksum only on
 * success.
 */
#include "common/util/checksum.h"

#include <algorithm>

#include "platform/system/file.h"

namespace util {

CHlpCrc32::CHlpCrc32(DWORD polynomial) {
  DWORD reflected = 0;
  // The table works lowest bit first, so the polynomial is mirrored: 0x04C11DB7 becomes
  // 0xEDB88320.
  for (int bit = 0; bit < 32; ++bit) reflected |= (polynomial >> bit & 1) << (31 - bit);
  for (DWORD byte = 0; byte < table_.size(); ++byte) {
    DWORD value = byte;
    for (int bit = 0; bit < 8; ++bit) value = value >> 1 ^ (value & 1 ? reflected : 0);
    table_[byte] = value;
  }
}

void CHlpCrc32::Update(const void* data, size_t size) {
  const auto* const bytes = static_cast<const BYTE*>(data);
  for (size_t i = 0; i < size; ++i) value_ = value_ >> 8 ^ table_[(value_ ^ bytes[i]) & 0xFF];
}

int HlpFileChecksum(const TextArg& path, DWORD& checksum, bool skip_last_four) {
  sys::File file;
  if (!file.Open(path.Native(), {})) return 0;
  const std::optional<ULONGLONG> size = file.Size();
  if (!size) return 0;
  CHlpCrc32 crc;
  std::array<BYTE, 65536> buffer;
  // The maximum keeps files of under four bytes from wrapping below 0; they count as empty.
  for (ULONGLONG left = skip_last_four ? std::max<ULONGLONG>(*size, 4) - 4 : *size; left > 0;) {
    const std::optional<size_t> read = file.Read(buffer.data(), std::min<ULONGLONG>(left, buffer.size()));
    // No data before `left` is 0 means that the file has become shorter.
    if (!read || *read == 0) return 0;
    crc.Update(buffer.data(), *read);
    left -= *read;
  }
  checksum = crc.Finish();
  return 1;
}

}  // namespace util
