// DatalogAcquire: one open connection to a logging database, on which the reports run their statements.
#include "datalog/backend_settings.h"
#include "datalog/com_class.h"
#include "platform/com/described.h"

namespace datalog {
namespace {

// Counted in UTF-16 units, blanks included: "SELECT 12" has 9 and is refused, "SELECT 123" has 10
// and goes to the database.
constexpr size_t kShortestStatement = 10;

// Initialize opens the connection, and Query and get_IsBackendSQLServer refuse to work until it
// has. The work of these three runs inside Method, so a Failure thrown there reaches the caller as
// its HRESULT.
class CDatalogAcquire final : public ComClass<IDatalogAcquire> {
 public:
  CDatalogAcquire() : ComClass(u"DatalogAcquire") {}
  ~CDatalogAcquire() override {
    log_.Info(u"Destroying IDatalogAcquire instance.");
    if (connection_) {
      log_.Info(u"Closing m_pConnection.");
      connection_.Reset();
      log_.Info(u"m_pConnection closed successfully.");
    }
    log_.Info(u"IDatalogAcquire instance destroyed.");
  }

  HRESULT Initialize(const char16_t* RegistryKey, LONG Instance, LONG DatabaseID) override {
    return Method([&] {
      // A failed Initialize leaves connection_ null and may be tried again; after a success this
      // line refuses another.
      if (connection_) throw Failure{E_FAIL, kAlreadyInitialized};
      if (!RegistryKey) throw Failure{E_POINTER, kNullRegistryKey};
      if (!FindGroup(kMailInstance, DatabaseID)) throw Failure{E_INVALIDARG, kBadDatabaseId};  // whatever the instance
      if (!log_.ReadSettings(RegistryKey, u"datalogacquire", Instance, DatabaseID)) {
        throw Failure{E_FAIL, text::Format(kNoSettings, RegistryKey)};
      }
      // A missing time-out is logged as an error here, where ReadTimeouts would otherwise make it
      // a warning.
      const ado::Options timeouts = ReadTimeouts(log_, kLogError);
      try {
        Connect(ReadBackend(DatabaseID), timeouts);
      } catch (const _com_error& error) {
        log_.LogComError(error);
        throw Failure{E_FAIL, u"General exception in initialize method. " + com::ReasonOf(error)};
      }
    });
  }

  HRESULT Query(const char16_t* SQL, VARIANT* pRecordSet) override {
    return Method([&] {
      log_.Info(u"CDatalogAcquire::Query called");
      RequireConnection();
      // Tested before the string_view below is built, since that reads the text up to its
      // terminating null.
      if (!SQL) RefuseNull(u"SQL pointer is null");
      if (!pRecordSet) RefuseNull(u"pRecordSet pointer is null");
      if (std::u16string_view(SQL).size() < kShortestStatement) {
        log_.Error(u"SQL statement is invalid.");
        throw Failure{E_INVALIDARG, u"SQL statement is invalid"};
      }
      // Run before pRecordSet is touched, so a statement that fails leaves the caller's VARIANT as
      // it was.
      com::Ptr<_Recordset> rows = RowsOf(SQL);
      // Frees what the VARIANT held, so the caller must pass an initialized one.
      VariantClear(pRecordSet);
      // The type is chosen before Detach, which empties rows.
      pRecordSet->vt = rows ? VT_DISPATCH : VT_NULL;
      // Detach gives the reference away without releasing it: from here on the caller's VARIANT
      // owns the recordset.
      pRecordSet->pdispVal = rows.Detach();
      log_.Info(u"CDatalogAcquire::Query succeeded");
    });
  }

  HRESULT get_IsBackendSQLServer(LONG* pVal) override {
    return Method([&] {
      RequireConnection();
      log_.Info(u"CDatalogAcquire::get_IsBackendSQLServer called");
      ClearResult(log_, pVal);
      *pVal = kind_ == BackendKind::kServer;
      log_.Info(u"CDatalogAcquire::get_IsBackendSQLServer succeeded [%u]", *pVal);
    });
  }

 private:
  BackendSettings ReadBackend(LONG database_id) const {
    const std::u16string source = ConfigConnectionString(log_);
    log_.Info(u"Opening [%s] database.", source);
    const com::Ptr<_Connection> config = ado::NewConnection();
    config->Open(source);
    std::optional<BackendSettings> backend = ReadBackendRecord(log_, config, database_id);
    // ReadBackendRecord has already logged which field is empty or that the kind is unknown.
    if (!backend) throw Failure();
    return std::move(*backend);
  }

  void Connect(const BackendSettings& backend, const ado::Options& timeouts) {
    log_.Info(u"Opening database.");
    const com::Ptr<_Connection> connection = ado::NewConnection(timeouts);
    connection->Open(backend.ConnectionString());
    log_.Info(u"m_pConnection opened.");
    // Set only after Open has returned. If Open throws, connection_ stays null and Initialize can
    // run again.
    connection_ = connection;
    kind_ = backend.kind;
  }

  // Null when there are none, as after a DELETE.
  com::Ptr<_Recordset> RowsOf(const char16_t* statement) const {
    log_.Info(u"Querying for recordset using m_pConnection with following SQL [%s]", statement);
    try {
      com::Ptr<_Recordset> rows = connection_->Execute(statement);
      // IsOpen comes first because a statement that yields no rows, such as a DELETE, leaves a
      // closed recordset, which has no Eof to ask for.
      if (rows->IsOpen() && !rows->Eof()) return rows;
    } catch (const _com_error& error) {
      log_.LogComError(error);
      throw Failure{E_FAIL, com::ReasonOf(error)};
    }
    log_.Info(u"Recordset returned is empty.");
    return nullptr;
  }

  void RequireConnection() const {
    if (!connection_) throw Failure{E_FAIL, kNotInitialized};
  }

  [[noreturn]] void RefuseNull(const char16_t* description) const {
    log_.Error(description);
    throw Failure{E_POINTER, description};
  }

  CDatalogLogContext log_;
  com::Ptr<_Connection> connection_;  // null until Initialize has succeeded
  // Means nothing until Connect has set it, so get_IsBackendSQLServer checks the connection before
  // reading it.
  BackendKind kind_ = BackendKind::kFile;
};

}  // namespace

com::Ptr<IUnknown> NewDatalogAcquire() {
  return com::Make<CDatalogAcquire>().As<IUnknown>();
}

}  // namespace datalog
