// Names and version of the machine, as all components report them.
#pragma once

#include <string>

#include "platform/text/types.h"

namespace sys {

PLATFORM_API std::string HostName();
// As the hosts file gives it, else the host name. No name server is asked.
PLATFORM_API std::string FullyQualifiedName(const std::string& hosts_file = "/etc/hosts");
PLATFORM_API std::u16string ComputerName();  // first label of the host name, upper case, at most 15 characters

struct PlatformVersion {
  DWORD major = 6;
  DWORD minor = 1;
  DWORD build = 7601;
};

}  // namespace sys
