// Charsets and code pages of mail, over ICU. Names mean the old platform's code pages, which are wider than the
// standards of the same name: gb2312 is all of 936, shift_jis is 932.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace text {

struct Charset {
  std::string name;  // canonical, lower case
  DWORD family;      // by which languages are recognised: 1252 for iso-8859-1, 932 for iso-2022-jp, 1200 for utf-8
  DWORD encoding;    // by which bytes are decoded: 28591, 50220, 65001
};

// By name or alias, in any case. Nothing for an unknown or empty name.
PLATFORM_API std::optional<Charset> FindCharset(std::string_view name);

// Of a page without a label: that of <meta charset="..."> or its older form. Nothing for us-ascii and Unicode, which
// text::FromAnsi reads as well.
PLATFORM_API std::optional<Charset> CharsetInPage(std::string_view page);

// Whether the label of a mail's text says how to decode it. Much of what calls itself us-ascii is not: that is for
// text::FromAnsi, as is text without a label.
inline bool TellsEncoding(const std::optional<Charset>& label) {
  return label && label->name != "us-ascii";
}

// "utf-16" leaves the order of the bytes open. A mark at the text's start tells it, or else where the zeros of its
// ASCII characters stand.
PLATFORM_API DWORD WithByteOrder(DWORD encoding, std::string_view start);

// How to decode a text of a mail that has this label and begins like this; nothing when that is for text::FromAnsi.
PLATFORM_API std::optional<DWORD> EncodingOfText(std::string_view label, bool is_page, std::string_view start);

// The charset name under which the very bytes of a code page can be sent: windows-1251 for 1251.
PLATFORM_API std::optional<std::string> CharsetOfCodePage(DWORD code_page);

// Whole texts. Malformed input is replaced and the conversion goes on; a character torn off at the end is dropped.
// Nothing for an unknown code page.
PLATFORM_API std::optional<std::u16string> Decode(DWORD code_page, std::string_view bytes);
PLATFORM_API std::optional<std::string> Encode(DWORD code_page, std::u16string_view text);

struct LanguageGroup {
  DWORD id;  // 1 to 17
  DWORD ansi;
  DWORD oem;
};
PLATFORM_API std::span<const LanguageGroup> LanguageGroups();

}  // namespace text
