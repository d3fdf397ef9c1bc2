// Stepping through text one character at a time.
#pragma once

#include <string_view>

#include "platform/text/types.h"

namespace text {

constexpr DWORD kUtf8 = 65001;
constexpr char32_t kReplacement = 0xFFFD;
constexpr char32_t kInvalid = 0xFFFFFFFF;

constexpr bool IsSurrogate(char32_t code) {
  return code >= 0xD800 && code < 0xE000;
}

// How many bytes follow this first byte of a UTF-8 character. 0 also for a byte that can't begin one.
constexpr int Utf8More(BYTE lead) {
  return lead < 0xC2 || lead > 0xF4 ? 0 : lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
}

// Takes one character from the front. A byte that is no part of valid UTF-8 is taken alone, as kInvalid.
inline char32_t TakeUtf8(const char*& at, const char* end) {
  const BYTE lead = static_cast<BYTE>(*at++);
  if (lead < 0x80) return lead;
  const int more = Utf8More(lead);
  if (more == 0 || end - at < more) return kInvalid;
  char32_t code = lead & (0x3F >> more);
  for (int i = 0; i < more; ++i) {
    if ((at[i] & 0xC0) != 0x80) return kInvalid;
    code = code << 6 | (at[i] & 0x3F);
  }
  constexpr char32_t kLeast[] = {0, 0x80, 0x800, 0x10000};
  if (code < kLeast[more] || code > 0x10FFFF || IsSurrogate(code)) return kInvalid;
  at += more;
  return code;
}

// Takes one character from the front; half a surrogate pair is taken as it stands.
inline char32_t TakeUtf16(const char16_t*& at, const char16_t* end) {
  const char32_t unit = *at++;
  if ((unit & 0xFC00) != 0xD800 || at == end || (*at & 0xFC00) != 0xDC00) return unit;
  return 0x10000 + ((unit & 0x3FF) << 10 | (*at++ & 0x3FF));
}

// Write one character and return the place behind it. In UTF-8 a surrogate becomes U+FFFD.
inline char* PutUtf8(char32_t code, char* out) {
  if (IsSurrogate(code)) code = kReplacement;
  if (code < 0x80) {
    *out++ = static_cast<char>(code);
  } else if (code < 0x800) {
    *out++ = static_cast<char>(0xC0 | code >> 6);
    *out++ = static_cast<char>(0x80 | (code & 0x3F));
  } else if (code < 0x10000) {
    *out++ = static_cast<char>(0xE0 | code >> 12);
    *out++ = static_cast<char>(0x80 | (code >> 6 & 0x3F));
    *out++ = static_cast<char>(0x80 | (code & 0x3F));
  } else {
    *out++ = static_cast<char>(0xF0 | code >> 18);
    *out++ = static_cast<char>(0x80 | (code >> 12 & 0x3F));
    *out++ = static_cast<char>(0x80 | (code >> 6 & 0x3F));
    *out++ = static_cast<char>(0x80 | (code & 0x3F));
  }
  return out;
}
inline char16_t* PutUtf16(char32_t code, char16_t* out) {
  if (code < 0x10000) {
    *out++ = static_cast<char16_t>(code);
  } else {
    *out++ = static_cast<char16_t>(0xD7C0 + (code >> 10));
    *out++ = static_cast<char16_t>(0xDC00 | (code & 0x3FF));
  }
  return out;
}

// The same for text in the ANSI code page. Every byte gives some character, so none is ever kInvalid.
char32_t TakeAnsi(const char*& at, const char* end);

// By the width of the text, 8 bits meaning ANSI text.
inline char32_t Take(const char16_t*& at, const char16_t* end) {
  return TakeUtf16(at, end);
}
inline char32_t Take(const char*& at, const char* end) {
  return static_cast<BYTE>(*at) < 0x80 ? static_cast<char32_t>(*at++) : TakeAnsi(at, end);
}

// How many bytes at the end of the text begin a character of the code page that isn't complete.
size_t TornBytes(DWORD code_page, std::string_view text);

}  // namespace text
