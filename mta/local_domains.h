// Which recipients are the installation's own: those in the domains of the table DOMAIN_LIST, and the postmaster.
#pragma once

#include <set>

#include "platform/ado/ado.h"
#include "platform/text/address.h"

class LocalDomains {
 public:
  // What was read before stays in force until it is read again.
  void Forget() { are_current_ = false; }
  bool are_current() const { return are_current_; }
  // Reads the records again, also for the others that use the set. A failure is raised as a _com_error.
  void Read(const com::Ptr<_Recordset>& records);

  bool empty() const { return domains_.empty(); }
  size_t size() const { return domains_.size(); }
  auto begin() const { return domains_.begin(); }
  auto end() const { return domains_.end(); }
  bool Has(const text::Address& address) const;
  bool Has(const text::Domain& domain) const { return domains_.contains(domain); }  // a subdomain is not one of them

 private:
  std::set<text::Domain> domains_;
  bool are_current_ = false;
};
