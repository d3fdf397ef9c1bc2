// Lists of addresses and networks, as administrators and mail services write them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

struct IPEntry {
  std::string address;  // canonical text
  int prefix = 0;       // how many leading bits count
  bool is_ipv6 = false;
};
using IPList = std::vector<IPEntry>;

// An address, an address and a prefix (192.0.2.0/24), or an address and a mask (192.0.2.0\255.255.255.0), whose ones
// count wherever they stand. False for any other text; nothing changes then.
bool ParseIPEntry(std::string_view text, IPEntry* entry);
bool AddIPEntry(std::string_view text, IPList* list);

std::string FormatIPEntry(const IPEntry& entry);  // 192.000.002.000/24

// Whether the address lies in an entry of the list. A text that is no address lies in none.
bool MatchIPList(std::string_view address, const IPList& list);
