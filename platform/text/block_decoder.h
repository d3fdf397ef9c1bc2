// Decodes a text that comes in blocks. A character that is torn by a block's end, and the shift state of a charset like
// iso-2022-jp, are kept for the next block, so the result is that of text::Decode or text::FromAnsi for the whole.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/text/types.h"

struct UConverter;

namespace text {

constexpr DWORD kAnsiText = 0;  // in place of a code page: as FromAnsi reads it

class PLATFORM_API BlockDecoder {
 public:
  // Throws std::invalid_argument for an unknown code page.
  explicit BlockDecoder(DWORD code_page);

  // The text of the next block, which may be empty. Malformed input becomes U+FFFD.
  std::u16string Decode(std::string_view bytes, bool is_last);

 private:
  std::u16string DecodeUtf8(std::string_view bytes, bool is_last);
  std::u16string Convert(std::string_view bytes, bool is_last);

  const bool is_ansi_;
  std::unique_ptr<UConverter, void (*)(UConverter*)> converter_;  // none for UTF-8
  std::string torn_;                                              // of UTF-8
};

}  // namespace text
