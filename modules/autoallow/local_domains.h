// The organisation's own domains, whose addresses are not learnt. A subdomain is not one of them.
#pragma once

#include <set>
#include <string>

#include "common/util/hash.h"
#include "modules/framework/module_logger.h"
#include "platform/ado/ado.h"

namespace autoallow {

class OrvelLocalDomains {
 public:
  explicit OrvelLocalDomains(const framework::CModuleLogger& logger) : logger_(logger) {}

  // Takes them from the engine. False when an error has ended that; the old ones then stay, as they do when it has
  // none.
  bool Refresh(const VARIANT* channels);
  bool IsLocalDomain(std::u16string_view domain) const;

 private:
  void Read(_Recordset& records);

  const framework::CModuleLogger& logger_;
  std::set<std::u16string, LessByHash> domains_;  // with A to Z in lower case
};

}  // namespace autoallow
