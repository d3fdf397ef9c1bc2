// The parts of an SPF record that tell which servers send for a domain by their addresses.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct AddressRange {
  std::string address;  // as written
  int prefix;
};

// The usable ip4 terms, whatever their qualifier. Nothing else counts, and no other record is looked up.
std::vector<AddressRange> ReadIp4Ranges(std::string_view spf_record);
