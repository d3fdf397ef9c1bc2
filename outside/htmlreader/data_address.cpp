/*
 * Tells by the first characters of an address whether it holds a page, and takes that page out as
 * text. HoldsPage is the cheap test and HeldPage does the work: what stands before the first comma
 * names type and charset, and what stands behind it is unescaped, freed from base64 if the type
 * ends with that word, and decoded.
 */
#include "outside/htmlreader/data_address.h"

#include <algorithm>

#include "platform/net/url.h"
#include "platform/text/base64.h"
#include "platform/text/characters.h"
#include "platform/text/charset.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"
#include "platform/text/starts.h"

namespace html {
namespace {

// Browsers pass over a zero; for most others it ends a text.
std::string BytesOf(std::string_view escaped) {
  constexpr std::string_view kZero = "%00";
  std::string bytes;
  while (!escaped.empty()) {
    const size_t end = std::min(escaped.find(kZero), escaped.size());
    bytes += net::UnescapeUrl(escaped.substr(0, end));
    // The last stretch has no "%00" behind it, so end + 3 would pass the end, which remove_prefix
    // does not allow.
    escaped.remove_prefix(std::min(end + kZero.size(), escaped.size()));
  }
  return bytes;
}

// Empty if none is named.
std::string_view CharsetIn(std::string_view type) {
  constexpr std::string_view kName = "charset=";
  const size_t name = type.find(kName);
  if (name == type.npos) return {};
  type.remove_prefix(name + kName.size());
  return type.substr(0, type.find(';'));
}

}  // namespace

bool HoldsPage(std::u16string_view address) {
  constexpr std::u16string_view kScheme = u"data:";
  constexpr size_t kEnough = 100;  // for all types, and many blanks
  constexpr std::u16string_view kTypes[] = {u"text/", u"application/xhtml", u"application/xml", u"image/svg", u",",
                                            u";"};
  if (!text::StartsNoCaseAscii(address, kScheme)) return false;
  address = text::Trim(address.substr(kScheme.size(), kEnough));
  // A type that is left out, as in "data:,x", means text, and so "," and ";" count. So does an
  // address with nothing but blanks in these 100 characters.
  return address.empty() ||
         std::ranges::any_of(kTypes, [&](auto type) { return text::StartsNoCaseAscii(address, type); });
}

std::u16string HeldPage(std::u16string_view address) {
  const size_t comma = std::min(address.find(u','), address.size());
  const std::string type = text::ToLowerAscii(text::ToUtf8(address.substr(0, comma)));
  // Escapes go first, since "+", "/" and "=" of base64 may be written as "%2B", "%2F" and "%3D".
  std::string bytes = BytesOf(text::ToUtf8(address.substr(std::min(comma + 1, address.size()))));
  if (text::Trim(std::string_view(type).substr(type.rfind(';') + 1)) == "base64") {
    std::erase_if(bytes, text::IsSpace<char>);
    bytes = text::FromBase64(bytes);
  }
  return text::Decode(text::EncodingOfText(CharsetIn(type), true, bytes).value_or(text::kUtf8), bytes).value_or(u"");
}

}  // namespace html
