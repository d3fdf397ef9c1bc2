#include "contentservers/tnefsplit/mapi.h"

#include "platform/text/convert.h"

namespace tnefsplit {

std::u16string TextOf(DWORD tag, std::string_view value) {
  if ((tag & 0xFFFF) != PT_UNICODE) return text::FromAnsi(value.substr(0, value.find('\0')));
  // A value lies at any address and may have an odd length.
  std::u16string text(value.size() / 2, u'\0');
  std::memcpy(text.data(), value.data(), text.size() * 2);
  text.resize(std::min(text.find(u'\0'), text.size()));
  return text;
}

}  // namespace tnefsplit
