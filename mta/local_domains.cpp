/*
 * Reads the installation's domains from a recordset and looks up addresses in them.
 */
#include "mta/local_domains.h"

void LocalDomains::Read(const com::Ptr<_Recordset>& records) {
  records->Requery();
  // Filled aside, so that an error midway leaves the former set in force.
  std::set<text::Domain> domains;
  for (; !records->Eof(); records->MoveNext()) domains.emplace(records->Field(u"entry").Text());
  // An empty entry would count in size() and match an empty domain.
  domains.erase(text::Domain());
  domains_ = std::move(domains);
  are_current_ = true;
}

bool LocalDomains::Has(const text::Address& address) const {
  static const text::Address kPostmaster(u"postmaster");
  const text::Domain domain = address.domain();
  return domain.empty() ? address == kPostmaster : domains_.contains(domain);
}
