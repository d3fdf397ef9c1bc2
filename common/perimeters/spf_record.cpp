#include "common/perimeters/spf_record.h"

#include "common/ipaddress/ip_address.h"

namespace {

constexpr std::string_view kVersion = "v=spf1";
constexpr std::string_view kIp4 = "ip4:";

bool ParseIp4Range(std::string_view text, AddressRange* range) {
  CIPAddress address;
  if (!address.Parse(text) || !address.IsIPv4()) return false;
  *range = {std::string(text.substr(0, text.find('/'))), address.Prefix()};
  return true;
}

}  // namespace

bool IsSpfRecord(std::string_view text) {
  return text == kVersion || (text.starts_with(kVersion) && text[kVersion.size()] == ' ');
}

std::vector<AddressRange> ReadIp4Ranges(std::string_view record) {
  std::vector<AddressRange> ranges;
  while (!record.empty()) {
    std::string_view term = record.substr(0, record.find(' '));
    record.remove_prefix(std::min(term.size() + 1, record.size()));
    if (!term.empty() && std::string_view("+-?~").find(term[0]) != std::string_view::npos) term.remove_prefix(1);
    if (!term.starts_with(kIp4)) continue;
    term.remove_prefix(std::min(term.find_first_not_of(':', kIp4.size()), term.size()));
    if (AddressRange range; ParseIp4Range(term.substr(0, term.find(':')), &range)) ranges.push_back(range);
  }
  return ranges;
}
