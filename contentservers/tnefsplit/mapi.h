// MAPI properties as both formats hold them: a tag names the property in its high half and the type in its low one.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace tnefsplit {

enum MapiType : WORD {
  PT_UNSPECIFIED = 0,
  PT_NULL = 1,
  PT_I2 = 2,
  PT_LONG = 3,
  PT_R4 = 4,
  PT_DOUBLE = 5,
  PT_CURRENCY = 6,
  PT_APPTIME = 7,
  PT_ERROR = 10,
  PT_BOOLEAN = 11,
  PT_OBJECT = 13,
  PT_I8 = 20,
  PT_STRING8 = 30,
  PT_UNICODE = 31,
  PT_SYSTIME = 64,
  PT_CLSID = 72,
  PT_BINARY = 258,
  PT_MULTIPLE = 0x1000,  // a flag
};

// A text property has two tags, one for 8-bit text and one for UTF-16.
constexpr DWORD WideTag(DWORD tag) {
  return tag | 1;
}

enum MapiTag : DWORD {
  PR_IMPORTANCE = 0x00170003,
  PR_MESSAGE_CLASS = 0x001A001E,
  PR_PRIORITY = 0x00260003,
  PR_SUBJECT = 0x0037001E,
  PR_CLIENT_SUBMIT_TIME = 0x00390040,
  PR_TNEF_CORRELATION_KEY = 0x007F0102,
  PR_RECIPIENT_TYPE = 0x0C150003,
  PR_SENDER_NAME = 0x0C1A001E,
  PR_SENDER_ADDRTYPE = 0x0C1E001E,
  PR_SENDER_EMAIL_ADDRESS = 0x0C1F001E,
  PR_HASATTACH = 0x0E1B000B,
  PR_ATTACH_SIZE = 0x0E200003,
  PR_BODY = 0x1000001E,
  PR_RTF_COMPRESSED = 0x10090102,
  PR_BODY_HTML = 0x1013001E,
  PR_HTML = 0x10130102,
  PR_DISPLAY_NAME = 0x3001001E,
  PR_ADDRTYPE = 0x3002001E,
  PR_EMAIL_ADDRESS = 0x3003001E,
  PR_ATTACH_DATA_BIN = 0x37010102,
  PR_ATTACH_DATA_OBJ = 0x3701000D,
  PR_ATTACH_EXTENSION = 0x3703001E,
  PR_ATTACH_FILENAME = 0x3704001E,
  PR_ATTACH_METHOD = 0x37050003,
  PR_ATTACH_LONG_FILENAME = 0x3707001E,
  PR_ATTACH_PATHNAME = 0x3708001E,
  PR_RENDERING_POSITION = 0x370B0003,
  PR_ATTACH_TRANSPORT_NAME = 0x370C001E,
  PR_ATTACH_LONG_PATHNAME = 0x370D001E,
  PR_ATTACH_MIME_TAG = 0x370E001E,
  PR_ATTACH_CONTENT_ID = 0x3712001E,
  PR_ATTACH_FLAGS = 0x37140003,
  PR_INTERNET_CPID = 0x3FDE0003,
  PR_ATTACHMENT_HIDDEN = 0x7FFE000B,
};

template <size_t count, size_t more>
constexpr std::array<DWORD, count + more> JoinTags(const std::array<DWORD, count>& tags,
                                                   const std::array<DWORD, more>& more_tags) {
  std::array<DWORD, count + more> all{};
  std::ranges::copy(more_tags, std::ranges::copy(tags, all.begin()).out);
  return all;
}
constexpr bool Contains(std::span<const DWORD> tags, DWORD tag) {
  return std::ranges::find(tags, tag) != tags.end();
}

// The text of a property of either type, up to its first zero.
std::u16string TextOf(DWORD tag, std::string_view value);

// The number in the first bytes.
template <class Number>
Number NumberOf(std::string_view value) {
  Number number = 0;
  value.copy(reinterpret_cast<char*>(&number), sizeof number);
  return number;
}

}  // namespace tnefsplit
