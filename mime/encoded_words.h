// RFC 2047 words in header values, and the Base64 text inside them.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/block_decoder.h"

namespace mime {

// Decodes the encoded words of a value; blanks between two of them disappear. Words in an unknown encoding are read in
// the ANSI code page, and so is the text outside, unless it is no UTF-8 and all of it has a meaning in `encoding`.
std::u16string DecodeWords(std::string_view value, DWORD encoding = text::kAnsiText);
// Bytes in a charset that is known by name, or else in the ANSI code page.
std::u16string FromCharset(std::string_view bytes, std::string_view name);
// What stands outside the encoded words.
std::u16string DropWords(std::string_view value);

// UTF-8 text as Base64 words of up to that many characters each, parted by blanks; 0 makes one word.
std::string EncodeWords(std::string_view utf8, size_t characters_per_word);

std::string Base64EncodeString(std::string_view bytes);
// Foreign characters, such as blanks, don't count; neither do bits that fill no byte.
std::string Base64DecodeString(std::string_view text);

}  // namespace mime
