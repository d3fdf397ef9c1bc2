/*
 * Reads or writes an on/off column in the first row of a table, over the connection given to Init.
 * GetStatus and SetStatus both go through WithFirstRow, which opens the recordset, logs the steps
 * and turns exceptions into an HRESULT; they add just the lambda that touches the column. Until
 * Init has supplied a connection, both return E_FAIL.
 */
#include "console/common/feature_switch.h"

#include "console/common/failure.h"
#include "console/common/settings.h"
#include "platform/system/error.h"

namespace console {
namespace {

// An operation, and its words in the log.
struct Access {
  ado::Lock lock;
  const char16_t *function, *doing, *failed_at;
};
constexpr Access kGet = {ado::Lock::kReadOnly, u"CFeatureEDWrapper::GetStatus", u"loading", u"getting"};
// SetStatus calls Update, which a read-only recordset would refuse.
constexpr Access kSet = {ado::Lock::kOptimistic, u"CFeatureEDWrapper::SetStatus", u"setting", u"setting"};

const char16_t* StateName(bool enabled) {
  return enabled ? u"ENABLED" : u"DISABLED";
}

HRESULT WithFirstRow(const com::Ptr<_Connection>& connection, const Access& access, const std::u16string& table,
                     const std::u16string& column, const std::function<void(_Recordset&)>& work) {
  const CConsoleSettings& settings = g_consoleSettings;
  settings.Log(kInfo, u"%s(%s, %s) >>", access.function, table, column);
  if (!connection) {
    settings.Log(kError, u"%s() - m_spConnection not initialized!", access.function);
    return E_FAIL;
  }
  const std::optional<Failure> failure = FailureOf([&] {
    const com::Ptr<_Recordset> row = ado::NewRecordset();
    row->Open(u"SELECT * FROM " + table, connection, access.lock);
    // This leaves the lambda, not the function: no failure is recorded, `work` is not run, the
    // closing line is still logged and the result is S_OK.
    if (row->Eof()) return settings.Log(kInfo, u"%s() - no entries to load", access.function);
    settings.Log(kInfo, u"%s() - %s enabled/disabled setting...", access.function, access.doing);
    work(*row);
    settings.Log(kInfo, u"%s() - %s enabled/disabled setting...ok", access.function, access.doing);
  });
  if (failure) {
    settings.Log(kError, u"%s() - Error %s enabled/disabled setting (0x%X) %s", access.function, access.failed_at,
                 failure->code, failure->reason);
  }
  settings.Log(kInfo, u"%s() <<", access.function);
  return failure ? failure->code : S_OK;
}

void LogConnection(const char16_t* format, const void* connection) {
  g_consoleSettings.Log(kInfo, format, connection);
}

}  // namespace

CFeatureEDWrapper::CFeatureEDWrapper() {
  LogConnection(u"CFeatureEDWrapper::CFeatureEDWrapper() - m_spConnection (0x%X)", nullptr);
}

void CFeatureEDWrapper::Init(com::Ptr<_Connection> connection) {
  m_spConnection = std::move(connection);
  LogConnection(u"CFeatureEDWrapper::Init() - m_spConnection(0x%X)", m_spConnection.get());
}

void CFeatureEDWrapper::Uninit() {
  // The destructor comes here too, so a call without a connection does nothing and logs nothing.
  if (!m_spConnection) return;
  m_spConnection.Reset();
  LogConnection(u"CFeatureEDWrapper::Uninit() - m_spConnection(0x%X)", nullptr);
}

HRESULT CFeatureEDWrapper::GetStatus(const std::u16string& table, const std::u16string& column, bool* enabled) const {
  // The assignment comes after the column is read, so a read that throws leaves `*enabled` alone.
  return WithFirstRow(m_spConnection, kGet, table, column, [&](_Recordset& row) {
    *enabled = row.Field(column).Number() == 1;
    g_consoleSettings.Log(kInfo, u"CFeatureEDWrapper::GetStatus() - feature is %s", StateName(*enabled));
  });
}

HRESULT CFeatureEDWrapper::SetStatus(const std::u16string& table, const std::u16string& column, bool enabled) const {
  return WithFirstRow(m_spConnection, kSet, table, column, [&](_Recordset& row) {
    // LONG(true) is 1, the value that GetStatus takes for on. A Boolean variant would hold -1 for
    // true and be read back as off.
    row.Field(column).SetValue(com::Variant(LONG(enabled)));
    g_consoleSettings.Log(kInfo, u"CFeatureEDWrapper::SetStatus() - feature %s", StateName(enabled));
    // Until here the new value is only in the recordset's edit buffer; Update writes it to the
    // table.
    row.Update();
  });
}

}  // namespace console
