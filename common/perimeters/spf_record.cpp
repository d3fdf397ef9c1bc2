/*
 * Goes through an SPF record term by term and collects the IPv4 ranges of its ip4 terms, skipping
 * those that do not parse.
 */
#include "common/perimeters/spf_record.h"

#include "common/ipaddress/ip_address.h"
#include "common/spf/record.h"

std::vector<AddressRange> ReadIp4Ranges(std::string_view record) {
  std::vector<AddressRange> ranges;
  while (const std::optional<spf::Term> term = spf::TakeTerm(&record)) {
    if (term->name != "ip4" || !term->rest.starts_with(':')) continue;
    const std::string_view network = term->rest.substr(1, term->rest.find(':', 1) - 1);
    CIPAddress address;
    if (!address.Parse(network) || !address.IsIPv4()) continue;
    ranges.push_back({std::string(network.substr(0, network.find('/'))), address.Prefix()});
  }
  return ranges;
}
