// Whom the reports list: the users of the local domains, but for those that the administrator has excluded. Case
// doesn't count.
#pragma once

#include <set>

#include "mta/local_domains.h"
#include "platform/text/compare.h"
#include "reports/helper.h"

namespace reports {

// A table of config.mdb, as it was at the last OpenDB.
class ConfigReader {
 public:
  void OpenDB();  // raises a Failure

 protected:
  ConfigReader(const CHelper& helper, const char16_t* table) : helper_(helper), table_(table) {}
  ~ConfigReader() = default;

 private:
  virtual void Read(const com::Ptr<_Recordset>& rows) = 0;

  const CHelper& helper_;
  const char16_t* const table_;
};

class CDomainsDB final : public ConfigReader {
 public:
  explicit CDomainsDB(const CHelper& helper) : ConfigReader(helper, u"domain_list") {}
  bool IsLocalDomain(std::u16string_view address) const {
    return address.find(u'@') != address.npos && domains_.HasDomain(DomainOf(address));
  }

 private:
  void Read(const com::Ptr<_Recordset>& rows) override { domains_.Read(rows); }

  LocalDomains domains_;
};

class CGeneralDB final : public ConfigReader {
 public:
  explicit CGeneralDB(const CHelper& helper) : ConfigReader(helper, u"merge_exclude_users") {}
  bool IsExcludedUser(std::u16string_view address) const { return users_.contains(address); }

 private:
  void Read(const com::Ptr<_Recordset>& rows) override;

  std::set<std::u16string, text::LessNoCase> users_;
};

}  // namespace reports
