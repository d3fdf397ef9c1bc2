/*
 * Turns the bytes of a document into UTF-16 text and back. The same `is_unicode` has to serve both
 * ways, or the bytes come out in another encoding.
 */
#include "contentservers/htmlclean/stream_text.h"

#include <cstring>

#include "platform/text/convert.h"

namespace htmlclean {

bool IsUnicode(std::string_view content) {
  if (content.starts_with("\xFF\xFE")) return true;
  size_t units = 0;
  size_t below_256 = 0;
  // Looks at the high bytes of up to 16 little-endian units. More than half must be zero, so empty
  // content counts as 8-bit.
  for (size_t i = 1; i < std::min<size_t>(content.size(), 32); i += 2) {
    ++units;
    below_256 += content[i] == 0;
  }
  return below_256 * 2 > units;
}

std::u16string DecodeContent(std::string_view content, bool is_unicode) {
  if (!is_unicode) return text::NarrowToWide(content);
  std::u16string text(content.size() / 2, u'\0');
  std::memcpy(text.data(), content.data(), text.size() * 2);
  return text;
}

std::string EncodeContent(std::u16string_view text, bool is_unicode) {
  if (is_unicode) return std::string(reinterpret_cast<const char*>(text.data()), text.size() * 2);
  std::string content;
  content.reserve(text.size());
  for (size_t at = 0; at < text.size();) {
    size_t end = at;
    while (end < text.size() && text[end] > 0xFF) ++end;
    // The whole run is converted at once, which keeps surrogate pairs together.
    if (end > at) {
      content += text::ToAnsi(text.substr(at, end - at));
      at = end;
    } else {
      content += char(text[at++]);
    }
  }
  return content;
}

}  // namespace htmlclean
