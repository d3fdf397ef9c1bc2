// A UTF-8 codec for texts that are taken unit by unit: a surrogate becomes a sequence of its own. It reads and writes
// sequences of one to six bytes, but every conversion skips invalid bytes and drops code points above U+FFFF.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace util {

constexpr size_t kAnyRoom = std::string::npos;

// The sequence at the start of the text: its length, or -1 when the first byte begins none.
int HlpUtf8Decode(std::string_view utf8, DWORD& code_point);

// Up to six bytes and their count. 0 for a code point above U+FFFF, which is written all the same.
int HlpUtf8Encode(DWORD code_point, char* bytes, int& count);

// Keeps only what the conversions would keep.
void HlpUtf8Clean(std::string& utf8);

// Bytes that the text takes in UTF-8. An 8-bit text is Latin-1 here.
size_t HlpUtf8Length(std::string_view latin1);
size_t HlpUtf8Length(std::u16string_view text);
size_t HlpUtf8Length(std::u32string_view text);

size_t HlpUtf8CountChars(std::string_view utf8);
int HlpUtf8IsLatin1(std::string_view utf8);
int HlpUtf8IsBmp(std::string_view utf8);

// The room counts the characters of the whole result and one for a terminator. What does not fit is left out, never
// half a sequence, and the result is 0.
int HlpUtf8ToUtf32(std::string_view utf8, std::u32string& text, size_t room = kAnyRoom);
int HlpUtf8ToUtf16(std::string_view utf8, std::u16string& text, size_t room = kAnyRoom);
int HlpUtf8ToLatin1(std::string_view utf8, std::string& latin1, size_t room = kAnyRoom);

int HlpUtf32ToUtf8(std::u32string_view text, std::string& utf8, size_t room = kAnyRoom);
int HlpUtf16ToUtf8(std::u16string_view text, std::string& utf8, size_t room = kAnyRoom);
int HlpLatin1ToUtf8(std::string_view latin1, std::string& utf8, size_t room = kAnyRoom);

int HlpUtf8AppendUtf32(std::string& utf8, std::u32string_view text, size_t room = kAnyRoom);
int HlpUtf8AppendUtf16(std::string& utf8, std::u16string_view text, size_t room = kAnyRoom);
int HlpUtf8AppendLatin1(std::string& utf8, std::string_view latin1, size_t room = kAnyRoom);
int HlpUtf8AppendBytes(std::string& utf8, std::string_view more_utf8, size_t room = kAnyRoom);

}  // namespace util
