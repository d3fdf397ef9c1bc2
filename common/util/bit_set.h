// Bits numbered 0 to n, in bytes whose highest bit comes first.
#pragma once

#include <vector>

#include "platform/text/types.h"

namespace util {

class CHlpBitSet {
 public:
  explicit CHlpBitSet(size_t last) : last_(last), bytes_((last + 8) / 8) {}

  // An index behind the last bit reads as 0 and is not set.
  int Test(size_t index) const { return index <= last_ && bytes_[index / 8] & Mask(index); }
  void Set(size_t index, bool on = true) {
    if (index > last_) return;
    BYTE& byte = bytes_[index / 8];
    byte = on ? byte | Mask(index) : byte & ~Mask(index);
  }
  void ClearAll() { bytes_.assign(bytes_.size(), 0); }

  const BYTE* Data() const { return bytes_.data(); }

 private:
  static BYTE Mask(size_t index) { return BYTE(0x80 >> index % 8); }

  size_t last_;
  std::vector<BYTE> bytes_;
};

}  // namespace util
