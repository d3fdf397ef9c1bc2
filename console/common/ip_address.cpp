/*
 * Splits an address at its slash and judges the two parts separately, the address by its form and
 * the prefix length by an upper limit. Parse must come first, as both checks read what it has
 * stored.
 */
#include "console/common/ip_address.h"

#include <cstdlib>

#include "common/ipaddress/ip_address.h"
#include "platform/system/error.h"
#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace console {

HRESULT IPAddress::Parse(std::string_view text) {
  if (text.empty()) return E_FAIL;
  const size_t slash = text.find('/');
  address_ = text.substr(0, slash);
  // Without a slash this is -1, which passes both upper limits.
  prefix_ = slash == text.npos ? -1 : std::strtoll(std::string(text.substr(slash + 1)).c_str(), nullptr, 10);
  return S_OK;
}

bool IPAddress::IsValidV4() const {
  IPParts parts;
  const auto is_byte = [](const std::string& part) { return std::atoi(part.c_str()) <= 255; };
  return SplitIPv4(address_, &parts) && std::ranges::all_of(parts, is_byte) && prefix_ <= 32;
}

bool IPAddress::IsValidV6() const {
  IPParts parts;
  return SplitIPv6(address_, &parts) && prefix_ <= 128;
}

bool IsValidIPAddress(std::u16string_view text) {
  if (const size_t slash = text.find('/'); slash != text.npos) {
    const std::u16string_view prefix = text.substr(slash + 1);
    // Needed because strtoll reads "x" and "0x10" as 0 and accepts "-1", all of which would pass
    // the limits.
    if (prefix.empty() || !std::ranges::all_of(prefix, text::IsDigit<char16_t>)) return false;
  }
  IPAddress address;
  return SUCCEEDED(address.Parse(text::ToAnsi(text))) && (address.IsValidV4() || address.IsValidV6());
}

}  // namespace console
