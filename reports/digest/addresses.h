// Lists of addresses as the digest functions take and give them: parted by semicolons.
#pragma once

#include <string_view>
#include <vector>

namespace reports {

inline std::vector<std::u16string_view> SplitAddresses(std::u16string_view list) {
  std::vector<std::u16string_view> addresses;
  for (size_t start = 0; (start = list.find_first_not_of(u';', start)) != list.npos;) {
    addresses.push_back(list.substr(start, list.find(u';', start) - start));
    start += addresses.back().size();
  }
  return addresses;
}

// It is a display name, and gets no digest.
inline bool BeginsWithQuote(std::u16string_view address) {
  return address.starts_with(u'"');
}

}  // namespace reports
