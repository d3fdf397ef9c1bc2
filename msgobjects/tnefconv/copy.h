// Copying content from stream to stream.
#pragma once

#include <string_view>

#include "platform/com/interfaces.h"

namespace tnefconv {

// Looks at a text that passes by in pieces.
class Utf8Check {
 public:
  void Add(std::string_view piece);
  bool is_valid() const { return valid_ && following_ == 0; }

 private:
  bool valid_ = true;
  int following_ = 0;  // bytes that the last character still needs
  BYTE least_ = 0x80;  // what the next of them can be
  BYTE most_ = 0xBF;
};

// The whole source, to the target's position. The source is at its start again afterwards.
void CopyStream(IStream& from, IStream& to, Utf8Check* check = nullptr);

}  // namespace tnefconv
