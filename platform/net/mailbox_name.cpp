/*
 * Writes UTF-16 names in modified UTF-7 and tells whether a text has that form. Printable ASCII
 * stands for itself, except "&", which becomes "&-"; each run of other units is encoded as a
 * whole.
 */
#include "platform/net/mailbox_name.h"

#include <algorithm>

namespace net {
namespace {

constexpr char kAlphabet[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+,";

bool IsPrintable(char16_t unit) {
  return unit >= 0x20 && unit <= 0x7E;
}

std::string EncodeRun(std::u16string_view run) {
  std::string encoded = "&";
  DWORD bits = 0;
  int count = 0;
  for (const char16_t unit : run) {
    // At most 4 bits wait from the unit before, so 16 more fit; used ones drop out at the top.
    bits = bits << 16 | unit;
    for (count += 16; count >= 6; count -= 6) encoded += kAlphabet[bits >> (count - 6) & 63];
  }
  // Zeros fill the last character: U+00E4 gives "AO", and its last 4 bits become "Q".
  if (count > 0) encoded += kAlphabet[bits << (6 - count) & 63];
  return encoded + '-';
}

}  // namespace

std::string EncodeMailboxName(std::u16string_view name) {
  std::string encoded;
  while (!name.empty()) {
    const size_t run = std::ranges::find_if(name, IsPrintable) - name.begin();
    encoded += run > 0 ? EncodeRun(name.substr(0, run)) : name[0] == u'&' ? "&-" : std::string(1, char(name[0]));
    name.remove_prefix(std::max<size_t>(run, 1));
  }
  return encoded;
}

bool IsMailboxName(std::string_view text) {
  if (!std::ranges::all_of(text, IsPrintable)) return false;
  for (size_t start = 0; (start = text.find('&', start)) != text.npos;) {
    // Three characters hold 18 bits, one unit and 2 to spare, and pass; two hold only 12 and fail.
    const size_t end = std::min(text.find_first_not_of(kAlphabet, ++start), text.size());
    // Letters of 16 bits in pieces of six.
    if (end == text.size() || text[end] != '-' || (end - start) * 6 % 16 >= 6) return false;
    start = end;
  }
  return true;
}

}  // namespace net
