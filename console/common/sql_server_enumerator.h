// The PostgreSQL servers that a page can offer. They cannot be browsed for, so these are the ones that run on this
// machine, and those that the settings name already.
#pragma once

#include <string>
#include <vector>

#include "platform/text/types.h"

namespace console {

class CSQLServerEnumerator {
 public:
  explicit CSQLServerEnumerator(std::string socket_folder = "/var/run/postgresql");
  ~CSQLServerEnumerator();

  // Each once, as "host" or "host:port". On the console's own thread.
  HRESULT Enumerate(std::vector<std::u16string>* servers) const;

 private:
  const std::string socket_folder_;
};

}  // namespace console
