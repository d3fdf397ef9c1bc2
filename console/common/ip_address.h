// Whether what a person has typed is an IP address, with or without "/" and a prefix length.
#pragma once

#include <string>
#include <string_view>

#include "platform/text/types.h"

namespace console {

class IPAddress {
 public:
  // Only splits the text. E_FAIL for an empty one, and nothing changes.
  HRESULT Parse(std::string_view text);

  bool IsValidV4() const;  // its numbers may go up to 999
  bool IsValidV6() const;

 private:
  std::string address_;
  LONGLONG prefix_ = -1;
};

// Of either kind, and as the filters can read it: a prefix length is digits alone.
bool IsValidIPAddress(std::u16string_view text);

}  // namespace console
