// Which recipients are the installation's own: those in the domains of the table DOMAIN_LIST, and the postmaster.
// Only A to Z have two forms in a domain: a letter that merely folds to one of them makes another name.
#pragma once

#include <string>
#include <unordered_set>

#include "platform/ado/ado.h"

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
  bool Has(std::u16string_view address) const;
  bool HasDomain(std::u16string_view domain) const;  // a subdomain is not one of them

 private:
  std::unordered_set<std::u16string> domains_;  // in small letters
  bool are_current_ = false;
};

// What follows the last at sign, which is the one that a quoted name cannot hold; the whole address without one.
inline std::u16string_view DomainOf(std::u16string_view address) {
  return address.substr(address.rfind(u'@') + 1);
}
