// The block list names no host in the clear. The record of a host is filed under a digest of its name, and holds the
// patterns of its phishing links, enciphered with that name. The key string has to be that of the list's maker.
#pragma once

#include <string>
#include <vector>

namespace blocklist {

std::string RecordKey(const std::string& key_string, std::string_view host);

// None for a value that is too short to be a record.
std::vector<std::string> ReadRecord(const std::string& key_string, std::string_view host, std::string_view value);

}  // namespace blocklist
