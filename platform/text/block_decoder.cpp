/*
 * Decodes blocks in one of two ways, fixed at construction. Without an ICU converter, the bytes
 * are read as UTF-8 and a torn character waits in `torn_`; otherwise the converter itself holds
 * what is unfinished. So one object serves one text, its blocks must come in order, and the last
 * call, even one without bytes, ends the text.
 */
#include "platform/text/block_decoder.h"

#include <stdexcept>

#include "platform/text/characters.h"
#include "platform/text/convert.h"
#include "platform/text/converter.h"

namespace text {

BlockDecoder::BlockDecoder(DWORD code_page) : is_ansi_(code_page == kAnsiText), converter_(nullptr, ucnv_close) {
  if (is_ansi_) code_page = AnsiCodePage();
  if (code_page == kUtf8) return;
  converter_.reset(OpenConverter(code_page).orphan());
  if (!converter_) throw std::invalid_argument("unknown code page " + std::to_string(code_page));
}

std::u16string BlockDecoder::Decode(std::string_view bytes, bool is_last) {
  return converter_ ? Convert(bytes, is_last) : DecodeUtf8(bytes, is_last);
}

std::u16string BlockDecoder::DecodeUtf8(std::string_view bytes, bool is_last) {
  std::string joined = std::exchange(torn_, {});
  if (!joined.empty()) bytes = joined.append(bytes);
  // At the end of ANSI text, the start of a UTF-8 character is text of windows-1252.
  if (is_ansi_ && is_last) return FromAnsi(bytes);
  const std::string_view whole = bytes.substr(0, bytes.size() - TornBytes(kUtf8, bytes));
  // `bytes` may point into `joined`, which therefore has to live until the return.
  torn_ = bytes.substr(whole.size());
  return is_ansi_ ? FromAnsi(whole) : FromUtf8(whole);
}

std::u16string BlockDecoder::Convert(std::string_view bytes, bool is_last) {
  std::u16string text;
  const char* from = bytes.empty() ? "" : bytes.data();
  const char* const end = from + bytes.size();
  for (UErrorCode error = U_BUFFER_OVERFLOW_ERROR; error == U_BUFFER_OVERFLOW_ERROR;) {
    constexpr size_t kRoomForHeldCharacters = 16;
    const size_t used = text.size();
    // The spare room lets an empty last block still bring out what the converter holds. If it is
    // too small, the next pass goes on from `from`.
    text.resize(used + size_t(end - from) + kRoomForHeldCharacters);
    char16_t* to = text.data() + used;
    error = U_ZERO_ERROR;
    ucnv_toUnicode(converter_.get(), &to, text.data() + text.size(), &from, end, nullptr, is_last, &error);
    text.resize(size_t(to - text.data()));
  }
  return text;
}

}  // namespace text
