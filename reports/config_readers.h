// Whom the reports list: the users of the local domains, but for those that the administrator has excluded. Case
// doesn't count.
#pragma once

#include <set>

#include "platform/text/compare.h"
#include "reports/helper.h"

namespace reports {

// The column `entry` of a table in config.mdb, as it was at the last OpenDB.
class ConfigEntries {
 public:
  void OpenDB();  // raises a Failure

 protected:
  ConfigEntries(const CHelper& helper, const char16_t* table) : helper_(helper), table_(table) {}
  bool Has(std::u16string_view entry) const { return entries_.contains(entry); }

 private:
  const CHelper& helper_;
  const char16_t* const table_;
  std::set<std::u16string, text::LessNoCase> entries_;
};

class CDomainsDB : public ConfigEntries {
 public:
  explicit CDomainsDB(const CHelper& helper) : ConfigEntries(helper, u"domain_list") {}
  bool IsLocalDomain(std::u16string_view address) const {
    const size_t at = address.find(u'@');
    return at != address.npos && Has(address.substr(at + 1));
  }
};

class CGeneralDB : public ConfigEntries {
 public:
  explicit CGeneralDB(const CHelper& helper) : ConfigEntries(helper, u"merge_exclude_users") {}
  bool IsExcludedUser(std::u16string_view address) const { return Has(address); }
};

}  // namespace reports
