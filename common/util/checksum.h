// Checksums of data and files.
#pragma once

#include <array>

#include "common/util/text_arg.h"
#include "platform/text/types.h"

namespace util {

// CRC-32, lowest bit first.
class CHlpCrc32 {
 public:
  explicit CHlpCrc32(DWORD polynomial = 0x04C11DB7);

  void Reset() { value_ = 0xFFFFFFFF; }
  void Update(const void* data, size_t size);
  DWORD Finish() { return value_ = ~value_; }
  DWORD Value() const { return value_; }

 private:
  std::array<DWORD, 256> table_;
  DWORD value_ = 0xFFFFFFFF;
};

// Over the whole file, or over all but its last four bytes, where a file can keep its own checksum. 0 on failure.
int HlpFileChecksum(const TextArg& path, DWORD& checksum, bool skip_last_four = false);

}  // namespace util
