// The organisation's own domains, whose addresses are not learnt.
#pragma once

#include "modules/framework/module_logger.h"
#include "mta/local_domains.h"

namespace autoallow {

class OrvelLocalDomains {
 public:
  explicit OrvelLocalDomains(const framework::CModuleLogger& logger) : logger_(logger) {}

  // Takes them from the engine. False when an error has ended that; the old ones then stay, as they do when it has
  // none.
  bool Refresh(const VARIANT* channels);
  bool IsLocalDomain(const text::Domain& domain) const { return domains_.Has(domain); }

 private:
  const framework::CModuleLogger& logger_;
  LocalDomains domains_;
};

}  // namespace autoallow
