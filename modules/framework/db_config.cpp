/*
 * Runs a module's statements over one ADO connection. Failures in Open, QueryValues and MayHave go
 * through Fail, which logs the description and throws an HResultException; RefreshAdminEmail
 * reports a _com_error by returning false.
 */
#include "modules/framework/db_config.h"

#include "modules/framework/exception.h"
#include "modules/framework/text.h"
#include "mta/module.h"
#include "platform/ado/look_up.h"

namespace framework {

com::Ptr<_Connection> GetConfigDbConnection(const VARIANT* channels) {
  const VARIANT& channel = channels[QLCHAN_CONFIGDB_CONN];
  if (channel.vt != VT_DISPATCH) {
    // The text shows 1 for an empty slot and 2 for one of another type.
    const int reason = channel.vt == VT_EMPTY ? 1 : 2;
    throw Exception(text::Format(u"Failed to get Configuration DB channel (%d)", reason), u"GetConfigDbConnection");
  }
  auto connection = com::Variant(channel).Object<_Connection>();
  // A VT_DISPATCH slot may still hold a null pointer, so the type check alone isn't enough.
  if (!connection) com::RaiseNullPointer();
  return connection;
}

com::Ptr<_Recordset> OrvelQlDbConfig::Open(std::u16string_view statement) const {
  if (statement.empty()) return {};
  auto records = ado::NewRecordset();
  try {
    records->Open(statement, connection_, ado::Lock::kOptimistic);
  } catch (const _com_error& error) {
    Fail(error);
  }
  return records;
}

com::Ptr<_Recordset> OrvelQlDbConfig::QueryValues(std::u16string_view statement,
                                                  const std::vector<com::Variant>& values) const {
  try {
    return ado::LookUp(connection_, statement, values);
  } catch (const _com_error& error) {
    Fail(error);
  }
}

bool OrvelQlDbConfig::MayHave(std::u16string_view table, std::u16string_view column,
                              const std::vector<std::u16string>& texts) const {
  try {
    return ado::MayHave(connection_, table, column, texts);
  } catch (const _com_error& error) {
    Fail(error);
  }
}

// The code goes on unchanged, because IsDatabaseFailure judges by it whether the settings are to
// be read again at a later message.
void OrvelQlDbConfig::Fail(const _com_error& error) const {
  logger_.WriteErrorF(u"%s", error.Description());
  throw HResultException(u"Failed to open recordset", error.Error(), u"OrvelQlDbConfig::Query");
}

bool OrvelQlDbConfig::IsModuleEnabled(std::u16string_view column, std::u16string_view table) const {
  // An empty name would give a broken statement, so it counts as off. For column x and table t the
  // statement is SELECT x FROM t WHERE x <> 0, which passes over rows with NULL.
  return !column.empty() && Query(u"SELECT %s FROM %s WHERE %s <> 0", column, table, column)->RecordCount() > 0;
}

bool OrvelQlDbConfig::RefreshAdminEmail() {
  if (!connection_) {
    DebugPrint(u"[RefreshAdminEmail] DbConnection is not set ...");
    return false;
  }
  try {
    const auto records = ado::NewRecordset();
    records->Open(u"administrator", connection_);
    // Nothing is assigned until the value has been read, so an error leaves the old address whole.
    admin_email_ = records->Field(u"Object_ID").Text();
  } catch (const _com_error& error) {
    DebugPrint(u"[%s:%d] _com_error exception: '%s' (0x%X)", u"OrvelQlDbConfig::RefreshAdminEmail", __LINE__,
               error.ErrorMessage(), error.Error());
    return false;
  }
  DebugPrint(u"[RefreshAdminEmail] Administrator email: %s", admin_email_);
  return true;
}

}  // namespace framework
