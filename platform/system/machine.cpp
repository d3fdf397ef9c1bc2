#include "platform/system/machine.h"

#include <unistd.h>

#include <fstream>
#include <iterator>
#include <sstream>

#include "platform/text/compare.h"
#include "platform/text/convert.h"

namespace sys {

std::string HostName() {
  char name[256] = {};
  if (gethostname(name, sizeof name - 1) != 0 || !*name) return "localhost";
  return name;
}

// A line has an address, the host's full name, and its other names.
std::string FullyQualifiedName(const std::string& hosts_file) {
  const std::string host = HostName();
  const auto is_host = [&](const std::string& name) { return text::EqualNoCaseAscii(name, host); };
  std::ifstream hosts(hosts_file);
  for (std::string line; std::getline(hosts, line);) {
    std::istringstream entry(line.substr(0, line.find('#')));
    const std::vector<std::string> words(std::istream_iterator<std::string>(entry), {});
    if (std::ranges::any_of(words, is_host) && words.size() > 1 && words[1].find('.') != line.npos) return words[1];
  }
  return host;
}

std::u16string ComputerName() {
  const std::string host = HostName();
  return text::ToUpper(text::FromUtf8(host.substr(0, host.find('.')))).substr(0, 15);
}

}  // namespace sys
