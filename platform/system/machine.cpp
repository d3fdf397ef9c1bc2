#include "platform/system/machine.h"

#include <unistd.h>

#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace sys {

std::string HostName() {
  char name[256] = {};
  if (gethostname(name, sizeof name - 1) != 0 || !*name) return "localhost";
  return name;
}

std::u16string ComputerName() {
  const std::string host = HostName();
  return text::ToUpper(text::FromUtf8(host.substr(0, host.find('.')))).substr(0, 15);
}

}  // namespace sys
