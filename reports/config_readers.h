// Whom the reports list: the users of the local domains, but for those that the administrator has excluded.
#pragma once

#include <set>

#include "mta/local_domains.h"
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
  // Of a record, which may hold anything.
  bool IsLocalDomain(std::u16string_view address) const {
    const size_t at = address.rfind(u'@');
    return at != address.npos && domains_.Has(text::Domain(address.substr(at + 1)));
  }

 private:
  void Read(const com::Ptr<_Recordset>& rows) override { domains_.Read(rows); }

  LocalDomains domains_;
};

class CGeneralDB final : public ConfigReader {
 public:
  explicit CGeneralDB(const CHelper& helper) : ConfigReader(helper, u"merge_exclude_users") {}
  bool IsExcludedUser(const text::Address& address) const { return users_.contains(address); }

 private:
  void Read(const com::Ptr<_Recordset>& rows) override;

  std::set<text::Address> users_;
};

}  // namespace reports
