// What a module reads from the configuration database, over the connection that the engine lends it or another one.
#pragma once

#include <string>
#include <string_view>

#include "modules/framework/module_logger.h"
#include "platform/ado/ado.h"
#include "platform/com/error.h"
#include "platform/text/format.h"

namespace framework {

// The engine's connection. Throws an Exception when the engine has none.
com::Ptr<_Connection> GetConfigDbConnection(const VARIANT* channels);

// Whether a failure is that of the database itself, which a later attempt may find in order, and not of what it holds.
constexpr bool IsDatabaseFailure(HRESULT code) {
  return code == E_FAIL;
}

class OrvelQlDbConfig {
 public:
  OrvelQlDbConfig(const CModuleLogger& logger, com::Ptr<_Connection> connection)
      : logger_(logger), connection_(std::move(connection)) {}

  // The rows that a statement brings, standing on the first. Both throw an HResultException, and the log tells the
  // reason. The values are names of tables and columns.
  template <class... T>
  com::Ptr<_Recordset> Query(std::u16string_view format, const T&... values) const {
    return Open(text::Format(format, values...));
  }
  // Here they are what comes from outside. The statement has a "?" for each.
  com::Ptr<_Recordset> QueryValues(std::u16string_view statement, const std::vector<com::Variant>& values) const;
  // Whether a column may have one of the texts; see platform/ado/look_up.h. Throws as they do.
  bool MayHave(std::u16string_view table, std::u16string_view column, const std::vector<std::u16string>& texts) const;

  // Whether the column, a switch of a feature, is on in some row.
  bool IsModuleEnabled(std::u16string_view column, std::u16string_view table) const;

  // Reads again what is kept here: the administrator's address. When that fails, the old one stays.
  bool Refresh() { return RefreshAdminEmail(); }
  bool RefreshAdminEmail();
  const std::u16string& admin_email() const { return admin_email_; }

  const com::Ptr<_Connection>& GetConnection() const { return connection_; }
  const CModuleLogger& logger() const { return logger_; }

 private:
  com::Ptr<_Recordset> Open(std::u16string_view statement) const;  // empty for an empty statement
  [[noreturn]] void Fail(const _com_error& error) const;

  const CModuleLogger& logger_;
  const com::Ptr<_Connection> connection_;
  std::u16string admin_email_;
};

}  // namespace framework
