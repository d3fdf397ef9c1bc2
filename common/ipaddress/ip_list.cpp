/*
 * Turns entry texts into a canonical address and a count of leading bits, and tests addresses
 * against them. Both sides are compared in canonical form, whose fixed widths let ForEachPart find
 * the numbers by position. MatchIPEntry needs a prefix from 0 to the bit count of the address,
 * which ParseIPEntry ensures.
 */
#include "common/ipaddress/ip_list.h"

#include <bit>
#include <bitset>
#include <charconv>

#include "common/ipaddress/ip_address.h"

namespace {

constexpr int kMostBits = 128;
using IPBits = std::bitset<kMostBits>;

// The numbers of a canonical text, one after the other.
template <class Use>
void ForEachPart(std::string_view canonical, const Use& use) {
  const bool is_ipv4 = canonical.find('.') != canonical.npos;
  const size_t width = is_ipv4 ? 3 : 4;
  for (size_t start = 0; start < canonical.size(); start += width + 1) {
    unsigned number = 0;
    std::from_chars(canonical.data() + start, canonical.data() + start + width, number, is_ipv4 ? 10 : 16);
    use(number);
  }
}

int MaskToPrefix(std::string_view canonical) {
  int ones = 0;
  ForEachPart(canonical, [&](unsigned part) { ones += std::popcount(part); });
  return ones;
}

// From the highest bit on. Of a decimal part above 255 the lowest 8 bits count.
IPBits IPBitString(std::string_view canonical, bool is_ipv6) {
  const int width = is_ipv6 ? 16 : 8;
  IPBits bits;
  ForEachPart(canonical, [&](unsigned part) { bits = bits << width | IPBits(part & ((1u << width) - 1)); });
  // The 32 bits move to the top, so that one shift in MatchIPEntry serves both kinds of address.
  return is_ipv6 ? bits : bits << (kMostBits - 32);
}

bool MatchIPEntry(const IPEntry& entry, std::string_view canonical, bool is_ipv6) {
  if (entry.is_ipv6 != is_ipv6) return false;
  // Whole decimal parts are compared as text: 300 is not 44.
  if (!is_ipv6 && entry.prefix > 0 && entry.prefix % 8 == 0) {
    // For /24 this is 24 / 8 * 4 - 1 = 11, the length of 010.001.002.
    const size_t length = entry.prefix / 8 * 4 - 1;
    return canonical.substr(0, length) == std::string_view(entry.address).substr(0, length);
  }
  const IPBits different = IPBitString(canonical, is_ipv6) ^ IPBitString(entry.address, is_ipv6);
  // A prefix of 20 leaves the upper 20 bits to compare. A prefix of 0 shifts all 128 out, so each
  // address of the same kind matches.
  return (different >> (kMostBits - entry.prefix)).none();
}

}  // namespace

bool ParseIPEntry(std::string_view text, IPEntry* entry) {
  const size_t backslash = text.find('\\');
  CIPAddress address;
  if (!address.Parse(text.substr(0, backslash))) return false;
  int prefix = address.Prefix();
  if (backslash != text.npos) {
    CIPAddress mask;
    if (!mask.Parse(text.substr(backslash + 1)) || mask.IsIPv6() != address.IsIPv6()) return false;
    prefix = MaskToPrefix(mask.GetCanonicalText());
    // Parts above 255 can bring more ones than the address has bits: 511 has nine, and four of
    // them make 36.
    if (prefix > address.Bits()) return false;
  }
  *entry = {address.GetCanonicalText(), prefix, address.IsIPv6()};
  return true;
}

bool AddIPEntry(std::string_view text, IPList* list) {
  IPEntry entry;
  if (!ParseIPEntry(text, &entry)) return false;
  list->push_back(std::move(entry));
  return true;
}

std::string FormatIPEntry(const IPEntry& entry) {
  return entry.address + "/" + std::to_string(entry.prefix);
}

bool MatchIPList(std::string_view address, const IPList& list) {
  CIPAddress parsed;
  if (list.empty() || !parsed.Parse(address)) return false;
  const std::string canonical = parsed.GetCanonicalText();
  return std::any_of(list.begin(), list.end(),
                     [&](const IPEntry& entry) { return MatchIPEntry(entry, canonical, parsed.IsIPv6()); });
}
