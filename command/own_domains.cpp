/*
 * Holds the table's domains in memory, where Has looks them up while the follower has Read replace
 * them.
 */
#include "command/own_domains.h"

OwnDomains::OwnDomains(smtp::Journal journal)
    : follower_(
          "the domains", [this](const auto& config) { Read(config); }, std::move(journal)) {}

void OwnDomains::Read(const com::Ptr<_Connection>& config) {
  // Filled before locking, so that Has doesn't wait for the query.
  LocalDomains domains;
  domains.Read(config->Execute(u"SELECT entry FROM DOMAIN_LIST"));
  const std::lock_guard hold(lock_);
  domains_ = std::move(domains);
}

bool OwnDomains::Has(std::string_view address) const {
  const text::Address wanted(address);
  const std::lock_guard hold(lock_);
  return domains_.Has(wanted);
}
